/*
 * Packs bytes into zlib or gzip streams and unpacks them, with one loop for both directions.
 * `compressed` and `uncompressed` set up zlib's state and hand `run` the call to repeat; it feeds
 * input, grows the output and checks each result.
 */
#include "platform/core/compress.h"

#include "platform/com/error.h"

#include <algorithm>
#include <zlib.h>

namespace vexa {
namespace {

// zlib takes the format as a number added to the window size: 15 means zlib, 15 + 16 gzip, and 15
// + 32 lets inflate detect either.
constexpr int window = 15, gzipToo = 16, anyFormat = 32;

// zlib counts bytes in 32 bits, so long data is processed in pieces. `turn` calls zlib and returns its result.
template<class Turn>
void run(z_stream& stream, std::span<const uint8_t> bytes, std::vector<uint8_t>& out, size_t maxSize, Turn&& turn) {
    size_t inputSize = 0, outputSize = 0;
    for (int state = Z_OK; state != Z_STREAM_END;) {
        if (stream.avail_in == 0 && inputSize < bytes.size()) {
            stream.next_in = const_cast<uint8_t*>(bytes.data() + inputSize);
            stream.avail_in = static_cast<uInt>(std::min<size_t>(bytes.size() - inputSize, 1u << 30));
            inputSize += stream.avail_in;
        }
        if (outputSize == out.size()) {
            if (outputSize > maxSize) fail(E_FAIL, "The compressed data holds more than expected.");
            // Doubles from 4096 bytes on, up to one byte above the limit. That byte reveals
            // excess: with a limit of 10, an 11th byte of output raises the error.
            out.resize(std::min(std::max<size_t>(out.size() * 2, 4096), maxSize + 1));
        }
        const auto room = static_cast<uInt>(std::min<size_t>(out.size() - outputSize, 1u << 30));
        stream.next_out = out.data() + outputSize;
        stream.avail_out = room;
        state = turn(inputSize == bytes.size());
        outputSize += room - stream.avail_out;
        // Without progress although there is room for output, the input must have ended too early.
        // With a full buffer the same code only asks for more room.
        const bool stuck = state == Z_BUF_ERROR && stream.avail_out > 0;
        if (stuck || (state != Z_OK && state != Z_STREAM_END && state != Z_BUF_ERROR))
            fail(state == Z_MEM_ERROR ? E_OUTOFMEMORY : E_FAIL, "The compressed data is damaged.");
    }
    if (outputSize > maxSize) fail(E_FAIL, "The compressed data holds more than expected.");
    out.resize(outputSize);
}

}  // namespace

std::vector<uint8_t> compressed(std::span<const uint8_t> bytes, Packing form) {
    z_stream stream{};
    if (deflateInit2(&stream, Z_BEST_COMPRESSION, Z_DEFLATED, window + (form == Packing::gzip ? gzipToo : 0), 8,
                     Z_DEFAULT_STRATEGY) != Z_OK)
        fail(E_OUTOFMEMORY);
    // Frees zlib's memory on every way out, also when `run` raises.
    const struct End {
        ~End() { deflateEnd(&stream); }
        z_stream& stream;
    } end{stream};
    std::vector<uint8_t> out;
    // One below the largest value, as `run` adds 1 to the limit.
    run(stream, bytes, out, SIZE_MAX - 1, [&](bool last) { return deflate(&stream, last ? Z_FINISH : Z_NO_FLUSH); });
    return out;
}

std::vector<uint8_t> uncompressed(std::span<const uint8_t> bytes, size_t maxSize) {
    z_stream stream{};
    if (inflateInit2(&stream, window + anyFormat) != Z_OK) fail(E_OUTOFMEMORY);
    const struct End {
        ~End() { inflateEnd(&stream); }
        z_stream& stream;
    } end{stream};
    std::vector<uint8_t> out;
    run(stream, bytes, out, maxSize, [&](bool) { return inflate(&stream, Z_NO_FLUSH); });
    return out;
}

}  // namespace vexa

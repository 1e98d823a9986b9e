/*
 * Counts, copies and fills the bits of validity masks. `copy` and `fill` work in the same three
 * steps: they merge bits up to the target's next byte boundary, treat whole bytes at once, and
 * merge the rest, so that pixels next to the range keep their bits.
 */
#include "platform/raster_core/bit_mask.h"

#include "platform/raster_core/vectorized.h"

#include <algorithm>

namespace vexa {
namespace {

// Eight bits from any bit position on, the first in the highest bit; `count` is the total number of bits.
uint8_t take(const uint8_t* bits, size_t from, size_t count) {
    const size_t shift = from & 7;
    unsigned two = static_cast<unsigned>(bits[from >> 3]) << 8;
    // The second byte is read just when the wanted bits reach into it, which avoids reading past
    // the end. From bit 13, six bits are three of byte 1 and three of byte 2. Bits beyond `count`
    // are leftovers that callers mask out.
    if (shift + count > 8) two |= bits[(from >> 3) + 1];
    return static_cast<uint8_t>(two >> (8 - shift));
}

void merge(uint8_t& target, uint8_t value, uint8_t where) {
    target = static_cast<uint8_t>((target & ~where) | (value & where));
}

}  // namespace

size_t BitMask::countValid() const {
    size_t count = 0;
    vectorized([&count, mask = *this] {  // lets the compiler use the processor's instruction for counting bits
        size_t valid = 0;
        for (size_t i = 0; i < mask.count_; i += 64) valid += static_cast<size_t>(std::popcount(mask.word(i)));
        count = valid;
    });
    return count;
}

void BitMask::copy(size_t to, const BitMask& source, size_t from, size_t count) const {
    if (count == 0) return;
    if (const size_t head = to & 7) {  // up to the next byte boundary of the target
        const size_t bits = std::min(count, 8 - head);
        // With head 5 and two bits, 0x07 and 0xFE leave 0x06: the sixth and seventh pixel of the
        // byte.
        const auto where = static_cast<uint8_t>((0xFF >> head) & (0xFF << (8 - head - bits)));
        merge(bits_[to >> 3], static_cast<uint8_t>(take(source.bits_, from, bits) >> head), where);
        to += bits;
        from += bits;
        count -= bits;
    }
    const size_t byteCount = count / 8, shift = from & 7;
    uint8_t* target = bits_ + (to >> 3);
    const uint8_t* bytes = source.bits_ + (from >> 3);
    if (shift == 0) {
        std::memcpy(target, bytes, byteCount);
    } else {
        size_t i = 0;
        for (; i + 8 < byteCount; i += 8) {  // nine source bytes give eight target bytes
            uint64_t word;
            std::memcpy(&word, bytes + i, 8);
            // The swap puts the first pixel into the highest bit, so that a left shift moves
            // pixels forward across bytes.
            word = __builtin_bswap64(word) << shift | bytes[i + 8] >> (8 - shift);
            word = __builtin_bswap64(word);
            std::memcpy(target + i, &word, 8);
        }
        for (; i < byteCount; ++i) target[i] = static_cast<uint8_t>(bytes[i] << shift | bytes[i + 1] >> (8 - shift));
    }
    if (const size_t tail = count & 7)
        merge(target[byteCount], take(source.bits_, from + byteCount * 8, tail),
              static_cast<uint8_t>(0xFF << (8 - tail)));
}

void BitMask::fill(size_t start, size_t count, bool valid) const {
    const uint8_t value = valid ? 0xFF : 0;
    if (count == 0) return;
    if (const size_t head = start & 7) {
        const size_t bits = std::min(count, 8 - head);
        merge(bits_[start >> 3], value, static_cast<uint8_t>((0xFF >> head) & (0xFF << (8 - head - bits))));
        start += bits;
        count -= bits;
    }
    std::memset(bits_ + (start >> 3), value, count / 8);
    // `start` is at a byte boundary here. Start 16 and count 20 fill bytes 2 and 3, then the upper
    // four bits of byte 4.
    if (const size_t tail = count & 7)
        merge(bits_[(start + count) >> 3], value, static_cast<uint8_t>(0xFF << (8 - tail)));
}

}  // namespace vexa

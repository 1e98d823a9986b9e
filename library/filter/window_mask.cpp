#include "filter/window_mask.h"

#include "platform/raster_core/vectorized.h"

namespace vexa {
namespace {

// Converts between the mask's byte order and words whose highest bit is the first pixel.
void swapBytes(std::span<uint64_t> words) {
    vectorized([first = words.data(), count = words.size()] {
        for (size_t i = 0; i < count; ++i) first[i] = __builtin_bswap64(first[i]);
    });
}

// Sets each bit that has a set bit among `count` bits, counted from itself in steps of `distance`. Each round triples
// the number of combined bits.
void widen(std::span<uint64_t> words, size_t count, size_t distance) {
    for (size_t have = 1; have < count; have = std::min(have * 3, count)) {
        const size_t near = std::min(have, count - have) * distance, far = std::min(2 * have, count - have) * distance;
        vectorized([=, word = words.data(), end = words.size() - far / 64 - 1] {
            const auto from = [=](size_t i, size_t bits) {
                const uint64_t* first = word + i + bits / 64;
                return first[0] << bits % 64 | first[1] >> 1 >> (63 - bits % 64);
            };
#pragma GCC ivdep
            for (size_t i = 0; i < end; ++i) word[i] |= from(i, near) | from(i, far);
        });
    }
}

}  // namespace

WindowMask::WindowMask(const BitMask& valid, int32_t width, const FilterWindow& window)
    : count_(valid.size() / 64 + 2),
      words_(std::make_unique_for_overwrite<uint64_t[]>(count_)),
      mask_(reinterpret_cast<uint8_t*>(words_.get()), valid.size()) {
    words_[count_ - 2] = words_[count_ - 1] = 0;
    std::memcpy(mask_.data(), valid.data(), BitMask::bytesFor(valid.size()));
    const std::span words(words_.get(), count_);
    swapBytes(words);
    widen(words, static_cast<size_t>(window.columns), 1);
    widen(words, static_cast<size_t>(window.rows), static_cast<size_t>(width));
    swapBytes(words);
}

}  // namespace vexa

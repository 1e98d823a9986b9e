#include "filter/window_mask.h"

#include "platform/raster_core/vectorized.h"

namespace vexa {
namespace {

// The first pixel is in the highest bit here, and in the first byte of the mask.
void swapBytes(std::vector<uint64_t>& words) {
    vectorized([first = words.data(), count = words.size()] {
        for (size_t i = 0; i < count; ++i) first[i] = __builtin_bswap64(first[i]);
    });
}

// Adds to each bit those that follow it at the distance, up to `count` with its own.
void widen(std::vector<uint64_t>& words, size_t count, size_t distance) {
    for (size_t have = 1, more; have < count; have += more) {
        more = std::min(have, count - have);
        const size_t ahead = more * distance / 64, shift = more * distance % 64;
        vectorized([=, word = words.data(), end = words.size() - 1] {
#pragma GCC ivdep
            for (size_t i = 0; i + ahead < end; ++i)
                word[i] |= word[i + ahead] << shift | word[i + ahead + 1] >> 1 >> (63 - shift);
        });
    }
}

}  // namespace

WindowMask::WindowMask(const BitMask& valid, int32_t width, const FilterWindow& window)
    : words_(valid.size() / 64 + 2), mask_(reinterpret_cast<uint8_t*>(words_.data()), valid.size()) {
    mask_.copy(0, valid, 0, valid.size());
    swapBytes(words_);
    widen(words_, static_cast<size_t>(window.columns), 1);
    widen(words_, static_cast<size_t>(window.rows), static_cast<size_t>(width));
    swapBytes(words_);
}

}  // namespace vexa

// Converts between bit masks and masks with a byte for each pixel, which files and vectorised loops use.
#pragma once

#include "platform/raster_core/bit_mask.h"
#include "platform/raster_core/vectorized.h"

#include <utility>

namespace vexa {

// Writes `set` for each valid pixel and 0 for the others, starting at pixel `from`.
void maskToBytes(const BitMask& valid, size_t from, size_t count, uint8_t* bytes, uint8_t set = 255);

// All bytes except 0 mean valid.
void bytesToMask(const uint8_t* bytes, size_t count, const BitMask& mask, size_t start = 0);

namespace {  // a copy for each file, as in vectorized.h

// Expands the bits of 64 pixels to bytes. The bits are in the memory order of the mask.
template<size_t vectorBytes> [[gnu::always_inline]] inline void bitsToBytes(uint64_t bits, uint8_t (&bytes)[64]) {
    using Bytes = typename VectorOf<uint8_t, vectorBytes>::type;
    using Words = typename VectorOf<uint64_t, vectorBytes>::type;
    const Bytes repeatedBits = reinterpret_cast<Bytes>(Words{} + bits);
    const Bytes own = reinterpret_cast<Bytes>(Words{} + 0x0102040810204080);
    const auto put = [&]<size_t... i>(auto first, std::index_sequence<i...>) __attribute__((always_inline)) {
        // The 8 bytes of the word are repeated in each group of 16 bytes. Every pixel takes the byte that contains its
        // bit.
        *reinterpret_cast<Bytes*>(bytes + first) =
            __builtin_shufflevector(repeatedBits, repeatedBits, (i / 16 * 16 + (first + i) / 8)...) & own;
    };
    [&]<size_t... part>(std::index_sequence<part...>) __attribute__((always_inline)) {
        (put(std::integral_constant<size_t, part * vectorBytes>(), std::make_index_sequence<vectorBytes>()), ...);
    }
    (std::make_index_sequence<64 / vectorBytes>());
}

template<size_t vectorBytes, class Work>
[[gnu::always_inline]] inline void withValidityIn(const BitMask& mask, size_t start, size_t count, Work&& work) {
    const size_t shift = start % 8, wholeCount = count & ~size_t{63};
    const auto forEachWhole = [&, bits = mask.data() + start / 8 ](auto&& load) __attribute__((always_inline)) {
        for (size_t x = 0; x < wholeCount; x += 64) {
            uint8_t valid[64];
            bitsToBytes<vectorBytes>(load(bits + x / 8), valid);
            work(x, std::integral_constant<size_t, 64>(), valid);
        }
    };
    const auto load = [](const uint8_t* bits) {
        uint64_t word;
        std::memcpy(&word, bits, 8);
        return word;
    };
    if (shift == 0) {  // avoids a test in the loop
        forEachWhole(load);
    } else {
        forEachWhole([=](const uint8_t* bits) {
            return __builtin_bswap64(__builtin_bswap64(load(bits)) << shift | bits[8] >> (8 - shift));
        });
    }
    if (wholeCount == count) return;
    uint8_t valid[64];
    bitsToBytes<vectorBytes>(__builtin_bswap64(mask.wordFrom(start + wholeCount)), valid);
    work(wholeCount, count - wholeCount, valid);
}

// For loops inside `vectorized` that use the validity bytes once. Calls work(x, count, valid) for consecutive groups of
// pixels, which start at `x`. The bytes are 0 for invalid pixels, and any other value for valid ones.
template<class Work>
[[gnu::always_inline]] inline void withValidity(const BitMask& mask, size_t from, size_t count, Work&& work) {
    if (vectorBytes() == 64) withValidityIn<64>(mask, from, count, work);
    else if (vectorBytes() == 32) withValidityIn<32>(mask, from, count, work);
    else withValidityIn<16>(mask, from, count, work);
}

}  // namespace
}  // namespace vexa

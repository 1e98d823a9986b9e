// Validity as a byte a pixel, the way that files have it and vector loops like it, to and from our bits.
#pragma once

#include "platform/raster_core/bit_mask.h"

#include <algorithm>
#include <array>

namespace vexa {

// `set` for each valid pixel, 0 for the others, from pixel `from` on.
inline void maskToBytes(const BitMask& valid, size_t from, size_t count, uint8_t* bytes, uint8_t set = 255) {
    static constexpr auto spread = [] {
        std::array<std::array<uint8_t, 8>, 256> all{};
        for (size_t bits = 0; bits < 256; ++bits)
            for (size_t i = 0; i < 8; ++i) all[bits][i] = bits >> (7 - i) & 1 ? 255 : 0;
        return all;
    }();
    const uint64_t sets = uint64_t{0x0101010101010101} * set;
    size_t i = 0;
    for (; i < count && (from + i) % 8; ++i) bytes[i] = valid.isValid(from + i) ? set : 0;
    for (; i + 8 <= count; i += 8) {
        uint64_t eight;
        std::memcpy(&eight, spread[valid.data()[(from + i) / 8]].data(), 8);
        eight &= sets;
        std::memcpy(bytes + i, &eight, 8);
    }
    for (; i < count; ++i) bytes[i] = valid.isValid(from + i) ? set : 0;
}

// Anything but 0 is valid.
inline void bytesToMask(const uint8_t* bytes, size_t count, const BitMask& valid, size_t to = 0) {
    constexpr uint64_t ones = 0x0101010101010101, lowBits = 0x7F * ones;
    size_t i = 0;
    for (; i < count && (to + i) % 8; ++i) valid.put(to + i, bytes[i] != 0);
    for (; i + 8 <= count; i += 8) {
        uint64_t eight;
        std::memcpy(&eight, bytes + i, 8);
        const uint64_t set = (((eight & lowBits) + lowBits) | eight) >> 7 & ones;
        valid.data()[(to + i) / 8] =
            static_cast<uint8_t>(set * 0x8040201008040201 >> 56);  // gathers the lowest bits of the bytes
    }
    for (; i < count; ++i) valid.put(to + i, bytes[i] != 0);
}

}  // namespace vexa

// Validity as files have it, a byte a pixel, to and from our bits.
#pragma once

#include "platform/raster_core/bit_mask.h"

#include <array>

namespace vexa {

// 255 for each valid pixel, 0 for the others.
inline void maskToBytes(const BitMask& valid, uint8_t* bytes) {
    static constexpr auto spread = [] {
        std::array<std::array<uint8_t, 8>, 256> all{};
        for (size_t bits = 0; bits < 256; ++bits)
            for (size_t i = 0; i < 8; ++i) all[bits][i] = bits >> (7 - i) & 1 ? 255 : 0;
        return all;
    }();
    const size_t whole = valid.size() / 8;
    for (size_t i = 0; i < whole; ++i) std::memcpy(bytes + i * 8, spread[valid.data()[i]].data(), 8);
    for (size_t i = whole * 8; i < valid.size(); ++i) bytes[i] = valid.isValid(i) ? 255 : 0;
}

// Anything but 0 is valid.
inline void bytesToMask(const uint8_t* bytes, const BitMask& valid) {
    constexpr uint64_t ones = 0x0101010101010101, lowBits = 0x7F * ones;
    const size_t whole = valid.size() / 8;
    for (size_t i = 0; i < whole; ++i) {
        uint64_t eight;
        std::memcpy(&eight, bytes + i * 8, 8);
        const uint64_t set = (((eight & lowBits) + lowBits) | eight) >> 7 & ones;
        valid.data()[i] = static_cast<uint8_t>(set * 0x8040201008040201 >> 56);  // gathers the lowest bits of the bytes
    }
    for (size_t i = whole * 8; i < valid.size(); ++i) valid.put(i, bytes[i] != 0);
}

}  // namespace vexa

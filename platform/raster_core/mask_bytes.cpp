#include "platform/raster_core/mask_bytes.h"

#include "platform/raster_core/vectorized.h"

namespace vexa {
namespace {

// Eight pixels are processed as one number: a 64-bit one of bytes, and an 8-bit one of mask bits.
constexpr uint64_t ones = 0x0101010101010101, lowBits = 0x7F * ones;

// Sets each byte that isn't 0 to 1.
uint64_t onesOf(uint64_t bytes) { return (((bytes & lowBits) + lowBits) | bytes) >> 7 & ones; }

}  // namespace

void maskToBytes(const BitMask& valid, size_t from, size_t count, uint8_t* bytes, uint8_t set) {
    vectorized([=] {
        withValidity(valid, from, count, [=](size_t x, auto pixels, const uint8_t* known) {
            for (size_t i = 0; i < pixels; ++i) bytes[x + i] = known[i] ? set : 0;
        });
    });
}

void bytesToMask(const uint8_t* bytes, size_t count, const BitMask& mask, size_t start) {
    size_t i = 0;
    for (; i < count && (start + i) % 8; ++i) mask.put(start + i, bytes[i] != 0);
    uint8_t* bits = mask.data() + (start + i) / 8;
    const uint8_t* in = bytes + i;
    const size_t byteCount = (count - i) / 8;
    vectorized([=] {
        for (size_t j = 0; j < byteCount; ++j) {
            uint64_t eight;
            std::memcpy(&eight, in + j * 8, 8);
            // The multiplication gathers the lowest bit of each byte.
            bits[j] = static_cast<uint8_t>(onesOf(eight) * 0x8040201008040201 >> 56);
        }
    });
    for (i += byteCount * 8; i < count; ++i) mask.put(start + i, bytes[i] != 0);
}

}  // namespace vexa

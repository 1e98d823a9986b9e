// Validity as a byte a pixel, the way that files have it and vector loops like it, to and from our bits.
#pragma once

#include "platform/raster_core/bit_mask.h"

namespace vexa {

// `set` for each valid pixel, 0 for the others, from pixel `from` on.
void maskToBytes(const BitMask& valid, size_t from, size_t count, uint8_t* bytes, uint8_t set = 255);

// Anything but 0 is valid.
void bytesToMask(const uint8_t* bytes, size_t count, const BitMask& valid, size_t to = 0);

}  // namespace vexa

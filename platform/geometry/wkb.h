// Shapes as well-known binary, as databases keep them.
#pragma once

#include "platform/geometry/shape.h"

namespace vexa {

std::vector<uint8_t> toWkb(const Shape& shape);
Shape fromWkb(std::span<const uint8_t> bytes);       // raises E_FAIL for what is damaged
Shape fromOtherWkb(std::span<const uint8_t> bytes);  // of the kinds that shapes don't have: the nearest to it

}  // namespace vexa

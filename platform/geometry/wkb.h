// Shapes as well-known binary (WKB), the usual format of databases.
#pragma once

#include "platform/geometry/shape.h"

namespace vexa {

std::vector<uint8_t> toWkb(const Shape& shape);
Shape fromWkb(std::span<const uint8_t> bytes);  // raises E_FAIL for damaged data
// Converts geometry types that Shape doesn't support to similar ones.
Shape fromOtherWkb(std::span<const uint8_t> bytes);

}  // namespace vexa

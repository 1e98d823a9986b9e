// Properties of pixel types: size, range, and the common type for two others.
#pragma once

#include <vexa/pixel_type.h>

#include <cstddef>

namespace vexa {

constexpr int elementCount(rstPixelType type) { return type > 64 ? type >> 8 : 1; }
constexpr rstPixelType elementType(rstPixelType type) { return type & 0xFF; }

// Whether pixel blocks support the type.
bool isPixelType(rstPixelType type);
int bytesPerPixel(rstPixelType type);  // with all elements
int bitsPerPixel(rstPixelType type);
uint16_t elementVartype(rstPixelType type);
constexpr bool isComplex(rstPixelType type) { return elementType(type) >= PT_CF32 && elementType(type) <= PT_CS32; }
// Whether a pixel is a single real number.
constexpr bool isReal(rstPixelType type) { return type >= PT_U1 && type <= PT_F64; }
constexpr bool isInteger(rstPixelType type) { return type >= PT_U1 && type <= PT_S32; }

struct ValueRange {
    double minimum, maximum;
    bool holds(double value) const { return value >= minimum && value <= maximum; }
};
ValueRange rangeOf(rstPixelType type);  // for one element; the range of floats is that of their finite numbers

// The smallest type that represents all values of both. Raises E_NOTIMPL for types above PT_CS32, unless both are the
// same.
rstPixelType typeHolding(rstPixelType a, rstPixelType b);
// The smallest type that represents all values of `type` and also `value`.
rstPixelType typeHolding(rstPixelType type, double value);

// The common type of all bands; PT_U8 when there are none.
template<class Bands> rstPixelType typeOfAll(const Bands& bands) {
    rstPixelType type = bands.empty() ? PT_U8 : bands.front().type;
    for (const auto& band : bands) type = typeHolding(type, band.type);
    return type;
}

// Whether a plane of this size would have more than 2^31 - 1 pixels or 2^32 - 1 bytes, which 32-bit numbers can't
// count.
bool ExceedsMaxBlockSize(int32_t width, int32_t height, rstPixelType type);

}  // namespace vexa

// What there is to know of a pixel type: its size, its range, and which type holds the values of two others.
#pragma once

#include <vexa/pixel_type.h>

#include <cstddef>

namespace vexa {

constexpr int elementCount(rstPixelType type) { return type > 64 ? type >> 8 : 1; }
constexpr rstPixelType elementType(rstPixelType type) { return type & 0xFF; }

// Whether a block can be of this type at all.
bool isPixelType(rstPixelType type);
int bytesPerPixel(rstPixelType type);  // of all elements
int bitsPerPixel(rstPixelType type);
uint16_t elementVartype(rstPixelType type);
constexpr bool isComplex(rstPixelType type) { return elementType(type) >= PT_CF32 && elementType(type) <= PT_CS32; }
constexpr bool isReal(rstPixelType type) { return type >= PT_U1 && type <= PT_F64; }  // a pixel is one real number
constexpr bool isInteger(rstPixelType type) { return type >= PT_U1 && type <= PT_S32; }

struct ValueRange {
    double least, greatest;
    bool holds(double value) const { return value >= least && value <= greatest; }
};
ValueRange rangeOf(rstPixelType type);  // of an element; floats reach to their largest finite numbers

// The smallest type that holds every value of both; types above PT_CS32 hold only their own kind (E_NOTIMPL).
rstPixelType typeHolding(rstPixelType a, rstPixelType b);
// The smallest type that holds every value of `type` and this one.
rstPixelType typeHolding(rstPixelType type, double value);

// Holds the pixels of all of these bands; PT_U8 when there are none.
template<class Bands> rstPixelType typeOfAll(const Bands& bands) {
    rstPixelType type = bands.empty() ? PT_U8 : bands.front().type;
    for (const auto& band : bands) type = typeHolding(type, band.type);
    return type;
}

// A plane of width x height pixels of this type would pass 2^31 - 1 pixels or 2^32 - 1 bytes; so 32 bits count all of
// them.
bool ExceedsMaxBlockSize(int32_t width, int32_t height, rstPixelType type);

}  // namespace vexa

/*
 * Looks up the properties of pixel types in one constant table, indexed by the element type, and
 * multiplies sizes by the number of elements. The search for a common type walks a list sorted by
 * size and takes the first candidate that represents everything asked for. Both the range and the
 * precision of floats decide that.
 */
#include "platform/raster_core/pixel_type.h"

#include <vexa/automation.h>

#include "platform/com/error.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace vexa {
namespace {

struct Row {
    // Types of 1, 2 and 4 bits still take a whole byte per pixel in memory, so the two sizes
    // differ for them.
    int bytes, bits;
    uint16_t vartype;
    double minimum, maximum;
};

constexpr double largestFloat = std::numeric_limits<float>::max(), largestDouble = std::numeric_limits<double>::max();
// rowOf uses the element type as the index, so the rows must stay in the order of the type
// numbers. For complex types, the sizes include both components, but the vartype and range
// describe one.
constexpr Row rows[] = {
    {1, 1, VT_UI1, 0, 1},
    {1, 2, VT_UI1, 0, 3},
    {1, 4, VT_UI1, 0, 15},
    {1, 8, VT_UI1, 0, 255},
    {1, 8, VT_I1, -128, 127},
    {2, 16, VT_UI2, 0, 65535},
    {2, 16, VT_I2, -32768, 32767},
    {4, 32, VT_UI4, 0, 4294967295.0},
    {4, 32, VT_I4, -2147483648.0, 2147483647},
    {4, 32, VT_R4, -largestFloat, largestFloat},
    {8, 64, VT_R8, -largestDouble, largestDouble},
    {8, 64, VT_R4, -largestFloat, largestFloat},
    {16, 128, VT_R8, -largestDouble, largestDouble},
    {4, 32, VT_I2, -32768, 32767},
    {8, 64, VT_I4, -2147483648.0, 2147483647},
    {8, 64, VT_UI1, 0, 255},
    {10, 80, VT_UI1, 0, 255},
    {12, 96, VT_UI1, 0, 255},
    {16, 128, VT_UI1, 0, 255},
    {20, 160, VT_UI1, 0, 255},
    {24, 192, VT_UI1, 0, 255},
    {32, 256, VT_UI1, 0, 255},
    {36, 288, VT_UI1, 0, 255},
};

const Row& rowOf(rstPixelType type) {
    // Must come before the lookup, or an unknown type would index past the table.
    if (!isPixelType(type)) fail(E_INVALID_PIXEL_TYPE, "There is no pixel type " + std::to_string(type) + ".");
    return rows[elementType(type)];
}

// Whether the wide element type represents all values of the narrow one.
bool holdsAll(rstPixelType wideType, rstPixelType narrowType) {
    if (wideType == narrowType) return true;
    if (isComplex(narrowType) && !isComplex(wideType)) return false;
    const auto wholeBits = [](rstPixelType type) {  // all integers up to 2 to this power are represented exactly
        switch (type) {
            case PT_F32:
            case PT_CF32: return 24;
            case PT_F64:
            case PT_CF64: return 53;
            default: return 64;
        }
    };
    const Row &w = rows[wideType], &n = rows[narrowType];
    // Range alone isn't enough for floats: that of PT_F32 includes all of PT_S32, but not each of
    // its integers exactly.
    if (n.minimum < w.minimum || n.maximum > w.maximum) return false;
    const bool narrowWhole = wholeBits(narrowType) == 64, wideWhole = wholeBits(wideType) == 64;
    if (!narrowWhole) return !wideWhole && wholeBits(wideType) >= wholeBits(narrowType);
    // PT_U16 fits in PT_F32, as 65535 is below 2^24 = 16777216. PT_S32 reaches 2^31 and so needs
    // the 53 bits of PT_F64.
    return std::max(-n.minimum, n.maximum) <= std::ldexp(1.0, wholeBits(wideType));
}

}  // namespace

bool isPixelType(rstPixelType type) {
    // A type above 64 keeps its number of elements above the low byte, which is the element type.
    // Codes from 65 to 255 would have no elements.
    return type >= 0 && elementType(type) <= PT_BYTES_LAST &&
           (type <= PT_BYTES_LAST || (type > 64 && elementCount(type) > 0));
}
int bytesPerPixel(rstPixelType type) { return rowOf(type).bytes * elementCount(type); }
int bitsPerPixel(rstPixelType type) { return rowOf(type).bits * elementCount(type); }
uint16_t elementVartype(rstPixelType type) { return rowOf(type).vartype; }
ValueRange rangeOf(rstPixelType type) { return {rowOf(type).minimum, rowOf(type).maximum}; }

rstPixelType typeHolding(rstPixelType a, rstPixelType b) {
    if (a == b) return a;
    if (a < 0 || b < 0 || a > PT_CS32 || b > PT_CS32) fail(E_NOTIMPL, "Pixels of these types can't be put together.");
    // The types are sorted by size, so that the first one that represents both is the smallest.
    for (const rstPixelType type : {PT_U1, PT_U2, PT_U4, PT_U8, PT_S8, PT_U16, PT_S16, PT_U32, PT_S32, PT_F32, PT_F64,
                                    PT_CS16, PT_CS32, PT_CF32, PT_CF64})
        if (holdsAll(type, a) && holdsAll(type, b)) return type;
    return PT_CF64;
}

rstPixelType typeHolding(rstPixelType type, double value) {
    if (type > PT_F64 || std::isnan(value)) return isInteger(type) ? PT_F32 : type;
    const bool whole = std::nearbyint(value) == value;
    const auto holds = [&](rstPixelType candidate) {
        // Infinity is outside the finite range of floats, yet they represent it. A finite value
        // that is too large, such as 1e300 for PT_F32, is refused.
        if (!rangeOf(candidate).holds(value)) return !isInteger(candidate) && std::isinf(value);
        if (candidate == PT_F32) return static_cast<double>(static_cast<float>(value)) == value;
        return candidate == PT_F64 || whole;
    };
    if (holds(type)) return type;
    // The candidate has to hold the old type's values as well: for PT_U8 and -1, PT_S8 holds -1
    // but not 255, so the result is PT_S16.
    for (const rstPixelType wider : {PT_U1, PT_U2, PT_U4, PT_U8, PT_S8, PT_U16, PT_S16, PT_U32, PT_S32, PT_F32, PT_F64})
        if (holds(wider) && holdsAll(wider, type)) return wider;
    return PT_F64;
}

bool ExceedsMaxBlockSize(int32_t width, int32_t height, rstPixelType type) {
    // Multiplies in 64 bits, as 65536 * 65536 already overflows 32.
    const int64_t pixels = int64_t{width} * height;
    // Dividing the limit avoids a second product. With 12 bytes per pixel, at most 357913941
    // pixels are allowed.
    return pixels > std::numeric_limits<int32_t>::max() || pixels > int64_t{UINT32_MAX} / bytesPerPixel(type);
}

}  // namespace vexa

// Pixel blocks for tests of filters, written as lists of pixels: in {5, no(6), 7} the middle pixel is NoData.
#pragma once

#include <vexa/pixel_filter.h>

#include "platform/com/activation.h"
#include "platform/raster_core/block_planes.h"

#include <gtest/gtest.h>

#include <cmath>
#include <ostream>

namespace vexa {

// The constructor is deliberately not explicit: a plain number in a list turns into a valid pixel.
struct Pixel {
    double value = 0;
    bool valid = true;
    double imaginary = 0;  // only for complex pixels
    Pixel(double value, bool valid = true, double imaginary = 0) : value(value), valid(valid), imaginary(imaginary) {}
    // NaN counts as equal to NaN here, so that expected results can contain it. Values are
    // compared for NoData pixels too: no(9) and no(8) differ, and tests can tell what a filter
    // leaves beneath the mask.
    bool operator==(const Pixel& other) const {
        const bool same = value == other.value || (std::isnan(value) && std::isnan(other.value));
        return same && valid == other.valid && imaginary == other.imaginary;
    }
};
inline Pixel no(double value) { return {value, false}; }
inline Pixel complex(double real, double imaginary, bool valid = true) { return {real, valid, imaginary}; }
// GoogleTest finds this function by its name and prints pixels with it in failure messages, such
// as "no 6" or "3+4i".
inline void PrintTo(const Pixel& pixel, std::ostream* out) {
    *out << (pixel.valid ? "" : "no ") << pixel.value;
    if (pixel.imaginary != 0) *out << "+" << pixel.imaginary << "i";
}

using Pixels = std::vector<Pixel>;

// Values are cast to the type of the plane, so they must be in its range. The plane must have room
// for all the pixels, which isn't checked.
inline void write(IPixelBlock* block, int32_t plane, const Pixels& pixels) {
    const Plane target = planeOf(block, plane);
    visitPlane(target, [&](auto view) {
        for (size_t i = 0; i < pixels.size(); ++i) {
            using T = typename decltype(view)::Value;
            view.pixels[i * static_cast<size_t>(view.elements)] = static_cast<T>(pixels[i].value);
            // Complex pixels are stored as pairs: pixel 3 has its real part at index 6 and its
            // imaginary part at 7. The mask still has one entry for each pixel.
            if (view.elements == 2) view.pixels[2 * i + 1] = static_cast<T>(pixels[i].imaginary);
            view.mask.put(i, pixels[i].valid);
        }
    });
}

// The height follows from the first plane: 6 pixels with width 3 make 2 rows. There must be at
// least one plane, and no other plane may be longer than the first.
inline Ref<IPixelBlock> newBlock(rstPixelType type, int32_t width, const std::vector<Pixels>& planes) {
    const auto height = static_cast<int32_t>(planes[0].size()) / width;
    const Ref<IPixelBlock> block = newPixelBlock({static_cast<int32_t>(planes.size()), width, height, type});
    for (size_t i = 0; i < planes.size(); ++i) write(block.get(), static_cast<int32_t>(i), planes[i]);
    return block;
}
inline Ref<IPixelBlock> newBlock(rstPixelType type, const Pixels& row) {
    return newBlock(type, static_cast<int32_t>(row.size()), {row});
}

inline Pixels pixelsOf(IPixelBlock* block, int32_t plane = 0) {
    Pixels pixels;
    visitPlane(planeOf(block, plane), [&](auto view) {
        for (size_t i = 0; i < view.size(); ++i) {
            const auto* pixel = view.pixels + i * static_cast<size_t>(view.elements);
            pixels.emplace_back(static_cast<double>(pixel[0]), view.mask.isValid(i),
                                view.elements == 2 ? static_cast<double>(pixel[1]) : 0);
        }
    });
    return pixels;
}

// Filters one row of pixels and returns the result.
template<class I> Pixels filtered(const Ref<I>& filter, rstPixelType type, const Pixels& row, HRESULT answer = S_OK) {
    const Ref<IPixelBlock> block = newBlock(type, row);
    // The filter works in place, so the same block is read back. This also happens after an error
    // code, which lets tests check that a refused block is unchanged.
    EXPECT_EQ(filter.template query<IPixelFilter>()->Filter(block.get()), answer);
    return pixelsOf(block.get());
}

// PT_U1 can be used with values such as 5 and 7, as the test of NoDataFilter does.
inline constexpr rstPixelType realTypes[] = {PT_U1,  PT_U2,  PT_U4,  PT_U8,  PT_S8, PT_U16,
                                             PT_S16, PT_U32, PT_S32, PT_F32, PT_F64};

}  // namespace vexa

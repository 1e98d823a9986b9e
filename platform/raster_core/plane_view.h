// Typed access to pixels for kernels. A `Plane` is one band of a block: pixels of some type with a validity bit for
// each. `visitPlane` switches on the type once and passes a `PlaneView<T>` to the kernel, which only contains the
// arithmetic:
//
//     void brighten(const Plane& plane, double by) {
//         visitPlane(plane, [&](auto view) {
//             view.forEachValid([&](auto& value) { value = pixelValue<decltype(value)>(value + by); });
//         });
//     }
//
// forEachValid processes runs of valid pixels without testing each one. Kernels that need positions use `row` and
// `mask`. Nothing here allocates memory. To compile a loop for the processor's vector instructions, wrap it
// (vectorized.h):
//
//     vectorized([=] { view.forEachValid([=](auto& value) { ... }); });
#pragma once

#include "platform/com/error.h"
#include "platform/raster_core/bit_mask.h"
#include "platform/raster_core/pixel_type.h"

#include <algorithm>
#include <bit>
#include <type_traits>

namespace vexa {

template<class T> struct PlaneView {
    using Value = T;
    T* pixels;  // row by row, with `elements` values for each pixel
    BitMask mask;
    int32_t width, height;
    int elements = 1;

    size_t size() const { return mask.size(); }
    T* row(int32_t y) const { return pixels + static_cast<size_t>(y) * width * elements; }
    size_t index(int32_t x, int32_t y) const { return static_cast<size_t>(y) * width + x; }
    T& at(int32_t x, int32_t y) const { return pixels[index(x, y) * elements]; }
    bool isValid(int32_t x, int32_t y) const { return mask.isValid(index(x, y)); }

    // Calls work(T&) for every element of every valid pixel.
    template<class Work> void forEachValid(Work&& work) const {
        mask.forEachRun(true, 0, size(), [&](size_t first, size_t end) {
            T* const last = pixels + end * static_cast<size_t>(elements);
            for (T* value = pixels + first * static_cast<size_t>(elements); value != last; ++value) work(*value);
        });
    }
    // Sets the elements of invalid pixels; they stay invalid.
    void fillInvalid(T value) const {
        const auto each = static_cast<size_t>(elements);
        mask.forEachRun(false, 0, size(), [&](size_t first, size_t end) {
            std::fill(pixels + first * each, pixels + end * each, value);
        });
    }
};

// One band of a block, with a pixel type that is known at run time only. It doesn't own its memory.
struct Plane {
    void* pixels = nullptr;
    BitMask mask;
    int32_t width = 0, height = 0;
    rstPixelType type = PT_U8;

    size_t size() const { return mask.size(); }
    template<class T> PlaneView<T> as() const {
        const int components = isComplex(type) ? 2 : 1;
        return {static_cast<T*>(pixels), mask, width, height, components * elementCount(type)};
    }
};

// Calls work(std::type_identity<T>{}) with the C++ type of an element. This is the system's only switch on the pixel
// type. Raises E_NOTIMPL for byte vectors, which have no arithmetic.
template<class Work> decltype(auto) visitElement(rstPixelType type, Work&& work) {
    switch (elementType(type)) {
        case PT_U1:
        case PT_U2:
        case PT_U4:
        case PT_U8: return work(std::type_identity<uint8_t>{});
        case PT_S8: return work(std::type_identity<int8_t>{});
        case PT_U16: return work(std::type_identity<uint16_t>{});
        case PT_S16:
        case PT_CS16: return work(std::type_identity<int16_t>{});
        case PT_U32: return work(std::type_identity<uint32_t>{});
        case PT_S32:
        case PT_CS32: return work(std::type_identity<int32_t>{});
        case PT_F32:
        case PT_CF32: return work(std::type_identity<float>{});
        case PT_F64:
        case PT_CF64: return work(std::type_identity<double>{});
        default: fail(E_NOTIMPL, "This can't be done with pixels of type " + std::to_string(type) + ".");
    }
}

template<class Work> decltype(auto) visitPlane(const Plane& plane, Work&& work) {
    return visitElement(
        plane.type, [&](auto element) -> decltype(auto) { return work(plane.as<typename decltype(element)::type>()); });
}

// Calls work(x, y, width, height) for the tiles that cover an area, row by row. Tiles at the right and lower edge are
// clipped.
template<class Work>
void forEachTile(int32_t width, int32_t height, int32_t tileWidth, int32_t tileHeight, Work&& work) {
    for (int32_t y = 0; y < height; y += tileHeight)
        for (int32_t x = 0; x < width; x += tileWidth)
            work(x, y, std::min(tileWidth, width - x), std::min(tileHeight, height - y));
}

}  // namespace vexa

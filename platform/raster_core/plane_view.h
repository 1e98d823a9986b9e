// How a kernel sees pixels. A `Plane` is one band of a block: pixels of some type, with a validity bit each.
// `visitPlane` looks at the type once and hands a `PlaneView<T>` to the kernel, which is then its arithmetic:
//
//     void brighten(const Plane& plane, double by) {
//         visitPlane(plane, [&](auto view) {
//             view.forEachValid([&](auto& value) { value = stored<decltype(value)>(value + by); });
//         });
//     }
//
// forEachValid goes over runs of valid pixels without looking at them one by one. A kernel that needs places uses `row`
// and `valid`. Nothing here allocates. Where it shall be as fast as the processor can, wrap the walk (vectorized.h):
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
    T* pixels;  // row after row, `elements` of T a pixel
    BitMask valid;
    int32_t width, height;
    int elements = 1;

    size_t size() const { return valid.size(); }
    T* row(int32_t y) const { return pixels + static_cast<size_t>(y) * width * elements; }
    size_t index(int32_t x, int32_t y) const { return static_cast<size_t>(y) * width + x; }
    T& at(int32_t x, int32_t y) const { return pixels[index(x, y) * elements]; }
    bool isValid(int32_t x, int32_t y) const { return valid.isValid(index(x, y)); }

    // work(T&) for every element of every valid pixel.
    template<class Work> void forEachValid(Work&& work) const {
        valid.forEachRun(true, 0, size(), [&](size_t first, size_t end) {
            T* const last = pixels + end * static_cast<size_t>(elements);
            for (T* value = pixels + first * static_cast<size_t>(elements); value != last; ++value) work(*value);
        });
    }
    // Their validity stays as it is.
    void fillInvalid(T value) const {
        const auto each = static_cast<size_t>(elements);
        valid.forEachRun(false, 0, size(), [&](size_t first, size_t end) {
            std::fill(pixels + first * each, pixels + end * each, value);
        });
    }
};

// One band of a block, before its type is looked at. It owns nothing.
struct Plane {
    void* pixels = nullptr;
    BitMask valid;
    int32_t width = 0, height = 0;
    rstPixelType type = PT_U8;

    size_t size() const { return valid.size(); }
    template<class T> PlaneView<T> as() const {
        const int components = isComplex(type) ? 2 : 1;
        return {static_cast<T*>(pixels), valid, width, height, components * elementCount(type)};
    }
};

// work(std::type_identity<T>{}) with the C++ type of an element; the one switch on the pixel type in the system. Byte
// vectors have no arithmetic: E_NOTIMPL.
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

// work(x, y, width, height) for tiles that cover an area, row by row; those at the right and lower edge are cut.
template<class Work>
void forEachTile(int32_t width, int32_t height, int32_t tileWidth, int32_t tileHeight, Work&& work) {
    for (int32_t y = 0; y < height; y += tileHeight)
        for (int32_t x = 0; x < width; x += tileWidth)
            work(x, y, std::min(tileWidth, width - x), std::min(tileHeight, height - y));
}

}  // namespace vexa

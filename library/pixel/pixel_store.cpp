/*
 * Allocates the zeroed planes of a pixel block and changes their type or contents in place.
 */
#include "pixel/pixel_store.h"

#include <cstdlib>

namespace vexa {

PixelStore::PixelStore(const BlockShape& shape) : shape_(shape) {
    const auto bytesEach = static_cast<size_t>(bytesPerPixel(shape.type));
    pixelBytes_ = pixelCount() * bytesEach;
    // The 63 spare bytes leave room for bytes() to move the pixels up to a multiple of 64.
    for (int32_t i = 0; i < shape.planes; ++i) {
        // For large planes the system supplies zero pages, which cost nothing until they are used.
        auto* plane = static_cast<uint8_t*>(std::calloc(planeBytes() + 63 + 8, 1));
        if (!plane) fail(E_OUTOFMEMORY);
        planes_.emplace_back(plane);
        mask(i).setAll();
    }
}

void PixelStore::reinterpret(rstPixelType type) {
    // Only the type changes, not a single bit, so both sizes must agree.
    if (planes_.empty() || bytesPerPixel(shape_.type) != bytesPerPixel(type))
        fail(E_FAIL, "The pixels are of another size than the type that they are to be taken for.");
    shape_.type = type;
}

void PixelStore::clear(int32_t plane) {
    std::memset(bytes(plane), elementType(shape_.type) == PT_U1 ? 1 : 0, pixelBytes_);
    mask(plane).clearAll();
}

}  // namespace vexa

// A plane that owns its memory, and functions to clear and copy planes.
#pragma once

#include "platform/raster_core/plane_view.h"

#include <cstring>
#include <memory>

namespace vexa {

// Pixels and validity are uninitialised.
class OwnedPlane {
public:
    OwnedPlane(int32_t width, int32_t height, rstPixelType type) {
        if (width < 0 || height < 0 || ExceedsMaxBlockSize(width, height, type))
            fail(E_BLOCK_TOO_LARGE, "So many pixels can't be worked on at once.");
        const size_t count = static_cast<size_t>(width) * static_cast<size_t>(height);
        const size_t pixelBytes = (count * static_cast<size_t>(bytesPerPixel(type)) + 15) & ~size_t{15};
        memory_.reset(new uint8_t[pixelBytes + BitMask::bytesFor(count) + 8]);
        plane_ = {memory_.get(), {memory_.get() + pixelBytes, count}, width, height, type};
    }
    const Plane& plane() const { return plane_; }

private:
    std::unique_ptr<uint8_t[]> memory_;
    Plane plane_;
};

// Sets all pixels to 0 and invalid.
inline void clearPlane(const Plane& plane) {
    std::memset(plane.pixels, 0, plane.size() * static_cast<size_t>(bytesPerPixel(plane.type)));
    plane.mask.clearAll();
}

// Copies a rectangle of pixels with their validity to another plane of the same type.
inline void copyPart(const Plane& from, int32_t fromX, int32_t fromY, const Plane& to, int32_t toX, int32_t toY,
                     int32_t width, int32_t height) {
    const size_t bytes = static_cast<size_t>(bytesPerPixel(from.type));
    for (int32_t y = 0; y < height; ++y) {
        const size_t source =
            static_cast<size_t>(fromY + y) * static_cast<size_t>(from.width) + static_cast<size_t>(fromX);
        const size_t target = static_cast<size_t>(toY + y) * static_cast<size_t>(to.width) + static_cast<size_t>(toX);
        std::memcpy(static_cast<uint8_t*>(to.pixels) + target * bytes,
                    static_cast<const uint8_t*>(from.pixels) + source * bytes, static_cast<size_t>(width) * bytes);
        to.mask.copy(target, from.mask, source, static_cast<size_t>(width));
    }
}

}  // namespace vexa

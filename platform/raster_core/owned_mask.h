// A validity mask with its memory.
#pragma once

#include "platform/raster_core/plane_view.h"

#include <memory>
#include <span>

namespace vexa {

class OwnedMask final : public BitMask {
public:
    OwnedMask(size_t count, bool valid) : BitMask(new uint8_t[bytesFor(count) + 8], count), memory_(data()) {
        valid ? setAll() : clearAll();
    }
    explicit OwnedMask(const BitMask& other) : OwnedMask(other.size(), false) { add(other); }  // a copy

private:
    std::unique_ptr<uint8_t[]> memory_;
};

// A pixel is valid if any of the planes has a value there.
inline OwnedMask validInAny(std::span<const Plane> planes) {
    OwnedMask any(planes[0].size(), false);
    for (const Plane& plane : planes) any.add(plane.mask);
    return any;
}

}  // namespace vexa

// Planes of one size with their memory, for code that works on several bands at once.
//
//     const OwnedPlanes planes(width, height, shape.bands);  // with the pixel types of these bands
//     source.read(1, area, planes);
#pragma once

#include "platform/raster_core/convert.h"
#include "platform/raster_core/owned_plane.h"

#include <span>
#include <vector>

namespace vexa {

// Pixels and validity are uninitialised. It is passed on as a std::span<const Plane>.
class OwnedPlanes {
public:
    OwnedPlanes(int32_t width, int32_t height, size_t count, rstPixelType type) {
        while (planes_.size() < count) add(width, height, type);
    }
    // `like` has bands or other planes, and this object a plane of the same pixel type for each.
    template<class Typed> OwnedPlanes(int32_t width, int32_t height, const Typed& like) {
        for (const auto& one : like) add(width, height, one.type);
    }

    const Plane* begin() const { return planes_.data(); }
    const Plane* end() const { return begin() + planes_.size(); }
    const Plane& operator[](size_t i) const { return planes_[i]; }

    void convertTo(std::span<const Plane> targets) const {
        for (size_t i = 0; i < targets.size(); ++i) convertPlane(planes_[i], targets[i]);
    }

private:
    void add(int32_t width, int32_t height, rstPixelType type) {
        planes_.push_back(buffers_.emplace_back(width, height, type).plane());
    }
    std::vector<OwnedPlane> buffers_;
    std::vector<Plane> planes_;
};

}  // namespace vexa

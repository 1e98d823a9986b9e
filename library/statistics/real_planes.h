// Converts the pixels of a block to planes with one real number for each pixel, as statistics need them. Pixels with
// several elements give one plane for each element, complex pixels their amplitude. Planes that have this form already
// aren't copied.
#pragma once

#include "platform/raster_core/owned_plane.h"

#include <span>
#include <vector>

namespace vexa {

class RealPlanes {
public:
    explicit RealPlanes(std::span<const Plane> planes);
    // All elements of the first plane, then all of the second, ...
    std::span<const Plane> planes() const { return planes_; }

private:
    std::vector<OwnedPlane> ownedPlanes_;
    std::vector<Plane> planes_;
};

}  // namespace vexa

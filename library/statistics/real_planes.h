// The pixels of a block as statistics see them: one real number each. A pixel with several elements gives a plane for
// each of them, a complex number its amplitude. Planes that are so already are looked at where they lie.
#pragma once

#include "platform/raster_core/owned_plane.h"

#include <span>
#include <vector>

namespace vexa {

class RealPlanes {
public:
    explicit RealPlanes(std::span<const Plane> planes);
    std::span<const Plane> all() const { return planes_; }  // the elements of the first plane, those of the second ...

private:
    std::vector<OwnedPlane> made_;
    std::vector<Plane> planes_;
};

}  // namespace vexa

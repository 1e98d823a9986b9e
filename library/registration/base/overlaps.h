// Finds areas of images that overlap, and by how much: one shape against all others at once.
//
//     const Overlaps images(footprints);
//     for (const Overlaps::Common& common : images.of(footprints[i], i + 1)) ...   // each pair once
//
// All shapes are in one reference. Any number of threads may ask.
#pragma once

#include "platform/geometry/shape.h"
#include "platform/geometry/spatial_reference.h"

#include <cstddef>
#include <vector>

namespace vexa {

// Brings areas on both sides of the 180th meridian next to each other. Maps that go around the earth cut areas there,
// or have neighbours a full turn apart. When all areas lie around that line, they are moved together and reach beyond
// the end of the map; otherwise they stay as they are.
std::vector<Shape> besideEachOther(const std::vector<Shape>& areas, const SpatialReference& map);
Shape inOneTurn(const Shape& area, const SpatialReference& map);  // back into the map

class Overlaps {
public:
    explicit Overlaps(std::vector<Shape> areas);  // empty ones overlap nothing

    struct Common {
        size_t index;  // of the other area
        Shape shape;
        double area;
    };
    std::vector<Common> of(const Shape& area, size_t from = 0) const;  // with the areas from `from` on, in their order
    std::vector<size_t> areasNear(const Box2& box, size_t from = 0) const;  // areas whose extents touch the box
    const Shape& operator[](size_t index) const { return areas_[index]; }
    size_t size() const { return areas_.size(); }

private:
    std::vector<Shape> areas_;
    // A bounding volume hierarchy: box n holds boxes 2n and 2n + 1; the second half are those of areas.
    std::vector<Box2> boxes_;
    std::vector<size_t> leaves_;
    size_t width_ = 1;
};

}  // namespace vexa

// Which areas of images overlap, and by how much: asked for one shape against all others at once.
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

// Maps that go round cut areas where a turn ends, at 180 degrees, or have neighbours a turn of the earth apart. Areas that all lie
// around there come beside each other, and reach beyond the turn; others stay as they are.
std::vector<Shape> besideEachOther(const std::vector<Shape>& areas, const SpatialReference& map);
Shape inOneTurn(const Shape& area, const SpatialReference& map);  // the way back

class Overlaps {
public:
    explicit Overlaps(std::vector<Shape> areas);  // empty ones overlap nothing

    struct Common {
        size_t index;  // of the other area
        Shape shape;
        double area;
    };
    std::vector<Common> of(const Shape& area, size_t from = 0) const;  // with all from this one on, in their order
    std::vector<size_t> near(const Box2& box, size_t from = 0) const;  // those whose extents touch it
    const Shape& operator[](size_t index) const { return areas_[index]; }
    size_t size() const { return areas_.size(); }

private:
    std::vector<Shape> areas_;
    std::vector<Box2> boxes_;  // a tree: the second half are those of areas, the others hold the two below them
    std::vector<size_t> leaves_;
    size_t width_ = 1;
};

}  // namespace vexa

// Coordinates from one reference to another and back.
//
// Between datums the best transformation is taken whose grids are installed; a guess that passes over the difference of two
// datums is refused instead of used in silence. What can't be projected becomes not-a-number.
#pragma once

#include "platform/geometry/spatial_reference.h"

#include <span>

namespace vexa {

enum class Direction { forward, inverse };

class Projection {
public:
    // Raises E_FAIL when the two can't be brought together. Between equal references nothing is done.
    Projection(const SpatialReference& from, const SpatialReference& to);

    const SpatialReference& from() const { return from_; }
    const SpatialReference& to() const { return to_; }
    bool isIdentity() const { return identity_; }

    void apply(std::span<Coord> points, double* z = nullptr, Direction direction = Direction::forward) const;
    // Separate arrays; z may be null.
    void apply(double* x, double* y, double* z, size_t count, Direction direction = Direction::forward) const;
    Coord apply(Coord point, Direction direction = Direction::forward) const;

private:
    void apply(double* x, double* y, double* z, size_t step, size_t count, Direction direction) const;
    SpatialReference from_, to_;
    bool identity_;
};

// A shape with enough points on its way that its edges stay where they were.
Shape projected(const Shape& shape, const Projection& projection, Direction direction = Direction::forward);
// The extent of the projected area, its bent edges and what lies inside it included.
Box2 projected(const Box2& box, const Projection& projection, Direction direction = Direction::forward);

// The size of a cell in another reference, measured in the middle of `extent` (or of the area of use). False when it can't be told.
bool ProjectCellSize(double& width, double& height, const SpatialReference& from, const SpatialReference& to, const Box2& extent = {});

// A longitude in the turn that begins at `left`.
double wrappedLongitude(double longitude, double left = -180);

}  // namespace vexa

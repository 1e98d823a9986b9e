// Coordinates from one reference to another and back.
//
// Between datums the best transformation is taken whose grids are installed. Where there is none (a sphere, an ellipsoid
// without a datum, some surveys that a grid alone or a date ties to the others) longitudes and latitudes are taken over
// as they are, as other programs do, and the trace says so. Heights are never guessed. What can't be projected becomes
// not-a-number.
#pragma once

#include <vexa/geometry.h>

#include "platform/geometry/longitudes.h"
#include "platform/geometry/moved_shape.h"
#include "platform/geometry/spatial_reference.h"

namespace vexa {

class Projection {
public:
    // Raises E_FAIL when the two can't be brought together. Between equal references nothing is done.
    Projection(const SpatialReference& from, const SpatialReference& to);

    const SpatialReference& from() const { return from_; }
    const SpatialReference& to() const { return to_; }
    bool isIdentity() const { return identity_; }

    void apply(std::span<Coord> points, double* z = nullptr, vexaTransformDirection direction = TransformForward) const;
    // Separate arrays; z may be null.
    void apply(double* x, double* y, double* z, size_t count,
               vexaTransformDirection direction = TransformForward) const;
    Coord apply(Coord point, vexaTransformDirection direction = TransformForward) const;

private:
    SpatialReference from_, to_;
    bool identity_;
};

// Whether places may be taken over where no transformation between the datums can be carried out: heights can't.
bool goesWithoutShift(const SpatialReference& from, const SpatialReference& to);

// Beyond its outline, or far from where it is meant to be used, a map may answer with a place that belongs to another one:
// only what leads back again is true. Where a map goes round, as longitudes do, a whole turn leads back, too.
class ReturnTest {
public:
    explicit ReturnTest(const SpatialReference& map);
    bool isNeeded() const { return needed_; }  // on an upright cylinder everything leads back

    // `places` of the map have led to `there`, and that leads to `back`. What doesn't return becomes not-a-number. Between
    // two datums the way back may be another one, some hundred metres apart.
    void apply(std::span<const Coord> places, std::span<const Coord> back, std::span<Coord> there) const;

private:
    double unit_ = 0, turn_ = 0, most_ = 0;  // degrees a unit, of a geographic system; and the map's own units
    bool needed_ = false;
};

// As moved_shape.h says.
Shape projected(const Shape& shape, const Projection& projection, double leftLongitude = -180);
void projectPoints(Shape& shape, const Projection& projection,
                   double leftLongitude = -180);  // in place, point for point
// The extent of the projected area, its bent edges and what lies inside it included. Across the end of the turn of
// longitudes it goes on: from 179 to 181.
Box2 projected(const Box2& box, const Projection& projection, double leftLongitude = -180);

// Into the turn of longitudes that begins at `leftLongitude`, which is in degrees whatever the reference counts in.
Shape folded(const Shape& shape, const SpatialReference& reference, double leftLongitude);
Box2 folded(const Box2& box, const SpatialReference& reference, double leftLongitude);
// A shape as a map sees it that shows `area`: one that goes on beyond 180 degrees has what lies there in its own turn.
Shape inTurnOf(const Box2& area, const Shape& shape, const SpatialReference& reference);

// The size of a cell in another reference, measured in the middle of `extent` (or of the area of use). False when it
// can't be told.
bool ProjectCellSize(double& width, double& height, const SpatialReference& from, const SpatialReference& to,
                     const Box2& extent = {});

// How far two places of a reference lie apart: along the ground in metres in a geographic one, else in its own units.
double distanceIn(const SpatialReference& reference, Coord a, Coord b);
// On the ground, in metres: a map may count in others, and stretch what it shows (by a half in the middle of Europe, as many maps of
// the web do).
double metresBetween(const SpatialReference& map, Coord a, Coord b);

// What PROJ's `operation` (of the calling thread) makes of points that lie `step` bytes apart.
void transformPoints(PJconsts* operation, vexaTransformDirection direction, double* x, double* y, double* z,
                     size_t step, size_t count);
inline void transformPoints(PJconsts* operation, vexaTransformDirection direction, std::span<Coord> points, double* z) {
    if (!points.empty())
        transformPoints(operation, direction, &points[0].x, &points[0].y, z, sizeof(Coord), points.size());
}

}  // namespace vexa

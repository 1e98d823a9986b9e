// Projects coordinates from one spatial reference to another and back.
//
// Between datums, the best transformation whose grids are installed is used. Some datums have no usable one: spheres,
// ellipsoids without a datum, and datums whose only transformation needs a missing grid or a date. Longitudes and
// latitudes are then kept unchanged, and the trace reports it. Heights are never kept in this way. Points that can't be
// projected become not-a-number.
#pragma once

#include <vexa/geometry.h>

#include "platform/geometry/longitudes.h"
#include "platform/geometry/moved_shape.h"
#include "platform/geometry/spatial_reference.h"

namespace vexa {

class Projection {
public:
    // Raises E_FAIL when there is no way between the references. Between equal references, points are left alone.
    Projection(const SpatialReference& from, const SpatialReference& to);

    const SpatialReference& source() const { return source_; }
    const SpatialReference& target() const { return target_; }
    bool isIdentity() const { return identity_; }

    void apply(std::span<Coord> points, double* z = nullptr, vexaTransformDirection direction = TransformForward) const;
    // Takes coordinates in separate arrays; z may be null.
    void apply(double* x, double* y, double* z, size_t count,
               vexaTransformDirection direction = TransformForward) const;
    Coord apply(Coord point, vexaTransformDirection direction = TransformForward) const;

private:
    SpatialReference source_, target_;
    bool identity_;
};

// Whether points may be projected without a datum shift when no transformation between the datums is usable. Not
// allowed where heights would have to be converted.
bool worksWithoutDatumShift(const SpatialReference& from, const SpatialReference& to);

// Outside its valid area a projection may return a place that really belongs to other coordinates. Such results are
// found by projecting them back: only those that return to their start are right. Where x wraps around, as longitudes
// do, a difference of a whole turn is allowed.
class ReturnTest {
public:
    explicit ReturnTest(const SpatialReference& map);
    bool isNeeded() const { return isNeeded_; }  // projections on an upright cylinder are always right

    // `places` in the map were projected to `results`, and from there back to `back`. Results that don't return become
    // not-a-number. A tolerance of some hundred metres allows for another datum transformation on the way back.
    void apply(std::span<const Coord> places, std::span<const Coord> back, std::span<Coord> results) const;

private:
    // Degrees per unit in a geographic system; width of 360 degrees and tolerance in the map's units.
    double unit_ = 0, turn_ = 0, tolerance_ = 0;
    bool isNeeded_ = false;
};

// Projects a shape as moved_shape.h describes.
Shape projected(const Shape& shape, const Projection& projection, double leftLongitude = -180);
void projectPoints(Shape& shape, const Projection& projection,
                   double leftLongitude = -180);  // in place, without adding points to edges
// The bounding box of the projected area, which takes account of curved edges and of extremes inside the area. Across
// the date line it continues beyond 180 degrees: from 179 to 181.
Box2 projected(const Box2& box, const Projection& projection, double leftLongitude = -180);

// Moves longitudes into the 360 degrees that begin at `leftLongitude`, which is in degrees even when the reference has
// other units.
Shape folded(const Shape& shape, const SpatialReference& reference, double leftLongitude);
Box2 folded(const Box2& box, const SpatialReference& reference, double leftLongitude);
// Moves a shape to the longitudes that a map of `area` shows. When the area continues beyond 180 degrees, the shape
// does, too.
Shape inTurnOf(const Box2& area, const Shape& shape, const SpatialReference& reference);

// Converts a cell size to another reference, measured in the middle of `extent`, or of the reference's area of use when
// that is empty. False, with both sizes unchanged, when the conversion isn't possible.
bool ProjectCellSize(double& width, double& height, const SpatialReference& from, const SpatialReference& to,
                     const Box2& extent = {});

// The distance between two points: along the ellipsoid in metres for geographic references, otherwise in the
// reference's units.
double distanceIn(const SpatialReference& reference, Coord a, Coord b);
// The distance on the ground in metres. It differs from the distance in the map where the map has other units or a
// scale distortion; Web Mercator stretches lengths in central Europe by more than a half.
double metresBetween(const SpatialReference& map, Coord a, Coord b);

// Applies a PROJ operation of the calling thread to points whose coordinates are `step` bytes apart.
void transformPoints(PJconsts* operation, vexaTransformDirection direction, double* x, double* y, double* z,
                     size_t step, size_t count);
inline void transformPoints(PJconsts* operation, vexaTransformDirection direction, std::span<Coord> points, double* z) {
    if (!points.empty())
        transformPoints(operation, direction, &points[0].x, &points[0].y, z, sizeof(Coord), points.size());
}

}  // namespace vexa

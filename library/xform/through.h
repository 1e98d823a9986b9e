// What follows from the way of single points: boxes, cell sizes, shapes and footprints through a transform of any maker.
// Each asks the transform in one call for all its points.
#pragma once

#include <vexa/xform.h>

#include "platform/geometry/objects.h"

namespace vexa {

inline std::span<Coord> coordsOf(int32_t count, WKSPoint* points) {
    return {reinterpret_cast<Coord*>(points), static_cast<size_t>(std::max(count, 0))};
}
inline std::span<WKSPointZ> coordsOf(int32_t count, WKSPointZ* points) {
    return {points, static_cast<size_t>(std::max(count, 0))};
}
// The direction that leads back.
inline vexaTransformDirection against(vexaTransformDirection direction) {
    return direction == TransformForward ? TransformReverse : TransformForward;
}

constexpr double noHeight = -9999;
inline bool isHeight(double z) { return std::isfinite(z) && z != noHeight; }

void moveThrough(IGeodataXform& xform, vexaTransformDirection direction, std::span<Coord> points);
// One that knows no heights leaves them as they are.
void moveThrough(IGeodataXform& xform, vexaTransformDirection direction, std::span<WKSPointZ> points);

// Around many points on the edge and some inside, or around the corners alone where lines stay straight. What can't be
// moved doesn't count; E_FAIL when nothing can.
Box2 boxThrough(IGeodataXform& xform, vexaTransformDirection direction, const Box2& box, bool keepsLines = false);

// What a cell amid `area` measures along x and y on the other side; without an area, one at the image's first pixel. `onLevelGround`:
// as high as the ground is there, whatever slope it has.
struct CellSize {
    double width, height;
};
CellSize cellSizeThrough(IGeodataXform& xform, vexaTransformDirection direction, CellSize cell, const Box2& area,
                         bool onLevelGround = false);

// All points of a shape, in place. A line stays a line with the same points, so it should have enough of them.
void shapeThrough(IGeodataXform& xform, vexaTransformDirection direction, IPointCollection* points);
void shapeThrough3D(IGeodataXform& xform, vexaTransformDirection direction, IPointCollection* points);

// What the area covers on the other side, in a polygon whose outline has at least `density` points.
Ref<IGeometry> footprintThrough(IGeodataXform& xform, vexaTransformDirection direction, IGeometry* area,
                                int32_t density);

// The reference that the points have after a way in this direction; reverse leads into the image, which has none.
Ref<ISpatialReference> referenceBehind(IGeodataXform& xform, vexaTransformDirection direction);
void setReference(IUnknown* geometry, ISpatialReference* reference);

// The transform itself, or the last one inside chains and approximations, that answers `I`; null when there is none.
Ref<IGeodataXform> innerXform(IGeodataXform* xform, const Guid& id);
template<class I> Ref<I> innerXform(IGeodataXform* xform) { return innerXform(xform, I::iid).template query<I>(); }

}  // namespace vexa

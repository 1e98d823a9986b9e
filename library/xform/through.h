// Transforms boxes, cell sizes, shapes and footprints by any geodata transform. Each function passes all of its points
// in a single call.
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
// The opposite direction.
inline vexaTransformDirection against(vexaTransformDirection direction) {
    return direction == TransformForward ? TransformReverse : TransformForward;
}

constexpr double noHeight = -9999;
inline bool isHeight(double z) { return std::isfinite(z) && z != noHeight; }

void moveThrough(IGeodataXform& xform, vexaTransformDirection direction, std::span<Coord> points);
// A transform without heights leaves the heights as they are.
void moveThrough(IGeodataXform& xform, vexaTransformDirection direction, std::span<WKSPointZ> points);

// The bounding box of many transformed points on the edge and some inside; with `keepsLines`, of the corners alone.
// Points that can't be transformed are ignored; E_FAIL when none can.
Box2 boxThrough(IGeodataXform& xform, vexaTransformDirection direction, const Box2& box, bool keepsLines = false);

// The size that a cell in the middle of `area` has on the other side; without an area, a cell at the image's first
// pixel. `onLevelGround`: the ground is taken as level, at its height there.
struct CellSize {
    double width, height;
};
CellSize cellSizeThrough(IGeodataXform& xform, vexaTransformDirection direction, CellSize cell, const Box2& area,
                         bool onLevelGround = false);

// Transforms all points of a shape in place. No points are added, so long lines should have enough of them.
void shapeThrough(IGeodataXform& xform, vexaTransformDirection direction, IPointCollection* points);
void shapeThrough3D(IGeodataXform& xform, vexaTransformDirection direction, IPointCollection* points);

// The footprint of the area on the other side, as a polygon with at least `density` points in its outline.
Ref<IGeometry> footprintThrough(IGeodataXform& xform, vexaTransformDirection direction, IGeometry* area,
                                int32_t density);

// The reference of points after a transform in this direction; null for the image side.
Ref<ISpatialReference> referenceBehind(IGeodataXform& xform, vexaTransformDirection direction);
void setReference(IUnknown* geometry, ISpatialReference* reference);

// The transform itself, or the last one inside of chains and approximations, that has the interface; null when there is
// none.
Ref<IGeodataXform> innerXform(IGeodataXform* xform, const Guid& id);
template<class I> Ref<I> innerXform(IGeodataXform* xform) { return innerXform(xform, I::iid).template query<I>(); }

}  // namespace vexa

// Converts between the geometry objects that hosts hold and the plain values that calculations use.
#pragma once

#include <vexa/geometry.h>
#include <vexa/ref.h>
#include <vexa/spatial_reference.h>

#include "platform/geometry/transformation.h"

namespace vexa {

// The state of a reference object: its coordinate system, domain and tolerances.
struct ReferenceState {
    SpatialReference system;
    Box2 domain;
    double resolution = 0.0001, tolerance = 0.001, leftLongitude = -180;

    ReferenceState() = default;
    // The resolution is a tenth of a millimetre and the tolerance a millimetre, in the units of the system.
    explicit ReferenceState(SpatialReference of);
};

SpatialReference systemOf(ISpatialReference* reference);  // unknown for null and for image spaces
ReferenceState referenceOf(ISpatialReference* reference);
Ref<ISpatialReference> newReference(const SpatialReference& system);
Ref<ISpatialReference> newReference(const ReferenceState& state);

Shape shapeOf(IGeometry* geometry);  // the rectangle of an envelope; the union of the members of a geometry bag
// Projects the shape into a reference. It stays as it is when either side has no reference.
Shape shapeIn(IGeometry* geometry, ISpatialReference* reference);
Shape shapeIn(IGeometry* geometry, const SpatialReference& system);
Ref<IGeometry> newGeometry(const Shape& shape, ISpatialReference* reference = nullptr);
// Combines two shapes into one geometry, or into a bag when they are of different kinds, such as an area and the part
// of a line outside of it.
Ref<IGeometry> newUnion(const Shape& a, const Shape& b, ISpatialReference* reference);

Box2 boxOf(IEnvelope* envelope);  // empty for null
Ref<IEnvelope> newEnvelope(const Box2& box, ISpatialReference* reference = nullptr);
Box2 boxIn(IEnvelope* envelope, ISpatialReference* reference);  // projects like shapeIn
// The envelope's box at each offset of 360 degrees at which it touches `fullExtent`, the extent of a map in the reference. A
// search with one box would miss everything on the other side of the date line, or west of Greenwich in maps from 0 to
// 360. The first box is that of boxIn.
std::vector<Box2> boxesIn(IEnvelope* envelope, ISpatialReference* reference, const Box2& fullExtent);
Ref<IPoint> newPoint(Coord coord, ISpatialReference* reference = nullptr);
Ref<IPoint> newPoint(Coord coord, double z, ISpatialReference* reference = nullptr);

// Adds heights to a geometry; points without one get `missing`.
void makeZAware(IGeometry* geometry, double missing);
// Projects a geometry into or out of an image space, which only the transform of that space can do. False when neither
// reference is an image space.
bool projectedByItsSpace(IGeometry* geometry, ISpatialReference* from, ISpatialReference* to);

DatumTransformation transformationOf(IDatumTransformation* transformation);
Ref<IDatumTransformation> newTransformation(const DatumTransformation& transformation);

}  // namespace vexa

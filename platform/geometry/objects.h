// Between the objects that hosts hold and the values that the work is done with.
#pragma once

#include <vexa/geometry.h>
#include <vexa/ref.h>
#include <vexa/spatial_reference.h>

#include "platform/geometry/transformation.h"

namespace vexa {

// What a reference object says beside its coordinate system.
struct ReferenceState {
    SpatialReference system;
    Box2 domain;
    double resolution = 0.0001, tolerance = 0.001, leftLongitude = -180;

    ReferenceState() = default;
    // A tenth of a millimetre and a millimetre, in the units of the system.
    explicit ReferenceState(SpatialReference of);
};

SpatialReference systemOf(ISpatialReference* reference);  // null and the spaces of images are unknown
ReferenceState referenceOf(ISpatialReference* reference);
Ref<ISpatialReference> newReference(const SpatialReference& system);
Ref<ISpatialReference> newReference(const ReferenceState& state);

Shape shapeOf(IGeometry* geometry);  // an envelope gives its rectangle, a bag the union of what it holds
// The shape in another reference; without a reference on either side it is taken as it is.
Shape shapeIn(IGeometry* geometry, ISpatialReference* reference);
Shape shapeIn(IGeometry* geometry, const SpatialReference& system);
Ref<IGeometry> newGeometry(const Shape& shape, ISpatialReference* reference = nullptr);
// Both in one shape, or in a bag when they are of different kinds: an area, and what of a line lies outside of it.
Ref<IGeometry> newUnion(const Shape& a, const Shape& b, ISpatialReference* reference);

Box2 boxOf(IEnvelope* envelope);  // null is empty
Ref<IEnvelope> newEnvelope(const Box2& box, ISpatialReference* reference = nullptr);
Box2 boxIn(IEnvelope* envelope, ISpatialReference* reference);  // as shapeIn
// The same in each turn of longitudes that `whole` reaches, which is a map in that reference: whoever looks there with one box
// loses all on one side of the date line, or west of Greenwich. The first one is boxIn's.
std::vector<Box2> boxesIn(IEnvelope* envelope, ISpatialReference* reference, const Box2& whole);
Ref<IPoint> newPoint(Coord coord, ISpatialReference* reference = nullptr);
Ref<IPoint> newPoint(Coord coord, double z, ISpatialReference* reference = nullptr);

// Gives every point a height: `missing` where it has none.
void makeZAware(IGeometry* geometry, double missing);
// Into or out of the space of an image only that space knows the way. False when neither reference is such a one.
bool projectedByItsSpace(IGeometry* geometry, ISpatialReference* from, ISpatialReference* to);

DatumTransformation transformationOf(IDatumTransformation* transformation);
Ref<IDatumTransformation> newTransformation(const DatumTransformation& transformation);

}  // namespace vexa

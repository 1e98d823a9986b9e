// Compares and queries spatial references as objects. Null, the unknown system and image spaces are valid arguments,
// too, and raise no error.
#pragma once

#include "platform/geometry/objects.h"

namespace vexa {

// Null equals the unknown system; names are ignored.
bool IsSameSpatialReference(ISpatialReference* a, ISpatialReference* b);
// Like IsSameSpatialReference, but also ignores the longitude at which the range of 360 degrees begins.
bool IsEqualLeftLongitudeNoNames(ISpatialReference* a, ISpatialReference* b);
Ref<ISpatialReference> GetGeographicCoordinateSystem(ISpatialReference* reference);  // null when there is none

bool HasVertical(ISpatialReference* reference);
bool IsVCSSame(ISpatialReference* a, ISpatialReference* b);
// Whether both have vertical systems, and different ones.
bool NeedVerticalProj(ISpatialReference* from, ISpatialReference* to);

// Converts a cell size to another reference, measured in the middle of the extent. False, with both sizes unchanged,
// when the conversion isn't possible.
bool ProjectCellSize(IEnvelope* extent, ISpatialReference* to, double& width, double& height);
// Metres per map unit in the middle of the extent, as the mean of x and y.
double ComputeMetersPerXYUnit(ISpatialReference* reference, const Box2& extent);

// Stands for a missing height where a number is required.
inline constexpr double UndefinedElevation = -9999;
inline bool IsUndefinedElevation(double z) { return !(z > UndefinedElevation); }

}  // namespace vexa

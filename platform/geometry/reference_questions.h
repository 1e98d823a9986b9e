// What the rest of the system asks about references as objects hold them. Null, the unknown system and the space of an
// image are answers too: none of them raises an error.
#pragma once

#include "platform/geometry/objects.h"

namespace vexa {

bool IsSameSpatialReference(ISpatialReference* a, ISpatialReference* b);       // null is unknown; names don't count
bool IsEqualLeftLongitudeNoNames(ISpatialReference* a, ISpatialReference* b);  // nor does where the longitudes begin
Ref<ISpatialReference> GetGeographicCoordinateSystem(ISpatialReference* reference);  // null when there is none

bool HasVertical(ISpatialReference* reference);
bool IsVCSSame(ISpatialReference* a, ISpatialReference* b);
bool NeedVerticalProj(ISpatialReference* from, ISpatialReference* to);  // both count heights, and not alike

// The size of a cell in another reference, measured in the middle of the extent. False, and nothing changes, when it
// can't be told.
bool ProjectCellSize(IEnvelope* extent, ISpatialReference* to, double& width, double& height);
// Metres for one unit of x and y: the mean of both in the middle of the extent.
double ComputeMetersPerXYUnit(ISpatialReference* reference, const Box2& extent);

// What stands for "no height" where a number must stand.
inline constexpr double UndefinedElevation = -9999;
inline bool IsUndefinedElevation(double z) { return !(z > UndefinedElevation); }

}  // namespace vexa

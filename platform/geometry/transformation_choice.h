// The datum transformations that hosts choose, for single rasters or for the whole process. Where none is chosen,
// Projection (projection.h) finds the best one for each place.
#pragma once

#include "platform/geometry/objects.h"

namespace vexa {

// The transformations of a set as they are now; null stands for the set of the process. They stay the same when the
// host changes the set later.
Ref<IGeoTransformationOperationSet> presentTransformations(const Ref<IGeoTransformationOperationSet>& set);

// Whether a transformation leaves the choice to Projection, as nobody has chosen it for a certain area.
bool isBestEverywhere(const DatumTransformation& transformation);

}  // namespace vexa

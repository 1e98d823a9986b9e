// Inserts the result of an adjustment into an image's transform to the map. The transform keeps all else: the lens,
// heights, an approximation around it. The given transforms aren't changed.
#pragma once

#include <vexa/ref.h>
#include <vexa/xforms.h>

namespace vexa {

enum class AdjustmentPlace { beforeSensor = -1, atEnd = 0 };

// Recognises the results of adjustments by their name. An empty chain counts as one, too.
bool isAdjustment(IGeodataXform* xform);
bool isCorrection(IGeodataXform* xform);              // an adjustment that isn't a sensor model
inline constexpr auto adjustmentName = "ADJUSTMENT";  // for adjustments without a name

// An adjusted model replaces the image's own, and removes the corrections before it. Of a frame camera it only replaces
// the values that were adjusted. A correction replaces the last one.
Ref<IGeodataXform> composeAdjustment(IGeodataXform* own, IGeodataXform* adjustment, AdjustmentPlace place);

// Removes an alignment behind the sensor model, which would move an adjusted image once more. A rational model is
// shifted as far as the alignment moved the middle of its links, so that a block of aligned images stays in its place
// on the map. For a camera the pose includes the alignment. `ground` is the height of the ground below the image;
// noHeight: the one at which it was shown when it was aligned.
Ref<IGeodataXform> withoutAlignment(const Ref<IGeodataXform>& transform, double ground);

// Converts a correction from another reference, or from none, into the map of an image with this extent.
Ref<IGeodataXform> correctionFor(IPolynomialXform* correction, IEnvelope* extent);

}  // namespace vexa

// Puts what an adjustment found into an image's way to the map, without losing what that knows already: its lens, its heights, an
// approximation around it. All transforms that come in stay as they are.
#pragma once

#include <vexa/ref.h>
#include <vexa/xforms.h>

namespace vexa {

enum class AdjustmentPlace { beforeSensor = -1, atEnd = 0 };

// What adjustments made goes by its name; an empty chain counts, too.
bool isAdjustment(IGeodataXform* xform);
bool isCorrection(IGeodataXform* xform);              // one that only moves points: a model may be called so, too
inline constexpr auto adjustmentName = "ADJUSTMENT";  // that unnamed ones get

// An adjusted model takes the place of the image's own, whatever was put before that; of a frame camera it takes on what was
// adjusted. A correction takes the place of the last one.
Ref<IGeodataXform> composeAdjustment(IGeodataXform* own, IGeodataXform* adjustment, AdjustmentPlace place);

// An adjustment goes by what the sensor says, and would have the image moved once more by an alignment behind that. A rational model
// takes on how far the middle of the links was moved, so that a block of aligned images stays on their map; of a camera it shows in the
// pose. `ground`: how high it lies below the image, now that this is known; noHeight: as it was shown when it was aligned.
Ref<IGeodataXform> withoutAlignment(const Ref<IGeodataXform>& way, double ground);

// A correction that counts in another reference, or in none, as it is in the map of an image with this extent.
Ref<IGeodataXform> correctionFor(IPolynomialXform* correction, IEnvelope* extent);

}  // namespace vexa

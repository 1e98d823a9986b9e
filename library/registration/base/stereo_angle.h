// Under which angle two images see one place: the more it is, the better they tell its height.
#pragma once

#include "registration/base/catalog_images.h"

#include <vexa/track_cancel.h>

namespace vexa {

// In degrees, as a place that rises moves in one image against the other; none where one of them has no sensor or doesn't show
// it. Both views are of one map.
std::optional<double> stereoAngle(const SensorView& first, const SensorView& second, Coord place);

struct StereoOptions {
    double minimumAngle = 10, maximumAngle = 80;
    double minimumOverlap = 0.5;  // of the first image's area
};
// Whether any two images make a stereo pair. Raises E_ABORT when the caller cancels.
bool hasStereoPair(const CatalogImages& images, const StereoOptions& options, ITrackCancel* cancel);

}  // namespace vexa

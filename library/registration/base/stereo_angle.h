// The angle between the rays of two images to one place. The larger it is, the better they determine heights.
#pragma once

#include "registration/base/catalog_images.h"

#include <vexa/track_cancel.h>

namespace vexa {

// The angle in degrees, from how far a place that rises moves in one image against the other. None when an image has no
// sensor or doesn't show the place. Both views must have the same map.
std::optional<double> stereoAngle(const SensorView& first, const SensorView& second, Coord place);

struct StereoOptions {
    double minimumAngle = 10, maximumAngle = 80;
    double minimumOverlap = 0.5;  // of the first image's area
};
// Whether any two images make a stereo pair. Raises E_ABORT when the caller cancels.
bool hasStereoPair(const CatalogImages& images, const StereoOptions& options, ITrackCancel* cancel);

}  // namespace vexa

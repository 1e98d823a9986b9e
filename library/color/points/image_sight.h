// Converts between places on the ground and the positions where an image's raster shows them. An image is placed in the
// map with its own heights, often a single one for the whole image; with better heights, hills turn out to be displaced
// in it. Images without a sensor model show everything at its true place.
#pragma once

#include "registration/base/sensor_view.h"

namespace vexa {

// Moves places from the map to where the raster shows them. Places that the image doesn't see, or only on the border of
// its film, become not-a-number.
void toShown(const SensorView& view, std::span<WKSPointZ> ground);

// Moves each place along the image's ray through it until it is `by` higher. Places without a height get the image's
// own.
void raise(const SensorView& view, std::span<WKSPointZ> ground, double by);

}  // namespace vexa

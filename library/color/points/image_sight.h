// Where the raster of an image shows places on the ground. An image was put into the map by the heights that it knows itself,
// often a single one for all of it; who knows the ground better finds a hill beside its place there. Images that weren't
// taken by a sensor show everything where it is.
#pragma once

#include "registration/base/sensor_view.h"

namespace vexa {

// Places in the view's map come to where the raster shows them; those that the image doesn't see, or only on the border of
// its film, become not-a-number.
void toShown(const SensorView& view, std::span<WKSPointZ> ground);

// To where the rays of the image through these places are so much higher. Places without a height get the image's own.
void raise(const SensorView& view, std::span<WKSPointZ> ground, double by);

}  // namespace vexa

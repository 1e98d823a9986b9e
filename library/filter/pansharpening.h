// Pansharpening of red, green, blue and infrared bands with a panchromatic band, by four methods: HSV, Brovey,
// difference to the panchromatic band, and mean.
#pragma once

#include "platform/raster_core/plane_view.h"

#include <vexa/pixel_filters.h>

#include <algorithm>
#include <cmath>

namespace vexa {

struct BandWeights {
    double red = 0.166, green = 0.167, blue = 0.167, infrared = 0.5;
    bool colours() const { return red > 0 && green > 0 && blue > 0; }
};
struct OutputRange {
    double minimum = 0, maximum = 255;
    double scale = 255;  // the greatest pixel value
    double clamp(double value) const { return std::min(maximum, std::max(minimum, value)); }
};

// The pixels of the bands, sharpened in place.
template<class T> struct SharpenedBands {
    T *red, *green, *blue, *infrared;  // infrared is null if there is none
    const T* pan;
};

// Sharpens the valid pixels. Raises E_NOTIMPL for unknown methods and pixel types.
void sharpen(int32_t method, const BandWeights& weights, const OutputRange& range, const SharpenedBands<void>& bands,
             rstPixelType type, const BitMask& valid);
// Sharpens a single pixel. Its values aren't truncated to whole numbers.
void sharpenPixel(int32_t method, const BandWeights& weights, const OutputRange& range,
                  const SharpenedBands<double>& bands);

}  // namespace vexa

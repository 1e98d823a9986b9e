// The arithmetic of pansharpening: four ways to bring the detail of a panchromatic band into red, green, blue and
// infrared.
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
    double lowest = 0, highest = 255;
    double scale = 255;  // the greatest value of the pixels
    double clamp(double value) const { return std::min(highest, std::max(lowest, value)); }
};

// Bands that lie over each other; those that are sharpened change in place.
template<class T> struct SharpenedBands {
    T *red, *green, *blue, *infrared;  // no infrared: null
    const T* pan;
};

// Sharpens the valid pixels. E_NOTIMPL for methods and pixel types that there are not.
void sharpen(int32_t method, const BandWeights& weights, const OutputRange& range, const SharpenedBands<void>& bands,
             rstPixelType type, const BitMask& valid);
// The same for one pixel of any values, which aren't cut to whole numbers.
void sharpenPixel(int32_t method, const BandWeights& weights, const OutputRange& range,
                  const SharpenedBands<double>& bands);

}  // namespace vexa

// The weights of pixels in interpolation. Three modules use them. For regular grids, columns and rows are interpolated
// separately (sample_plane.h). For arbitrary positions, cells either include all pixels that they cover
// (pixel/spread.cpp), or only adjacent pixels, with offsets rounded to a 20th of a pixel, as resampler objects do
// (pixel/interpolator.h).
#pragma once

#include <cstdint>

namespace vexa {

// The kernel of cubic convolution (Keys 1981) at a distance in pixels; `a` is its slope at 1, commonly -0.5.
double CubicKernel(double distance, double a);

// The normalised weights of `count` pixels from `first` on, for a cell with its centre at `centre` and a width of `spread`
// pixels (at least 1). `complete` means that no pixel is cut off at the edge of the source, so that the weights can be
// balanced.
void weighPixels(double* weights, int count, int32_t first, double centre, double spread, bool cubic, bool complete);

}  // namespace vexa

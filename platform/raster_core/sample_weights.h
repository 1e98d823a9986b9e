// How much each pixel counts where values are mixed. The loops that mix differ by where the cells lie: on a grid, columns
// and rows are mixed one after the other (sample_plane.h); anywhere, each cell takes in what it covers (pixel/spread.cpp),
// or its neighbours alone, in steps of a 20th of a pixel, as resampler objects do (pixel/interpolator.h).
#pragma once

#include <cstdint>

namespace vexa {

// Keys' weight of a pixel in cubic convolution, by its distance; `a` is the slope at 1, commonly -0.5.
double CubicKernel(double distance, double a);

// The weights of `count` pixels from `first` on, for a cell around `at` that takes in `spread` of them, at least one. They
// add up to 1. `complete`: none is missing on either side, so that they can be balanced.
void weighPixels(double* weights, int count, int32_t first, double at, double spread, bool cubic, bool complete);

}  // namespace vexa

// Resampling of one plane into a region of another: nearest, bilinear, cubic convolution and majority, for every pixel
// type and for both layouts of the places (sample_places.h).
//
// A target pixel whose place lies beyond the source, or for whose value nothing valid is there, keeps its value and its
// validity; who wants those marked clears the target first.
#pragma once

#include "platform/raster_core/sample_places.h"

#include <vexa/raster.h>

#include <array>

namespace vexa {

// Keys' weights of four neighbours, for twenty steps between two pixels.
class CubicWeights {
public:
    static constexpr int steps = 20;
    explicit CubicWeights(double a);
    double parameter() const { return a_; }
    const double* at(double way) const { return rows_[static_cast<size_t>(way * steps)].data(); }

private:
    double a_;
    std::array<std::array<double, 4>, steps + 1> rows_;  // a way just below 1 may have been rounded to it
};

// The region begins at (column, row) of the target and has the size of the places.
struct Region {
    Plane target;
    int32_t column = 0, row = 0;
    size_t index(int32_t c, int32_t r) const {
        return static_cast<size_t>(row + r) * static_cast<size_t>(target.width) + static_cast<size_t>(column + c);
    }
};

// What becomes of a pixel when not all of the four around its place are valid, or some lie beyond the source.
enum class Gaps {
    mean,     // it is made of those that are there
    nearest,  // it is the nearest one
    keep,     // it stays as it is
    filled,   // the pixels hold something in place of invalid ones: one valid pixel among those that are mixed will do
};

void resampleNearest(const Plane& source, const Region& region, SamplePlaces& places);
void resampleBilinear(const Plane& source, const Region& region, SamplePlaces& places, Gaps gaps);
void resampleCubic(const Plane& source, const Region& region, SamplePlaces& places, const CubicWeights& weights,
                   Gaps gaps = Gaps::mean);
// The most frequent value in a window; the smallest of several.
void resampleMajority(const Plane& source, const Region& region, SamplePlaces& places, int32_t window);

// Each pixel takes in so many source pixels along each side, as those of a much coarser grid do. It is valid where the
// source pixel at its centre is.
void resampleSpread(const Plane& source, const Region& region, SamplePlaces& places, double spreadX, double spreadY,
                    bool cubic);

// By the code of a method; unknown ones take the nearest pixel. Those that smooth expect a smoothed source.
void resample(rstResamplingTypes method, const Plane& source, const Region& region, SamplePlaces& places,
              const CubicWeights& weights = CubicWeights(-0.5), int32_t window = 4);

}  // namespace vexa

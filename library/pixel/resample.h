// Resamples one plane into a region of another: nearest neighbour, bilinear, cubic convolution and majority, for every
// pixel type and for both layouts of places (sample_places.h).
//
// A target pixel keeps its value and validity if its place lies beyond the source or no valid pixel is there. Callers
// that want such pixels marked as invalid clear the target first.
#pragma once

#include "pixel/resampling_method.h"
#include "platform/raster_core/sample_places.h"

#include <array>

namespace vexa {

// The weights of cubic convolution (Keys 1981) for four neighbours, at twenty steps between two pixels.
class CubicWeights {
public:
    static constexpr int steps = 20;
    explicit CubicWeights(double a);
    double parameter() const { return a_; }
    // `share` is the position between two pixel centres, from 0 to 1.
    const double* weightsAt(double share) const { return rows_[static_cast<size_t>(share * steps)].data(); }

private:
    double a_;
    // One more row, as a fraction just below 1 may have been rounded to 1.
    std::array<std::array<double, 4>, steps + 1> rows_;
};

// The part of the target that is filled: it begins at (column, row) and has the size of the places.
struct Region {
    Plane target;
    int32_t column = 0, row = 0;
    size_t index(int32_t c, int32_t r) const {
        return static_cast<size_t>(row + r) * static_cast<size_t>(target.width) + static_cast<size_t>(column + c);
    }
};

void resampleNearest(const Plane& source, const Region& region, SamplePlaces& places);
void resampleBilinear(const Plane& source, const Region& region, SamplePlaces& places, Gaps gaps);
void resampleCubic(const Plane& source, const Region& region, SamplePlaces& places, const CubicWeights& weights,
                   Gaps gaps = Gaps::mean);
// The most frequent value in a window; of equally frequent ones the smallest. Not-a-number doesn't count.
void resampleMajority(const Plane& source, const Region& region, SamplePlaces& places, int32_t window);
// The same of the source pixels that a target pixel covers. `spreadX` and `spreadY` are their number along each side.
void resampleCovered(const Plane& source, const Region& region, SamplePlaces& places, double spreadX, double spreadY);

// Resamples to a much coarser target: each target pixel is a weighted mean of all source pixels that it covers.
// `spreadX` and `spreadY` are their number along each side. A pixel is valid if the source pixel at its centre is.
void resampleSpread(const Plane& source, const Region& region, SamplePlaces& places, double spreadX, double spreadY,
                    bool cubic);

// Methods with a Gaussian blur expect a source that is blurred already.
void resample(const ResamplingMethod& method, const Plane& source, const Region& region, SamplePlaces& places,
              const CubicWeights& weights = CubicWeights(-0.5), int32_t window = 4);

}  // namespace vexa

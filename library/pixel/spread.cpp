// Resampling to much larger pixels: a weighted mean of all source pixels that a target pixel covers. Weights decrease
// with the distance from its centre.
#include "pixel/resample.h"
#include "platform/raster_core/convert.h"
#include "platform/raster_core/sample_weights.h"

#include <array>
#include <cmath>
#include <optional>
#include <vector>

namespace vexa {
namespace {

// The weights along one side of the source, precomputed for positions at every 64th of a pixel.
class Side {
public:
    // A pixel gets a weight if its centre, at its index + 0.5, is no further than the radius from
    // the position. For a spread of 3 without `cubic`, phase 32 is position 0.5 and has the seven
    // pixels -3 to 3. Spreads below 1 are raised to 1, so the kernel never gets narrower than for
    // unscaled pixels.
    Side(double spread, bool cubic) {
        spread = std::max(spread, 1.0);
        const double radius = (cubic ? 2 : 1) * spread;
        for (int phase = 0; phase <= phases; ++phase) {
            const double at = static_cast<double>(phase) / phases;
            Row& row = rows_[static_cast<size_t>(phase)];
            row.firstPixel = static_cast<int32_t>(std::ceil(at - radius - 0.5));
            const auto end = static_cast<int32_t>(std::floor(at + radius - 0.5)) + 1;
            std::vector<double> weights(static_cast<size_t>(end - row.firstPixel));
            weighPixels(weights.data(), end - row.firstPixel, row.firstPixel, at, spread, cubic, true);
            row.weights.assign(weights.begin(), weights.end());
        }
    }
    // Sets the three public fields for a position, leaving out weights of pixels beyond the
    // source. For the spread of 3 above, position 1.5 begins at pixel 1 - 3 = -2: firstPixel
    // becomes 0, count 5, and weights skips two entries. The position must lie in the source, from
    // 0 to below `size`, so that at least the pixel under it remains.
    void find(double at, int32_t size) {
        const double pixel = std::floor(at);
        // Rounds to the nearest phase: a fraction of 0.995 gives 64, which is why there is one row
        // more than there are phases.
        const Row& row = rows_[static_cast<size_t>((at - pixel) * phases + 0.5)];
        const int32_t begin = static_cast<int32_t>(pixel) + row.firstPixel;
        firstPixel = std::max(begin, 0);
        count = std::min(begin + static_cast<int32_t>(row.weights.size()), size) - firstPixel;
        weights = row.weights.data() + (firstPixel - begin);
    }
    // The result of the last find(), overwritten by the next one. `weights` points into rows_, so
    // it is valid only as long as this object, and threads can't share one.
    int32_t firstPixel = 0, count = 0;
    const float* weights = nullptr;

private:
    static constexpr int phases = 64;
    struct Row {
        int32_t firstPixel;
        std::vector<float> weights;
    };
    std::array<Row, phases + 1> rows_;
};

struct Sides {
    Sides(double spreadX, double spreadY, bool cubic) : x(spreadX, cubic), y(spreadY, cubic) {}
    Side x, y;
};

// Pixels near invalid ones use the `linear` weights: with the negative weights of a cubic kernel, the mean of the
// remaining pixels would be wrong.
template<class T>
void mix(const PlaneView<T>& from, const Region& region, SamplePlaces& places, Sides& sides, Sides* linear) {
    using Sum = std::conditional_t<sizeof(T) <= 2, float, double>;
    // The target is viewed with the type of the source, so both planes must have the same one.
    const PlaneView<T> target = region.target.as<T>();
    const bool areAllValid = from.mask.allValid();
    const auto elements = static_cast<size_t>(from.elements);
    // Computes one pixel. Returns false when a source pixel is invalid.
    const auto mixAt = [&](double column, double row, Sides& by, size_t index) {
        Side &x = by.x, &y = by.y;
        bool isWhole = true;
        x.find(column, from.width);
        y.find(row, from.height);
        for (size_t e = 0; e < elements; ++e) {
            Sum total = 0, weight = 0;
            for (int32_t j = 0; j < y.count; ++j) {
                const size_t first = from.index(x.firstPixel, y.firstPixel + j);
                // Elements of a pixel are interleaved, so pixel values are `elements` apart, while
                // the mask has one flag a pixel.
                const T* pixels = from.pixels + first * elements + e;
                const Sum rowWeight = y.weights[j];
                Sum sum = 0, share = 0;
                for (int32_t i = 0; i < x.count; ++i) {
                    const auto n = static_cast<size_t>(i);
                    if (!areAllValid && !from.mask.isValid(first + n)) {
                        isWhole = false;
                        continue;
                    }
                    sum += static_cast<Sum>(x.weights[n]) * static_cast<Sum>(pixels[n * elements]);
                    share += static_cast<Sum>(x.weights[n]);
                }
                total += rowWeight * sum;
                weight += rowWeight * share;
            }
            // Dividing by the weights that were used makes up for pixels that are invalid or
            // beyond the edge: if weights of 0.75 remain of 1, the sum is divided by 0.75.
            target.pixels[index * elements + e] = pixelValue<T>(total / weight);
        }
        return isWhole;
    };
    for (int32_t r = 0; r < places.rows(); ++r) {
        const SamplePlaces::Row at = places.row(r);
        for (int32_t c = 0; c < places.columns(); ++c) {
            // A level row has one y for all its pixels.
            const double column = at.x[c], row = at.y[at.level ? 0 : c];
            // The negation also skips places that aren't a number, which mustn't reach the casts
            // below.
            if (!(column >= 0 && row >= 0 && column < from.width && row < from.height)) continue;
            // A target pixel is left alone if the source pixel under its place is invalid, even
            // when valid ones are near. Gaps thus keep their shape instead of being filled from
            // their edges.
            if (!areAllValid && !from.isValid(static_cast<int32_t>(column), static_cast<int32_t>(row))) continue;
            const size_t index = region.index(c, r);
            // The second call overwrites what the first one wrote.
            if (!mixAt(column, row, sides, index) && linear) mixAt(column, row, *linear, index);
            target.mask.set(index);
        }
    }
}

}  // namespace

void resampleSpread(const Plane& source, const Region& region, SamplePlaces& places, double spreadX, double spreadY,
                    bool cubic) {
    // Pixel types after this one aren't averaged but take the nearest pixel.
    if (source.type > PT_CS32) return resampleNearest(source, region, places);
    Sides sides(spreadX, spreadY, cubic);
    std::optional<Sides> linear;
    // The second set of weights is computed only if it can be needed: without `cubic` the first
    // set will do, and without invalid pixels mixAt never asks for it.
    if (cubic && !source.mask.allValid()) linear.emplace(spreadX, spreadY, false);
    visitPlane(source, [&](auto view) { mix(view, region, places, sides, linear ? &*linear : nullptr); });
}

}  // namespace vexa

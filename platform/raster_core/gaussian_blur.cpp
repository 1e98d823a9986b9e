/*
 * Smooths a plane with a separable Gaussian kernel, limited to the pixels that a later bilinear
 * sampling reads. Apply() derives sigma and radius for each direction from the reduction and
 * returns early if no filter is needed. Otherwise markNeeded() writes the target's mask and
 * collects a column range per row, and blur() computes the pixels in these ranges. Invalid source
 * pixels get no weight in the means.
 */
#include "platform/raster_core/gaussian_blur.h"

#include "platform/raster_core/convert.h"
#include "platform/raster_core/vectorized.h"

#include <cmath>

namespace vexa {
namespace {

// The range of columns in a row that bilinear sampling will read.
struct Span {
    // These values mark a row without needed pixels: the first place replaces both, and blur()
    // skips a row whose last column is still negative.
    int32_t firstColumn = INT32_MAX, lastColumn = -1;
};

// Marks the pixels that bilinear sampling will read.
std::vector<Span> markNeeded(const Plane& source, const BitMask& neededPixels, SamplePlaces& places) {
    std::vector<Span> spans(static_cast<size_t>(source.height));
    neededPixels.clearAll();
    places.forEach(source, [&](const Place& place, int32_t, int32_t) {
        // Places beyond the left or upper edge are moved to the first column or row, so x0 = -1
        // marks columns 0 and 1.
        const int32_t x0 = std::max(place.x0, 0), x1 = std::min(x0 + 1, source.width - 1), y0 = std::max(place.y0, 0);
        for (int32_t y = y0; y <= std::min(y0 + 1, source.height - 1); ++y) {
            Span& span = spans[static_cast<size_t>(y)];
            span.firstColumn = std::min(span.firstColumn, x0);
            span.lastColumn = std::max(span.lastColumn, x1);
            const size_t row = static_cast<size_t>(y) * static_cast<size_t>(source.width);
            neededPixels.set(row + static_cast<size_t>(x0));
            neededPixels.set(row + static_cast<size_t>(x1));
        }
    });
    // A pixel that is invalid in the source stays invalid, even if there are valid ones around it.
    neededPixels.keepCommon(source.mask);
    return spans;
}

// Filters vertically first, as the weighted mean of the valid pixels in each needed column, then horizontally.
template<class T>
void blur(const PlaneView<T>& from, const PlaneView<T>& to, const std::vector<double>& acrossWeights,
          const std::vector<double>& downWeights, const std::vector<Span>& spans) {
    // There are 2 * radius + 1 weights, so the integer division gives the radius.
    const size_t acrossRadius = acrossWeights.size() / 2;
    const auto downRadius = static_cast<int32_t>(downWeights.size() / 2);
    // The buffers have a margin of `acrossRadius` empty columns on both sides: column x is at index x + across.
    std::vector<double> sums(static_cast<size_t>(from.width) + 2 * acrossRadius), weights(sums.size());

    for (int32_t y = 0; y < from.height; ++y) {
        const Span& span = spans[static_cast<size_t>(y)];
        if (span.lastColumn < 0) continue;
        const auto firstColumn = static_cast<size_t>(span.firstColumn), end = static_cast<size_t>(span.lastColumn) + 1;
        // The smaller value is subtracted because the numbers are unsigned: column 2 with a radius
        // of 5 must give 0, not wrap around.
        const size_t left = firstColumn - std::min(acrossRadius, firstColumn),
                     right = std::min(end + acrossRadius, static_cast<size_t>(from.width));

        std::fill(sums.begin(), sums.end(), 0.0);
        std::fill(weights.begin(), weights.end(), 0.0);
        // Rows beyond the plane are left out. In row 0 with a radius of 2, k runs from 0 to 2.
        for (int32_t k = std::max(-downRadius, -y); k <= std::min(downRadius, from.height - 1 - y); ++k) {
            const size_t row = from.index(0, y + k);
            // Only runs of valid pixels are visited. `i - row` is the column of a run's first
            // pixel, and the radius added to it skips the buffer's margin.
            from.mask.forEachRun(true, row + left, row + right, [&](size_t i, size_t stop) {
                vectorized([share = downWeights[static_cast<size_t>(k + downRadius)], pixels = from.pixels + i,
                            sum = &sums[i - row + acrossRadius], weight = &weights[i - row + acrossRadius],
                            count = stop - i] {
                    for (size_t x = 0; x < count; ++x) {
                        sum[x] += share * static_cast<double>(pixels[x]);
                        weight[x] += share;
                    }
                });
            });
        }
        vectorized([=, sum = sums.data(), weight = weights.data(), count = sums.size(), shares = acrossWeights.data(),
                    out = to.row(y)] {
            // Each column with a valid pixel now holds its mean and counts fully in the horizontal
            // pass, however few valid pixels it had. Empty columns and the margins count 0.
            for (size_t x = 0; x < count; ++x) {
                const bool any = weight[x] > 0;
                sum[x] = any ? sum[x] / weight[x] : 0;
                weight[x] = any ? 1 : 0;
            }
            constexpr size_t part = 128;  // small parts, whose sums stay in the processor's cache
            for (size_t begin = firstColumn; begin < end; begin += part) {
                const size_t blockSize = std::min(part, end - begin);
                double value[part] = {}, share[part] = {};
                // Column x is at x + radius in the buffers, so j = radius meets the pixel itself
                // and j = 0 the column `radius` to its left.
                for (size_t j = 0; j <= 2 * acrossRadius; ++j)
                    for (size_t x = 0; x < blockSize; ++x) {
                        value[x] += shares[j] * sum[begin + x + j];
                        // For a valid pixel this sum reaches at least 1, the middle weight, so the
                        // division below is defined. It can only be 0 where the source pixel is
                        // invalid, and there the mask hides the result.
                        share[x] += shares[j] * weight[begin + x + j];
                    }
                // Rounds halves up, so that adding an integer to all pixels adds it to the result. Rounding away from
                // zero could change a constant area of -5.
                for (size_t x = 0; x < blockSize; ++x)
                    out[begin + x] = pixelValue<T, Rounding::halfUp>(value[x] / share[x]);
            }
        });
    }
}

}  // namespace

// The weights aren't normalized, since blur() divides by their sum. Sigma 1 and radius 2 give
// about 0.14, 0.61, 1, 0.61 and 0.14. With radius 0, sigma isn't used.
std::vector<double> GaussianBlur::MakeWeights(double sigma, int32_t radius) {
    std::vector<double> weights(2 * static_cast<size_t>(radius) + 1, 1.0);
    for (int32_t k = 1; k <= radius; ++k)
        weights[static_cast<size_t>(radius - k)] = weights[static_cast<size_t>(radius + k)] =
            std::exp(-k * k / (2 * sigma * sigma));
    return weights;
}

bool GaussianBlur::Apply(const Plane& source, const Plane& target, double scaleX, double scaleY,
                         SamplePlaces& places) const {
    scaleX = std::min(scaleX, maxScale);
    scaleY = std::min(scaleY, maxScale);
    // Solves exp(-t * t / 2) = tailLevel for t, the cut in units of sigma. The default 0.05 gives
    // about 2.45, so a reduction by 4 has sigma 1 and radius 2, and one by 10 or more has sigma
    // 2.5 and radius 6.
    const double tail = std::sqrt(-2 * std::log(tailLevel));
    const double sigmaX = sigmaPerScale * scaleX, sigmaY = sigmaPerScale * scaleY;
    const auto acrossRadius = static_cast<int32_t>(sigmaX * tail), downRadius = static_cast<int32_t>(sigmaY * tail);
    // This is decided before markNeeded() touches the target's mask. If only one direction is
    // reduced, the other can get radius 0 and isn't smoothed.
    if ((scaleX < minScale && scaleY < minScale) || (acrossRadius < 1 && downRadius < 1)) return false;
    if (!isReal(source.type)) fail(E_FAIL, "Only pixels of one real number can be smoothed.");

    const std::vector<Span> spans = markNeeded(source, target.mask, places);
    visitPlane(source, [&](auto from) {
        blur(from, target.as<typename decltype(from)::Value>(), MakeWeights(sigmaX, acrossRadius),
             MakeWeights(sigmaY, downRadius), spans);
    });
    return true;
}

}  // namespace vexa

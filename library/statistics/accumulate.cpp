/*
 * Adds the pixels of raster planes to the statistics, histograms and covariances of bands. Byte
 * planes are counted value by value; other types go through runs of up to 1024 doubles, whose
 * moments are merged into the band and whose values are sorted into bins. If the mask has gaps or
 * a result isn't finite, a run is computed from its usable values alone. accumulatePairs takes
 * variances from the running moments, so the planes must have been accumulated before.
 */
#include "statistics/accumulate.h"

#include "platform/raster_core/vectorized.h"

#include <array>
#include <memory>

namespace vexa {
namespace {

// Must stay a multiple of `lanes`, so that padding never goes beyond the buffers of this length.
constexpr size_t runLength = 1024;
constexpr size_t lanes = 8;  // independent sums, which the compiler turns into vectors of any width

template<class T> void toDoubles(const T* pixels, double* values, size_t count) {
    vectorized([=] {
        for (size_t i = 0; i < count; ++i) values[i] = static_cast<double>(pixels[i]);
    });
}

// Pads the values to a multiple of `lanes` with the first value. The differences are then 0 and don't change the sums.
size_t padded(double* values, size_t count) {
    // Rounds up, so 13 values become 16. There must be at least one value, as the padding copies
    // the first.
    const size_t end = (count + lanes - 1) / lanes * lanes;
    std::fill(values + count, values + end, values[0]);
    return end;
}

// Infinity minus itself and NaN minus itself are NaN, which doesn't equal 0.
bool isFinite(double value) { return value - value == 0; }

// The result isn't finite if one of the values isn't.
Moments momentsOf(double* values, size_t count) {
    double results[4];
    // `found` is a pointer to `results`. Capturing the array itself would copy it, and the sums
    // would not reach the caller.
    vectorized([=, end = padded(values, count), found = results] {
        // Distances from the first value stay small where values are large but close together, so
        // the squares lose less precision.
        const double base = values[0];
        double minima[lanes], maxima[lanes], sum[lanes] = {}, squares[lanes] = {};
        for (size_t j = 0; j < lanes; ++j) minima[j] = maxima[j] = base;
        for (size_t i = 0; i < end; i += lanes)
            for (size_t j = 0; j < lanes; ++j) {
                const double value = values[i + j], distance = value - base;
                minima[j] = value < minima[j] ? value : minima[j];
                maxima[j] = value > maxima[j] ? value : maxima[j];
                sum[j] += distance;
                squares[j] += distance * distance;
            }
        for (size_t j = 1; j < lanes; ++j) {
            minima[0] = minima[j] < minima[0] ? minima[j] : minima[0];
            maxima[0] = maxima[j] > maxima[0] ? maxima[j] : maxima[0];
            sum[0] += sum[j];
            squares[0] += squares[j];
        }
        found[0] = minima[0];
        found[1] = maxima[0];
        found[2] = sum[0];
        found[3] = squares[0];
    });
    const auto weight = static_cast<double>(count);
    const double distance = results[2] / weight;
    // Moves the squares from the base to the mean. For 2, 4, 6 the distances 0, 2, 4 add up to 6
    // and their squares to 20; the mean is 2 + 2 and the squares about it are 20 - 6 * 2 = 8. The
    // max removes a negative rounding error but also turns NaN into 0, so callers have to test the
    // mean instead.
    return {results[0], results[1], weight, values[0] + distance, std::max(0.0, results[3] - results[2] * distance)};
}

Covariance covarianceOf(double* a, double* b, size_t count) {
    double results[3];
    padded(b, count);
    vectorized([=, end = padded(a, count), found = results] {
        const double baseA = a[0], baseB = b[0];
        double sumA[lanes] = {}, sumB[lanes] = {}, products[lanes] = {};
        for (size_t i = 0; i < end; i += lanes)
            for (size_t j = 0; j < lanes; ++j) {
                const double da = a[i + j] - baseA, db = b[i + j] - baseB;
                sumA[j] += da;
                sumB[j] += db;
                products[j] += da * db;
            }
        for (size_t j = 1; j < lanes; ++j) {
            sumA[0] += sumA[j];
            sumB[0] += sumB[j];
            products[0] += products[j];
        }
        found[0] = sumA[0];
        found[1] = sumB[0];
        found[2] = products[0];
    });
    const auto pairs = static_cast<double>(count);
    const double da = results[0] / pairs, db = results[1] / pairs;
    // For the pairs (1, 10) and (3, 14) the products of the distances add up to 8, so the
    // covariance is 8 / 2 - 1 * 2 = 2, with the means 2 and 12.
    return {pairs, results[2] / pairs - da * db, a[0] + da, b[0] + db};
}

// The histogram of one block. Neighbouring pixels are counted in different tables, because increments of the same
// counter would wait for each other.
class BinCounts {
public:
    BinCounts(BandStatistics& band, size_t pixels) : band_(band), pixels_(pixels) {}

    void add(const double* values, size_t count, const Moments& run) {
        // If both extremes fit into the histogram, so do the values between them, and the loop
        // below needs no range checks.
        for (const double extreme : {run.minimum, run.maximum})
            if (band_.resolution > 0) band_.addToHistogram(extreme, 0);  // a value outside switches the histogram off
        if (!(band_.resolution > 0)) return;
        if (counts_.empty()) makeTables();
        int32_t bins[runLength];
        // The tolerance is added before the cast cuts off the fraction. With bins of 0.1 from 0,
        // the value 0.3 divides to just under 3 and would otherwise fall into bin 2.
        vectorized([=, low = band_.limitMin, width = band_.resolution, beside = band_.edgeTolerance(), bins = bins] {
            for (size_t i = 0; i < count; ++i) bins[i] = static_cast<int32_t>((values[i] - low) / width + beside);
        });
        // With a shared table the four pointers are equal. The counts are right even so, because
        // each increment is a statement of its own.
        const auto [a, b, c, d] = tables_;
        size_t i = 0;
        for (; i + 4 <= count; i += 4) {
            const int32_t first = bins[i], second = bins[i + 1], third = bins[i + 2], fourth = bins[i + 3];
            ++a[first];
            ++b[second];
            ++c[third];
            ++d[fourth];
        }
        for (; i < count; ++i) ++a[bins[i]];
    }
    // Call this once after the last run; a second call would add the same counts again.
    void finish() {
        for (size_t first = 0; first < counts_.size(); first += band_.bins.size())
            for (size_t i = 0; i < band_.bins.size(); ++i) band_.bins[i] += counts_[first + i];
    }

private:
    void makeTables() {
        const size_t size = band_.bins.size();
        // Separate tables have to be cleared and added up, so they need at least four pixels per
        // bin: 256 bins get them from 1024 pixels on.
        const bool apart = pixels_ >= 4 * size;
        counts_.resize(apart ? 4 * size : size);
        for (size_t j = 0; j < 4; ++j) tables_[j] = counts_.data() + (apart ? j * size : 0);
    }

    BandStatistics& band_;
    const size_t pixels_;
    std::vector<uint32_t> counts_;
    std::array<uint32_t*, 4> tables_{};
};

// For bytes it is enough to count each value. Calls each(value, count) in ascending order.
template<class T, class Each> void countBytes(const PlaneView<T>& view, Each&& useCount) {
    uint32_t counts[4][256] = {};
    const auto* const bytes = reinterpret_cast<const uint8_t*>(view.pixels);
    for (size_t first = 0; first < view.size(); first += 64) {
        // One word holds the validity of 64 pixels, the first in the highest bit. Bits beyond the
        // last pixel have to be 0, as a full word is read four pixels at a time up to its end.
        const uint64_t validBits = view.mask.word(first);
        if (validBits == 0) continue;
        const size_t end = std::min(first + 64, view.size());
        if (~validBits == 0)
            for (size_t i = first; i < end; i += 4) {
                const uint8_t a = bytes[i], b = bytes[i + 1], c = bytes[i + 2], d = bytes[i + 3];
                ++counts[0][a];
                ++counts[1][b];
                ++counts[2][c];
                ++counts[3][d];
            }
        else
            for (size_t i = first; i < end; ++i) counts[i & 3][bytes[i]] += validBits >> (63 - (i & 63)) & 1;
    }
    // An int can pass the maximum of T and so end the loop. Signed bytes run from -128 to 127, and
    // the cast finds the count of -1 at index 255.
    for (int value = std::numeric_limits<T>::min(); value <= std::numeric_limits<T>::max(); ++value) {
        const auto byte = static_cast<uint8_t>(value);
        const uint32_t count = counts[0][byte] + counts[1][byte] + counts[2][byte] + counts[3][byte];
        if (count) useCount(value, count);
    }
}

template<class T> constexpr bool isByte = sizeof(T) == 1;

template<class T> void addNumbers(const PlaneView<T>& view, BandStatistics& statistics) {
    statistics.hasFractions |= std::is_floating_point_v<T>;
    BinCounts histogram(statistics, view.size());
    double values[runLength];
    for (size_t first = 0; first < view.size(); first += runLength) {
        const size_t end = std::min(first + runLength, view.size());
        if (view.mask.nextValid(first, end) == end) continue;
        size_t count = end - first;
        toDoubles(view.pixels + first, values, count);
        const bool whole = view.mask.nextInvalid(first, end) == end;
        Moments run;
        if (whole) run = momentsOf(values, count);
        // A complete run is computed without testing its pixels. A NaN or infinity shows in the
        // mean, and the run is then repeated with the finite values.
        if (!whole || !isFinite(run.mean)) {
            count = 0;
            for (size_t i = first; i < end; ++i) {
                const double value = values[i - first];
                // Writes each value but advances only past usable ones, so the next value
                // overwrites a rejected one: 5, NaN, 7 becomes 5, 7. `count` never passes the
                // reading position, so no unread value is lost.
                values[count] = value;
                count += view.mask.isValid(i) & isFinite(value);
            }
            if (count == 0) continue;
            run = momentsOf(values, count);
        }
        statistics.running.merge(run);
        histogram.add(values, count, run);
    }
    histogram.finish();
}

}  // namespace

void accumulate(const Plane& plane, BandStatistics& band) {
    visitPlane(plane, [&](auto view) {
        if constexpr (isByte<typename decltype(view)::Value>)
            countBytes(view, [&](int value, uint32_t count) { band.add(value, count); });
        else addNumbers(view, band);
    });
}

void accumulateWidening(const Plane& plane, BandStatistics& band) {
    const bool isDone = visitPlane(plane, [&](auto view) {
        if constexpr (!isByte<typename decltype(view)::Value>) return false;
        else {
            std::vector<std::pair<int, uint32_t>> counts;
            countBytes(view, [&](int value, uint32_t count) { counts.emplace_back(value, count); });
            // The counts are in ascending order, so the first and last values are the extremes.
            // The range is widened before the values are added, so that it covers them.
            if (!counts.empty()) band.widenHistogram(counts.front().first, counts.back().first, 1);
            for (const auto& [value, count] : counts) band.add(value, count);
            return true;
        }
    });
    if (isDone) return;
    BandStatistics found;  // a second pass is cheap, because the plane is still in the cache
    // `found` just tells the range and whether there are fractions; the pixels enter `band` once,
    // by the call at the end.
    accumulate(plane, found);
    if (!(found.running.weight > 0)) return;
    band.hasFractions |= found.hasFractions;
    band.widenHistogram(found.running.minimum, found.running.maximum, found.hasFractions ? 0 : 1);
    accumulate(plane, band);
}

void accumulatePairs(std::span<const Plane> planes, std::span<BandStatistics* const> bands) {
    // The diagonal holds the variance of each band. It is set anew from the band's totals so far,
    // not merged.
    for (size_t i = 0; i < planes.size(); ++i)
        if (const Moments& all = bands[i]->running; all.weight > 0)
            bands[i]->covariances[i] = {all.weight, all.squares / all.weight, all.mean, all.mean};
    if (planes.size() < 2) return;
    struct Run {
        double values[runLength];
        bool isComplete;
    };
    const auto runs = std::make_unique_for_overwrite<Run[]>(planes.size());
    // The planes must have the same size, as that of the first is used for each of them.
    const size_t pixels = planes[0].size();
    for (size_t first = 0; first < pixels; first += runLength) {
        const size_t end = std::min(first + runLength, pixels), count = end - first;
        for (size_t i = 0; i < planes.size(); ++i) {
            visitPlane(planes[i], [&](auto view) { toDoubles(view.pixels + first, runs[i].values, count); });
            runs[i].isComplete = planes[i].mask.nextInvalid(first, end) == end;
        }
        for (size_t i = 1; i < planes.size(); ++i)
            for (size_t j = 0; j < i; ++j) {
                Covariance run;
                const bool whole = runs[i].isComplete && runs[j].isComplete;
                if (whole) run = covarianceOf(runs[i].values, runs[j].values, count);
                if (!whole || !isFinite(run.value)) {
                    double a[runLength], b[runLength];
                    size_t pairCount = 0;
                    for (size_t k = 0; k < count; ++k) {
                        a[pairCount] = runs[i].values[k];
                        b[pairCount] = runs[j].values[k];
                        pairCount += planes[i].mask.isValid(first + k) & planes[j].mask.isValid(first + k) &
                                     isFinite(a[pairCount]) & isFinite(b[pairCount]);
                    }
                    if (pairCount == 0) continue;
                    run = covarianceOf(a, b, pairCount);
                }
                bands[i]->covariances[j].merge(run);
            }
    }
    for (size_t i = 1; i < planes.size(); ++i)
        for (size_t j = 0; j < i; ++j) {
            // The other half of the matrix has the same pairs with the means exchanged. It is
            // assigned rather than merged, because the first half already holds the totals.
            const Covariance& pair = bands[i]->covariances[j];
            bands[j]->covariances[i] = {pair.pairs, pair.value, pair.meanB, pair.meanA};
        }
}

}  // namespace vexa

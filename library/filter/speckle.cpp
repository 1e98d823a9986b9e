/*
 * Replaces pixels by estimates made from the mean and variance of the window around them. Control
 * runs from suppressSpeckle, which picks the pixel type, to suppress, which copies the plane into
 * an array of intensities and goes down it one row of windows at a time. For such a row, measure
 * fills a RowMoments; then a SpeckleWindow is built for a pixel and passed to the estimate
 * function of the method. The refined Lee filter also reads Parts, which are computed for the
 * whole plane beforehand. Results can go straight into the plane because estimates take their
 * intensities from the copy.
 */
#include "filter/speckle.h"

#include "platform/raster_core/convert.h"
#include "platform/raster_core/vectorized.h"

#include <array>
#include <numeric>

namespace vexa {
namespace {

// The mean and variance of all windows that begin in one row. `weights` has 1 for valid and 0 for NoData pixels, whose
// intensity has to be 0; null when all are valid.
struct RowMoments {
    // Entry x belongs to the window whose left column is x.
    std::vector<double> counts, means, variances;
    explicit RowMoments(size_t windows) : counts(windows), means(windows), variances(windows) {}
};

VEXA_VECTORIZED void addRow(const double* values, double* sums, size_t count) {
    for (size_t i = 0; i < count; ++i) sums[i] += values[i];
}
VEXA_VECTORIZED void addDeviations(const double* values, const double* means, double* sums, size_t count) {
    for (size_t i = 0; i < count; ++i) sums[i] += (values[i] - means[i]) * (values[i] - means[i]);
}
// The weight of 0 matters here: a NoData cell has intensity 0, which would otherwise count as a
// large deviation from the mean.
VEXA_VECTORIZED void addDeviations(const double* values, const double* weights, const double* means, double* sums,
                                   size_t count) {
    for (size_t i = 0; i < count; ++i) sums[i] += weights[i] * ((values[i] - means[i]) * (values[i] - means[i]));
}

// Turns the loops inside out: it takes one cell position of the window and adds that cell for all
// windows of the row, so that the inner loop runs over adjacent memory. This needs two passes,
// since deviations can only be summed once the means are final. `row` must have no more entries
// than the window has positions in a row, or the shifted reads run into the next row.
void measure(const double* cells, const double* weights, size_t stride, const FilterWindow& window, RowMoments& row) {
    const size_t windows = row.means.size();
    // Passes the offset of a cell from the window's upper left one. With a stride of 10, the cell
    // in row 2 and column 1 has offset 21, and window x finds it at 21 + x.
    const auto forEachCell = [&](auto&& work) {
        for (int32_t r = 0; r < window.rows; ++r)
            for (int32_t c = 0; c < window.columns; ++c) work(static_cast<size_t>(r) * stride + static_cast<size_t>(c));
    };
    // The sums start afresh because the caller uses the same `row` for one row of windows after
    // another. Without weights the counts are known at once.
    std::fill(row.counts.begin(), row.counts.end(), weights ? 0.0 : static_cast<double>(window.columns) * window.rows);
    std::fill(row.means.begin(), row.means.end(), 0.0);
    std::fill(row.variances.begin(), row.variances.end(), 0.0);
    forEachCell([&](size_t cell) {
        addRow(cells + cell, row.means.data(), windows);
        if (weights) addRow(weights + cell, row.counts.data(), windows);
    });
    // A window without valid cells gets 0 / 0, not-a-number, which then carries over to its
    // variance.
    for (size_t i = 0; i < windows; ++i) row.means[i] /= row.counts[i];
    forEachCell([&](size_t cell) {
        if (weights) addDeviations(cells + cell, weights + cell, row.means.data(), row.variances.data(), windows);
        else addDeviations(cells + cell, row.means.data(), row.variances.data(), windows);
    });
    // The sample variance: 7 valid cells of 9 give a divisor of 6. A single valid cell gives 0 /
    // 0, so that not-a-number marks windows without a variance, and suppress passes over them.
    for (size_t i = 0; i < windows; ++i) row.variances[i] /= row.counts[i] - 1;
}

// The mean and the squared coefficient of variation of each 3 x 3 subwindow, indexed by its upper left pixel.
// Subwindows with NoData have no variation.
struct Parts {
    // Both are as large as the plane. The last two columns and rows, where no subwindow can begin,
    // stay 0.
    std::vector<double> means, variations;
};

// The plane must be at least 3 pixels wide, or the size of `row` would wrap around.
Parts partsOf(const double* cells, const double* weights, size_t width, size_t height) {
    const FilterWindow three = FilterWindow::centredOn(3, 3);
    Parts parts{std::vector<double>(width * height), std::vector<double>(width * height)};
    RowMoments row(width - 2);
    // Stops at the last row that has two more below it: in a plane of 10 x 7 pixels, `first` ends
    // at 40, which is row 4.
    for (size_t first = 0; first + 3 * width <= parts.means.size(); first += width) {
        measure(cells + first, weights ? weights + first : nullptr, width, three, row);
        for (size_t x = 0; x < row.means.size(); ++x) {
            const double mean = parts.means[first + x] = row.means[x];
            // Not-a-number tells NoiseVariationEstimate to leave the subwindow out. A mean of 100
            // and a variance of 1200 give 0.12; a mean of 0 must not become a divisor.
            parts.variations[first + x] = row.counts[x] < 9 ? std::nan("")
                                          : mean > 0        ? row.variances[x] / (mean * mean)
                                                            : 0;
        }
    }
    return parts;
}

// The intensities under one window, with the values that all methods need.
struct SpeckleWindow {
    const double* cells;  // the upper left cell
    size_t stride;        // distance between rows
    BitMask validCells;
    size_t firstCell;  // index of the first cell in `validCells`
    int32_t columns, rows;
    bool isComplete;  // no cell is NoData
    // All three are intensities, also for complex pixels and amplitudes. Mean and variance cover
    // the valid cells only.
    double centre, mean, variance;
    const Parts* parts;  // for the refined Lee filter only

    // Calls `work` with the value, row and column of valid cells. A complete window needs no look
    // at the mask.
    template<class Work> void forEach(Work&& work) const {
        for (int32_t r = 0; r < rows; ++r) {
            const double* row = cells + static_cast<size_t>(r) * stride;
            const size_t start = firstCell + static_cast<size_t>(r) * stride;
            for (int32_t c = 0; c < columns; ++c)
                if (isComplete || validCells.isValid(start + static_cast<size_t>(c))) work(row[c], r, c);
        }
    }
    double valueAt(int32_t r, int32_t c) const {
        return cells[static_cast<size_t>(r) * stride + static_cast<size_t>(c)];
    }
};

// Moves from the mean towards the pixel by a weight that grows with the variance of the window.
// Where the variance is large compared with the noise, as at an edge, the pixel is nearly kept.
double SpeckleLee(const SpeckleWindow& w, const SpeckleSuppression& s) {
    const double m = w.mean, v = w.variance, z = w.centre, factor = s.multiplicativeMean;
    if (v == 0 || m == 0 || s.additiveVariance == 0 || s.looks == 0) return z;
    const double spread = factor * factor * v;
    switch (s.noise) {
        // With mean 100, variance 1200, centre 130, 16 looks and a factor of 1, the weight is 1200
        // / (625 + 1200) = 0.66 and the estimate 119.7.
        case MultiplicativeNoise: return m + factor * v / (m * m / s.looks + spread) * (z - factor * m);
        case AdditiveNoise: return m + v / (v + s.additiveVariance) * (z - m);
        case MixedNoise: return m + factor * v / (v + spread + s.additiveVariance) * (z - factor * m - s.additiveMean);
        default: return 0;
    }
}

double SpeckleEnhancedLee(const SpeckleWindow& w, const SpeckleSuppression& s) {
    if (s.looks == 0 || w.mean == 0) return w.centre;
    // Two limits for the coefficient of variation: up to `noise` the window counts as even, from
    // `most` on as a point or an edge. 16 looks give 0.25 and 1.06.
    const double noise = 1 / std::sqrt(s.looks), most = std::sqrt(1 + 2.0 / s.looks),
                 here = std::sqrt(w.variance) / w.mean;
    // This test has to come before the division below, which would be by 0 if `here` equalled
    // `most`.
    if (here >= most) return w.centre;
    if (noise >= here) return w.mean;
    // Joins the two limits: the weight of the mean is 1 at `noise` and, with positive damping,
    // falls towards 0 near `most`. With 16 looks, damping 0.5 and `here` at 0.346 it is 0.93.
    const double weight = std::exp(-s.damping * (here - noise) / (most - here));
    return (1 - weight) * w.centre + weight * w.mean;
}

double SpeckleFrost(const SpeckleWindow& w, const SpeckleSuppression& s) {
    if (w.mean == 0) return w.centre;
    // The more a window varies, the faster the weights fall with distance. Damping 0.5, variance
    // 1200 and mean 100 give 0.06, so the first ring weighs exp(-0.06) = 0.94.
    const double fall = s.damping * w.variance / (w.mean * w.mean);
    // Weights depend on the distance from the centre in whole cells, so there is one weight for each ring.
    std::array<double, 64> rings;
    // The centre need not be in the middle: with 4 columns it is column 2, with two columns on its
    // left and one on its right. Hence the longer side counts.
    const int32_t reach = std::max(std::max(s.window.column, s.window.columns - 1 - s.window.column),
                                   std::max(s.window.row, s.window.rows - 1 - s.window.row));
    const auto weightAt = [&](int32_t distance) { return std::exp(-fall * distance); };
    // The table has room for 64 rings. Cells farther out get their weight computed one by one
    // below.
    const int32_t known = std::min<int32_t>(reach + 1, rings.size());
    for (int32_t i = 0; i < known; ++i) rings[static_cast<size_t>(i)] = weightAt(i);
    double sum = 0, weights = 0;
    w.forEach([&](double cell, int32_t r, int32_t c) {
        const int32_t distance = std::max(std::abs(r - s.window.row), std::abs(c - s.window.column));
        const double weight = distance < known ? rings[static_cast<size_t>(distance)] : weightAt(distance);
        sum += weight * cell;
        weights += weight;
    });
    // The pixel itself is valid and has weight 1, so the divisor isn't 0.
    return sum / weights;
}

double SpeckleLookWeightedMean(const SpeckleWindow& w, const SpeckleSuppression& s) {
    if (s.looks == 0 || w.mean == 0) return w.centre;
    // The pixel's share. One look gives 1/3, so a mean of 100 and a pixel of 130 make 110.
    const double weight = 1 / (s.looks + 2.0);
    return (1 - weight) * w.mean + weight * w.centre;
}

double SpeckleGammaMap(const SpeckleWindow& w, const SpeckleSuppression& s) {
    const double m = w.mean, noise = 1 / std::sqrt(s.looks), here = std::sqrt(w.variance) / m;
    if (noise >= here) return m;
    // A window of zeros has 0 / 0 for `here`. The comparison above is false for it, and it ends
    // here with the pixel unchanged.
    if (std::isnan(here) || std::sqrt(2.0) * noise <= here) return w.centre;
    // `here` is greater than `noise` by now, so the divisor is positive. The estimate is the
    // positive root x of alpha * x * x - b * m * x - looks * m * centre = 0. With mean 100,
    // variance 1200, centre 130 and 16 looks, alpha is 18.48, b is 1.48 and the estimate 110.2.
    const double alpha = (1 + noise * noise) / (here * here - noise * noise), b = alpha - s.looks - 1;
    return (m * b + std::sqrt(4 * alpha * s.looks * m * w.centre + m * m * b * b)) / (2 * alpha);
}

// ---- refined Lee: in a window of 7 x 7, only the pixel's own side of an edge is used

using Means = std::array<std::array<double, 3>, 3>;

// The window is covered by nine overlapping subwindows of 3 x 3 pixels.
template<class Work> void forEachPart(const SpeckleWindow& w, Work&& work) {
    // Subwindows begin at rows and columns 0, 2 and 4, so neighbours share one line of cells and
    // the last ends at 6. `part` is an index into the whole plane, as Parts needs it.
    for (size_t i = 0; i < 3; ++i)
        for (size_t j = 0; j < 3; ++j) work(i, j, w.firstCell + 2 * i * w.stride + 2 * j);
}

// For complete windows only: a subwindow without valid cells has not-a-number for a mean.
Means SubwindowMeans(const SpeckleWindow& w) {
    Means means;
    forEachPart(w, [&](size_t i, size_t j, size_t part) { means[i][j] = w.parts->means[part]; });
    return means;
}

// The noise is estimated from the five subwindows with the least variation.
double NoiseVariationEstimate(const SpeckleWindow& w) {
    // Only the entries before `end` are filled. Not-a-number must stay out, since std::sort needs
    // values that can be ordered.
    std::array<double, 9> variations;
    auto end = variations.begin();
    forEachPart(w, [&](size_t, size_t, size_t part) {
        if (!std::isnan(w.parts->variations[part])) *end++ = w.parts->variations[part];
    });
    std::sort(variations.begin(), end);
    // NoData can leave fewer than five subwindows, or none, for which the noise is taken as 0.
    end = std::min(end, variations.begin() + 5);
    const auto count = static_cast<double>(end - variations.begin());
    return count == 0 ? 0 : std::accumulate(variations.begin(), end, 0.0) / count;
}

// The half of the window on one side of an edge through its centre, in this order: right, upper right, above, upper
// left, left, lower left, below, lower right.
using Side = std::array<double, 49>;  // 1 for cells of this half, else 0

// Each half includes the line through the centre, which makes 28 cells: 4 columns of 7, or a
// triangle of 7 + 6 + ... + 1. SpeckleRefinedLee relies on that number.
constexpr Side DirectionalWindow(int direction) {
    Side side{};
    for (int i = 0; i < 49; ++i) {
        const int r = i / 7, c = i % 7;
        const bool belongs[] = {c >= 3, c >= r, r <= 3, c <= 6 - r, c <= 3, c <= r, r >= 3, c >= 6 - r};
        side[static_cast<size_t>(i)] = belongs[direction];
    }
    return side;
}
constexpr Side sides[] = {DirectionalWindow(0), DirectionalWindow(1), DirectionalWindow(2), DirectionalWindow(3),
                          DirectionalWindow(4), DirectionalWindow(5), DirectionalWindow(6), DirectionalWindow(7)};

// The edge lies across the steepest gradient between subwindow means. The half whose mean is closer to that of the
// centre is used.
const Side& sideOf(const Means& m) {
    // `a` and `b` are the means of two opposite subwindows. `ifA` and `ifB` are the indices in
    // `sides` of the half towards each, so they depend on the order of `belongs`.
    const struct {
        double a, b;
        int ifB, ifA;
    } edges[] = {
        {m[1][0], m[1][2], 0, 4}, {m[0][2], m[2][0], 5, 1}, {m[0][1], m[2][1], 6, 2}, {m[0][0], m[2][2], 7, 3}};
    const auto* steepest = &edges[0];
    for (const auto& edge : edges)
        if (std::abs(edge.a - edge.b) > std::abs(steepest->a - steepest->b)) steepest = &edge;
    // With 10 on the left, 70 in the centre and 100 on the right, the distances are 30 to `b` and
    // 60 to `a`, so the right half is taken. A tie goes to `b`.
    return sides[std::abs(m[1][1] - steepest->b) > std::abs(steepest->a - m[1][1]) ? steepest->ifA : steepest->ifB];
}

// Needs a window of 7 x 7, on which the table of sides and the subwindows are built.
double SpeckleRefinedLee(const SpeckleWindow& w, const SpeckleSuppression&) {
    double mean = w.mean, variance = w.variance;
    // With NoData the half could have fewer than 28 cells, so the moments of the whole window stay
    // in use.
    if (w.isComplete) {
        const Means means = SubwindowMeans(w);
        const Side& side = sideOf(means);
        double sum = 0, squares = 0;
        w.forEach([&](double cell, int32_t r, int32_t c) { sum += side[static_cast<size_t>(7 * r + c)] * cell; });
        mean = sum / 28;
        w.forEach([&](double cell, int32_t r, int32_t c) {
            squares += side[static_cast<size_t>(7 * r + c)] * ((cell - mean) * (cell - mean));
        });
        variance = squares / 27;
    }
    const double noise = NoiseVariationEstimate(w);
    if (variance == 0) return mean;
    // The variance that is left when the noise is taken out. It is negative where the window
    // varies less than the noise alone would make it; the limit of 0 then gives the mean. Mean
    // 100, variance 1200 and noise 0.0625 give 541, so a centre of 130 becomes 113.5.
    const double signal = (variance - mean * mean * noise) / (noise + 1);
    return mean + std::max(signal, 0.0) / variance * (w.centre - mean);
}

// ---- planes

using Estimate = double (*)(const SpeckleWindow&, const SpeckleSuppression&);

// The method is the index, so the order of the table has to match the method constants.
Estimate estimateOf(int32_t method) {
    constexpr Estimate all[] = {SpeckleLee,      SpeckleEnhancedLee, SpeckleFrost, SpeckleLookWeightedMean,
                                SpeckleGammaMap, SpeckleRefinedLee};
    return all[method >= 0 && method < static_cast<int32_t>(std::size(all)) ? method : 0];
}

template<class T> void suppress(const PlaneView<T>& view, bool complex, const SpeckleSuppression& settings) {
    const FilterWindow& window = settings.window;
    // Besides leaving small planes alone, this keeps the unsigned size of `row` below from
    // wrapping around.
    if (window.columns > view.width || window.rows > view.height) return;
    const Estimate estimate = estimateOf(settings.method);
    const ValueRange range{static_cast<double>(std::numeric_limits<T>::lowest()),
                           static_cast<double>(std::numeric_limits<T>::max())};
    // Estimates can lie beyond the range of T, so they are limited before the conversion.
    const auto put = [&](T& pixel, double value) {
        pixel = pixelValue<T, Rounding::cut>(std::clamp(value, range.minimum, range.maximum));
    };

    // Estimates use the original pixels, never earlier estimates.
    std::vector<double> intensities(view.size()), weights;
    if (!view.mask.allValid()) weights.resize(view.size());
    for (size_t i = 0; i < view.size(); ++i) {
        // Assigns and tests at once: valid pixels get weight 1, while NoData pixels get 0 and keep
        // the intensity 0 that measure expects.
        if (!weights.empty() && !(weights[i] = view.mask.isValid(i))) continue;
        const auto real = static_cast<double>(view.pixels[complex ? 2 * i : i]),
                   imaginary = complex ? static_cast<double>(view.pixels[2 * i + 1]) : 0;
        // Complex pixels are stored as pairs. The squares are kept as double because they can
        // exceed T: 3000 and -4000 give 25,000,000.
        intensities[i] = complex || settings.amplitudes ? real * real + imaginary * imaginary : real;
    }

    const auto width = static_cast<size_t>(view.width);
    const double* const knownWeights = weights.empty() ? nullptr : weights.data();
    Parts parts;
    if (settings.method == SpeckleMethodRefinedLee)
        parts = partsOf(intensities.data(), knownWeights, width, static_cast<size_t>(view.height));
    const double cellsOfWindow = static_cast<double>(window.columns) * window.rows;
    RowMoments row(width - static_cast<size_t>(window.columns) + 1);
    for (int32_t y = 0; y + window.rows <= view.height; ++y) {
        const size_t start = view.index(0, y);
        measure(&intensities[start], knownWeights ? knownWeights + start : nullptr, width, window, row);
        for (size_t x = 0; x < row.means.size(); ++x) {
            const size_t firstCell = start + x, centre = view.index(window.column, y + window.row) + x;
            // Skips NoData, and pixels without a variance to compare with.
            if (!view.mask.isValid(centre) || std::isnan(row.variances[x])) continue;
            // The counts are sums of ones and zeros, so they can be compared exactly with
            // `cellsOfWindow`.
            const SpeckleWindow cells{&intensities[firstCell],
                                      width,
                                      view.mask,
                                      firstCell,
                                      window.columns,
                                      window.rows,
                                      row.counts[x] == cellsOfWindow,
                                      intensities[centre],
                                      row.means[x],
                                      row.variances[x],
                                      &parts};
            const double estimatedIntensity = estimate(cells, settings);
            if (std::isnan(estimatedIntensity)) continue;
            if (!complex) {
                // An estimate can be negative, for instance with mixed noise, and has no square
                // root then.
                put(view.pixels[centre],
                    settings.amplitudes ? std::sqrt(std::max(estimatedIntensity, 0.0)) : estimatedIntensity);
                continue;
            }
            T *realPart = &view.pixels[2 * centre], *imaginary = realPart + 1;
            const double modulus = std::sqrt(cells.centre),
                         amplitude = estimatedIntensity > 0 ? std::sqrt(estimatedIntensity) : estimatedIntensity;
            // A pixel of 0 has no direction; the whole amplitude goes into its real part, and
            // nothing is divided by 0.
            const bool hasPhase = estimatedIntensity > 0 && modulus > 0;
            // Both factors are taken from the old pixel, so they have to be ready before `put`
            // overwrites it. A pixel of -100i with an estimate of 3333 has cosine 0 and sine -1
            // and becomes -57.7i.
            const double cosine = hasPhase ? static_cast<double>(*realPart) / modulus : 1,
                         sine = hasPhase ? static_cast<double>(*imaginary) / modulus : 0;
            put(*realPart, amplitude * cosine);
            put(*imaginary, amplitude * sine);
        }
    }
}

}  // namespace

void suppressSpeckle(const Plane& plane, const SpeckleSuppression& settings) {
    // Relies on the order of the pixel type constants. It comes first, so a wrong type fails even
    // if the window is empty.
    if (plane.type < PT_U16 || plane.type > PT_CS32)
        fail(E_FAIL, "The speckle of pixels of this type can't be suppressed.");
    if (settings.window.columns < 1 || settings.window.rows < 1) return;
    visitPlane(plane, [&](auto view) {
        // Decided at compile time, so `suppress` isn't built for one-byte values.
        if constexpr (sizeof(typename decltype(view)::Value) > 1) suppress(view, isComplex(plane.type), settings);
    });
}

}  // namespace vexa

/*
 * Searches one octave for features in a single pass from top to bottom. For each image row the
 * smoothed levels are first computed as far down as the row needs. Neighbouring levels are then
 * subtracted, pixels that stand out among their 26 neighbours are marked, and each mark is settled
 * to an exact place, given its orientations and descriptors, and handed to the callback. The
 * levels live in ring buffers that later rows overwrite, so rows must be visited in rising order.
 * The same pass fills the image from which the next octave starts.
 */
#include "matching/sift_octave.h"

#include "platform/core/progress.h"
#include "platform/raster_core/vectorized.h"

#include <algorithm>
#include <numbers>
#include <set>
#include <tuple>

#pragma GCC diagnostic ignored "-Wpsabi"  // no vector leaves this file

namespace vexa {
namespace {

// Spots are searched in `layers` differences of Gaussians, which need `levels` smoothed images.
constexpr int layers = 3, levels = layers + 3;
// The exact place of a spot is at most so many steps and rows from the pixel where it is found first.
constexpr int moves = 5;
// Bins of the histogram that gives a point its orientation; cells along a side of its descriptor, and directions in
// each.
constexpr int bins = 36, cells = 4, directions = 8;
constexpr float cellSize = 3;  // the width of a descriptor's cell, in scales
// The window arrays hold 2 * reach = 80 values, enough for a radius of 39 on both sides of the
// middle, which makes 79.
constexpr int reach = 40;      // half the width of the largest descriptor in an octave
// Must be a power of two, as `Rows` finds a row's place by masking its number.
constexpr int keptRows = 128;  // enough for `reach` and all steps of smoothing
constexpr int lanes = 16;
using Floats = VectorOf<float, sizeof(float) * lanes>::type;

// `smooth` loads from addresses such as middle + i - k, so `Floats` must allow addresses that
// aren't multiples of its size. A load or store at the end of a row touches up to 15 floats beyond
// the last pixel, which the buffers have to provide.
inline Floats load(const float* at) { return *reinterpret_cast<const Floats*>(at); }
inline void store(float* at, const Floats& values) { *reinterpret_cast<Floats*>(at) = values; }

inline float larger(float a, float b) { return a > b ? a : b; }
inline float smaller(float a, float b) { return a < b ? a : b; }

// Rows beyond the edge mirror those inside.
int32_t mirrored(int32_t i, int32_t count) {
    // With a single row the loop below would swing between 1 and -1 forever.
    if (count == 1) return 0;
    while (i < 0 || i >= count) i = i < 0 ? -i : 2 * (count - 1) - i;
    // The edge itself isn't repeated: of 5 rows, -2 gives 2 and 5 gives 3. Small images can need
    // several reflections: of 3 rows, -5 gives 5, then -1, then 1.
    return i;
}

// A ring buffer for the last rows of a plane that is computed from top to bottom.
struct Rows {
    // Points into the memory of `Search`, which owns it.
    float* first = nullptr;
    size_t stride = 0;
    // Row 130 takes the place of row 2, so a row can be read only until the one 128 further down
    // is written.
    float* operator[](int32_t row) const { return first + static_cast<size_t>(row & (keptRows - 1)) * stride; }
};

// Returns half of a symmetric Gaussian: the middle weight first, then those that count for both
// sides. It reaches about four sigmas: for sigma 1, 9.5 is cut to 9 and halved to a radius of 4,
// which makes 5 weights. A very small sigma leaves the middle weight alone.
std::vector<float> bell(float sigma) {
    const int radius = static_cast<int>(sigma * 8 + 1.5f) / 2;
    std::vector<float> weights;
    float sum = 0;
    for (int k = 0; k <= radius; ++k) {
        weights.push_back(std::exp(-static_cast<float>(k * k) / (2 * sigma * sigma)));
        // Outer weights count twice, so that the whole bell, not its half, sums to 1 and smoothing
        // keeps the brightness.
        sum += k > 0 ? 2 * weights.back() : weights.back();
    }
    for (float& weight : weights) weight /= sum;
    return weights;
}

// The gradient at some pixels of a row: its magnitude, and its direction from 0 to 8, counterclockwise. The arctangent
// is a polynomial, as the library's differs between processors and can't be vectorised.
inline void slopes(const Rows& level, int32_t row, int32_t column, int32_t count, float* steep, float* turn) {
    // Reads one pixel beyond the span on all four sides, so callers must keep to rows and columns
    // from 1 to the last but one.
    const float *at = level[row] + column, *up = level[row - 1] + column, *down = level[row + 1] + column;
    for (int32_t i = 0; i < count; ++i) {
        // Rows grow downwards, so up minus down makes y point upwards and the direction
        // counterclockwise. The differences aren't halved, as only their proportions matter to the
        // histograms.
        const float x = at[i + 1] - at[i - 1], y = up[i] - down[i];
        const float ax = x < 0 ? -x : x, ay = y < 0 ? -y : y;
        const float less = ax < ay ? ax : ay, more = ax < ay ? ay : ax;
        // The tiny addend keeps a flat spot from dividing 0 by 0; its direction becomes 0 and its
        // magnitude is 0 too.
        const float q = less / (more + 1e-30f), s = q * q;
        float a =
            q * (1.27321081f +
                 s * (-0.42350938f + s * (0.24642540f + s * (-0.14824694f + s * (0.06704029f + s * -0.01492390f)))));
        // The polynomial covers the first eighth of a turn, from 0 to 1; these three lines unfold
        // it to the full circle. For x = -1 and y = 1 it gives about 1, which the second line
        // turns into 3, or 135 degrees. Rounding can make the last line return 8 itself, so users
        // must treat 8 like 0.
        a = ax < ay ? 2 - a : a;
        a = x < 0 ? 4 - a : a;
        a = y < 0 ? 8 - a : a;
        steep[i] = std::sqrt(x * x + y * y);
        turn[i] = a;
    }
}

class Search {
public:
    // Keeps a reference to the octave, which must outlive this object.
    Search(const SiftOctave& octave) : octave_(octave), columns_(octave.columns), rows_(octave.rows) {
        // Rows are wider than the image, as vectors read and write beyond its last pixel. Their length is an odd number
        // of vectors, or rows would push each other out of the cache.
        const size_t stride = (static_cast<size_t>(columns_) + 2 * lanes + 15) / 16 * 16 | 16;
        // Seven planes of 128 rows: the source and the six levels.
        memory_.resize(stride * keptRows * (levels + 1) + lanes);
        for (size_t i = 0; i <= levels; ++i) planes_[i] = {memory_.data() + lanes + i * stride * keptRows, stride};
        // Leaves room on both sides of a row for the mirrored pixels that `smooth` adds.
        scratch_.resize(stride + 2 * 4 * lanes);
        for (auto& plane : highest_) plane.resize(stride);
        for (auto& plane : lowest_) plane.resize(stride);
        marks_.resize(stride);

        // Without smoothing this bell stays empty, and `advance` copies the source to level 0.
        if (octave.smoothing > 0) bells_[0] = bell(octave.smoothing);
        // The scale of the level that is smoothed further. Squares of scales add up, so going from
        // s to 1.26 s takes a bell of s * sqrt(1.587 - 1), about 0.77 s.
        float scale = SiftOctave::firstScale;
        for (size_t level = 1; level < levels; ++level, scale *= layerStep)
            bells_[level] = bell(scale * std::sqrt(layerStep * layerStep - 1));
    }

    void run(const std::function<void(const SiftPoint&)>& usePoint, GrayImage* nextOctave) {
        RasterStatusHelper status;
        for (int32_t y = 0; y < rows_; ++y) {
            if (y % 32 == 0) status.FireSteps();
            // `settle` can move 5 rows down and reads one more row there, so all levels must be
            // ready to y + 6. Orientation and descriptor look up to `reach` rows further, but only
            // in levels 1 to 3: for y = 100 those are computed to row 146, the others at least to
            // 106.
            for (int level = 0; level < levels; ++level) advance(level, y + moves + 1 + (isShown(level) ? reach : 0));
            // Level 3 has twice the scale of level 0, so taking every second pixel and row of it
            // gives an image that already has the scale at which the next octave begins. The row
            // must be copied now, while the ring buffer still holds it.
            if (nextOctave && y % 2 == 0 && y / 2 < nextOctave->rows)
                for (int32_t x = 0; x < nextOctave->columns; ++x)
                    nextOctave->row(y / 2)[x] = this->level(layers)[y][2 * x];
            if (y >= SiftOctave::border && y < rows_ - SiftOctave::border) searchRow(y, usePoint);
        }
    }

private:
    static constexpr float layerStep = 1.25992105f;  // the cube root of 2: three layers make an octave

    // `settle` accepts only layers 1 to 3 and describes a spot in the level with the number of its
    // layer.
    static bool isShown(int level) { return level >= 1 && level <= layers; }
    const Rows& level(int i) const { return planes_[static_cast<size_t>(i) + 1]; }  // plane 0 is the source

    // Computes the rows of a level up to `last`.
    void advance(int level, int32_t last) {
        // Rows below the image aren't computed; `smooth` mirrors them.
        last = std::min(last, rows_ - 1);
        // The count of finished rows is also the next row to compute, so each row is computed once
        // and the source is asked for its rows in order.
        int32_t& finishedRows = finishedRows_[static_cast<size_t>(level + 1)];
        for (; finishedRows <= last; ++finishedRows) {
            if (level < 0) {
                octave_.source(finishedRows, this->level(level)[finishedRows]);
                continue;
            }
            const std::vector<float>& weights = bells_[static_cast<size_t>(level)];
            // -1 for an empty bell.
            const auto radius = static_cast<int32_t>(weights.size()) - 1;
            // Smoothing this row needs `radius` more rows of the level below, which may in turn
            // ask the level below that, down to the source. Fetching only as many as needed keeps
            // the rows above from being overwritten too early.
            advance(level - 1, finishedRows + std::max(radius, 0));
            if (radius < 1)
                std::copy_n(this->level(level - 1)[finishedRows], columns_, this->level(level)[finishedRows]);
            else smooth(this->level(level - 1), finishedRows, weights, this->level(level)[finishedRows]);
        }
    }

    // Smooths down the columns into `middle`, then along the row into `to`, which gives the same
    // as a square bell with far fewer products.
    void smooth(const Rows& from, int32_t y, const std::vector<float>& weights, float* to) {
        const auto radius = static_cast<int32_t>(weights.size()) - 1;
        // Holds 64 pointers, so the radius can be at most 31.
        std::array<const float*, 2 * keptRows / 4> nearRows;  // one row above, one below, and so on
        for (int32_t k = 0; k <= radius; ++k) {
            nearRows[static_cast<size_t>(2 * k)] = from[mirrored(y - k, rows_)];
            nearRows[static_cast<size_t>(2 * k + 1)] = from[mirrored(y + k, rows_)];
        }
        float* const middle = scratch_.data() + 2 * lanes;
        vectorized([rows = nearRows.data(), weights = weights.data(), columns = columns_, radius, middle] {
            // Runs in whole vectors, so the last one may also fill places beyond the last pixel.
            for (int32_t i = 0; i < columns; i += lanes) {
                Floats sum = weights[0] * load(rows[0] + i);
                for (int32_t k = 1; k <= radius; ++k)
                    sum += weights[k] * (load(rows[2 * k] + i) + load(rows[2 * k + 1] + i));
                store(middle + i, sum);
            }
        });
        // Must come between the two passes: the first may have written meaningless values right of
        // the last pixel, and the second reads `radius` pixels beyond either end.
        for (int32_t k = 1; k <= radius; ++k) {
            middle[-k] = middle[mirrored(-k, columns_)];
            middle[columns_ - 1 + k] = middle[mirrored(columns_ - 1 + k, columns_)];
        }
        vectorized([weights = weights.data(), columns = columns_, radius, middle, to] {
            for (int32_t i = 0; i < columns; i += lanes) {
                Floats sum = weights[0] * load(middle + i);
                for (int32_t k = 1; k <= radius; ++k) sum += weights[k] * (load(middle + i - k) + load(middle + i + k));
                store(to + i, sum);
            }
        });
    }

    // The difference of Gaussians between two levels.
    float layerAt(int layer, int32_t row, int32_t column) const {
        // The smoother level minus the sharper one, so the value is positive where a pixel is
        // darker than its surroundings. Layers 0 to 4 exist, which gives layers 1 to 3 a neighbour
        // on both sides.
        return level(layer + 1)[row][column] - level(layer)[row][column];
    }

    void searchRow(int32_t y, const std::function<void(const SiftPoint&)>& found) {
        // The greatest and the least of the 27 values around each pixel: first over rows and layers, then over columns.
        std::array<const float*, 3 * levels> at;
        // Entry 3 * i + k is row y - 1 + k of level i.
        for (int i = 0; i < levels; ++i)
            for (int k = 0; k < 3; ++k) at[static_cast<size_t>(3 * i + k)] = level(i)[y + k - 1];
        std::array<float*, layers> most, least;
        for (size_t i = 0; i < layers; ++i) {
            most[i] = highest_[i].data() + lanes;
            least[i] = lowest_[i].data() + lanes;
        }
        vectorized([=, columns = columns_] {
#pragma GCC ivdep
            for (int32_t i = 0; i < columns; ++i) {
                float high[layers + 2], low[layers + 2];
                // For each of the five layers, the extremes of three rows in this column.
                for (int d = 0; d < layers + 2; ++d) {
                    const float a = at[3 * d + 3][i] - at[3 * d][i], b = at[3 * d + 4][i] - at[3 * d + 1][i],
                                c = at[3 * d + 5][i] - at[3 * d + 2][i];
                    high[d] = larger(larger(a, b), c);
                    low[d] = smaller(smaller(a, b), c);
                }
                for (int d = 0; d < layers; ++d) {
                    // Entry d covers layers d to d + 2, so it belongs to the layer in their
                    // middle, d + 1.
                    most[d][i] = larger(larger(high[d], high[d + 1]), high[d + 2]);
                    least[d][i] = smaller(smaller(low[d], low[d + 1]), low[d + 2]);
                }
            }
        });
        for (int layer = 1; layer <= layers; ++layer) {
            const float *high = most[static_cast<size_t>(layer - 1)], *low = least[static_cast<size_t>(layer - 1)];
            // Half the threshold is enough here, as the exact peak between pixels can be higher
            // than the pixel; `settle` applies the full one.
            vectorized([=, above = level(layer + 1)[y], below = level(layer)[y], columns = columns_,
                        threshold = octave_.peakThreshold / 2, marks = marks_.data()] {
                for (int32_t i = 1; i < columns - 1; ++i) {
                    const float value = above[i] - below[i];
                    // The extremes include the pixel itself, hence >= and <=. Equal neighbours can
                    // therefore all be marked. The single & avoids branches, which helps
                    // vectorising.
                    const bool bright = (value > threshold) & (value >= high[i - 1]) & (value >= high[i]) &
                                        (value >= high[i + 1]),
                               dark = (value < -threshold) & (value <= low[i - 1]) & (value <= low[i]) &
                                      (value <= low[i + 1]);
                    marks[i] = bright | dark;
                }
            });
            // The marks are overwritten for the next layer, so those of this one are settled
            // first.
            const auto end = marks_.begin() + columns_ - SiftOctave::border;
            for (auto mark = marks_.begin() + SiftOctave::border; (mark = std::find(mark, end, 1)) < end; ++mark)
                settle(layer, y, static_cast<int32_t>(mark - marks_.begin()), found);
        }
    }

    // Finds the exact place of a spot between pixels and layers, where a quadratic through its neighbours peaks (Brown
    // and Lowe 2002).
    void settle(int layer, int32_t y, int32_t x, const std::function<void(const SiftPoint&)>& usePoint) {
        // Moves are measured from here, as the levels are computed only so far beyond the row
        // being searched.
        const int32_t firstRow = y;
        double shift[3] = {}, slope[3] = {}, xx = 0, yy = 0, xy = 0;
        for (int round = 0;; ++round) {
            if (round == moves) return;
            const auto at = [&](int l, int r, int c) { return double{layerAt(layer + l, y + r, x + c)}; };
            const double middle = at(0, 0, 0);
            // Slopes and curvatures come from differences of neighbours. Along one axis, the
            // values 1, 3, 2 give a slope of 0.5 and a curvature of -3, so the peak lies 0.5 / 3 =
            // 0.17 pixels to the right.
            slope[0] = (at(0, 0, 1) - at(0, 0, -1)) / 2, slope[1] = (at(0, 1, 0) - at(0, -1, 0)) / 2,
            slope[2] = (at(1, 0, 0) - at(-1, 0, 0)) / 2;
            xx = at(0, 0, 1) + at(0, 0, -1) - 2 * middle;
            yy = at(0, 1, 0) + at(0, -1, 0) - 2 * middle;
            const double ss = at(1, 0, 0) + at(-1, 0, 0) - 2 * middle;
            xy = (at(0, 1, 1) - at(0, 1, -1) - at(0, -1, 1) + at(0, -1, -1)) / 4;
            const double xs = (at(1, 0, 1) - at(1, 0, -1) - at(-1, 0, 1) + at(-1, 0, -1)) / 4,
                         ys = (at(1, 1, 0) - at(1, -1, 0) - at(-1, 1, 0) + at(-1, -1, 0)) / 4;
            const double a = yy * ss - ys * ys, b = xs * ys - xy * ss, c = xy * ys - xs * yy;
            // The determinant of the matrix of curvatures. At 0 the quadratic has no single peak;
            // otherwise the shift is minus the inverse matrix times the slopes.
            const double volume = xx * a + xy * b + xs * c;
            if (volume == 0) return;
            shift[0] = -(a * slope[0] + b * slope[1] + c * slope[2]) / volume;
            shift[1] = -(b * slope[0] + (xx * ss - xs * xs) * slope[1] + (xy * xs - xx * ys) * slope[2]) / volume;
            shift[2] = -(c * slope[0] + (xy * xs - xx * ys) * slope[1] + (xx * yy - xy * xy) * slope[2]) / volume;
            const auto isNear = [](double s) { return std::abs(s) < 0.5; };
            if (isNear(shift[0]) && isNear(shift[1]) && isNear(shift[2])) break;
            // Written with a negation so that NaN leaves too, before `lround` gets a value that it
            // can't convert.
            if (!(std::abs(shift[0]) < 1e6 && std::abs(shift[1]) < 1e6 && std::abs(shift[2]) < 1e6)) return;
            // At least one shift is 0.5 or more here, so the spot moves to another pixel, row or
            // layer, and the quadratic is fitted anew.
            x += static_cast<int32_t>(std::lround(shift[0]));
            y += static_cast<int32_t>(std::lround(shift[1]));
            layer += static_cast<int>(std::lround(shift[2]));
            if (layer < 1 || layer > layers || x < SiftOctave::border || x >= columns_ - SiftOctave::border ||
                y < SiftOctave::border || y >= rows_ - SiftOctave::border || std::abs(y - firstRow) > moves)
                return;
        }
        // The height of the quadratic at its peak. For the values 1, 3, 2 that is 3 + 0.5 * 0.17 /
        // 2 = 3.04.
        const double peak =
            layerAt(layer, y, x) + (slope[0] * shift[0] + slope[1] * shift[1] + slope[2] * shift[2]) / 2;
        // Rejects spots on edges, whose place along the edge isn't defined.
        const double trace = xx + yy, area = xx * yy - xy * xy;
        // An area of 0 or less means a saddle or a straight edge. Otherwise one curvature must be
        // less than 10 times the other, as (10 + 1)² / 10 = 121 / 10. Curvatures of -4 and -1 pass
        // with 250 < 484; -20 and -1 fail with 4410 >= 2420.
        if (std::abs(peak) < octave_.peakThreshold || !(area > 0) || trace * trace * 10 >= 121 * area) return;
        if (!foundSpots_.insert({y, x, layer}).second) return;  // two pixels led to the same spot

        SiftPoint point;
        point.column = static_cast<float>(x + shift[0]);
        point.row = static_cast<float>(y + shift[1]);
        // Three layers double the scale: layer 3 without a shift has twice `firstScale`.
        point.scale =
            SiftOctave::firstScale * std::exp2((static_cast<float>(layer) + static_cast<float>(shift[2])) / layers);
        point.peak = static_cast<float>(std::abs(peak));
        // Asked before the costly part, so orientation and descriptor aren't set yet.
        if (octave_.isWanted && !octave_.isWanted(point)) return;
        std::array<float, bins> strength;
        turnsAround(level(layer), y, x, point.scale, strength);
        const float strongest = *std::max_element(strength.begin(), strength.end());
        for (size_t i = 0; i < bins; ++i) {
            const float here = strength[i], left = strength[(i + bins - 1) % bins], right = strength[(i + 1) % bins];
            // A bin must exceed both neighbours, so a flat histogram gives no feature. With
            // `allDirections`, each peak of at least 80% of the strongest gives a feature of its
            // own.
            if (!(here > left && here > right) || here < (octave_.allDirections ? 0.8f * strongest : strongest))
                continue;
            // The top of a parabola through three bins: 8, 10, 9 give 0.5 * -1 / -3 = 0.17 bins to
            // the right. The divisor is negative, as the middle bin is the highest. The result is
            // a fraction of a full turn and can fall just below 0 for bin 0.
            float turn = (static_cast<float>(i) + 0.5f * (left - right) / (left - 2 * here + right)) / bins;
            turn = turn < 0 ? turn + 1 : turn >= 1 ? turn - 1 : turn;
            point.orientation = turn * 2 * std::numbers::pi_v<float>;
            describe(level(layer), turn * directions, point);
            // The same point is changed for the next direction, so the receiver must copy what it
            // keeps.
            usePoint(point);
        }
    }

    // The histogram of gradient directions around a pixel.
    void turnsAround(const Rows& level, int32_t y, int32_t x, float scale, std::array<float, bins>& strength) const {
        const float sigma = 1.5f * scale;
        const auto radius = static_cast<int32_t>(std::lround(3 * sigma));
        // Indexed by distance, so the radius must stay below `reach`.
        float weights[reach];
        for (int32_t k = 0; k <= radius; ++k) weights[k] = std::exp(-static_cast<float>(k * k) / (2 * sigma * sigma));
        // Leaves out the outermost pixels, whose gradients would need neighbours outside the
        // image.
        const int32_t left = std::max(x - radius, 1), right = std::min(x + radius, columns_ - 2),
                      top = std::max(y - radius, 1), bottom = std::min(y + radius, rows_ - 2);
        // Two spare places at each end let the smoothing below run around the circle without
        // wrapping indices; bin 0 is at index 2.
        float sums[bins + 4] = {};
        vectorized([=, weights = &weights[0], sums = &sums[2]] {
            float steep[2 * reach], turn[2 * reach];
            for (int32_t row = top; row <= bottom; ++row) {
                slopes(level, row, left, right - left + 1, steep, turn);
                const float share = weights[std::abs(row - y)];
                for (int32_t i = 0; i <= right - left; ++i) {
                    // Bins are centred on multiples of 10 degrees: direction 2, or 90 degrees,
                    // gives bin 9. Directions just below 8 round to bin 36, which is bin 0 again.
                    const int bin = static_cast<int>(turn[i] * (float{bins} / directions) + 0.5f);
                    sums[bin < bins ? bin : bin - bins] += steep[i] * share * weights[std::abs(left + i - x)];
                }
            }
        });
        sums[0] = sums[bins];
        sums[1] = sums[bins + 1];
        sums[bins + 2] = sums[2];
        sums[bins + 3] = sums[3];
        // Smooths with the weights 1, 4, 6, 4, 1, divided by 16, so that noise makes fewer false
        // peaks.
        for (size_t i = 0; i < bins; ++i)
            strength[i] = (sums[i] + sums[i + 4]) / 16 + (sums[i + 1] + sums[i + 3]) / 4 + sums[i + 2] * 6 / 16;
    }

    // Computes the descriptor: 4 x 4 cells around the point, rotated with it, and a histogram of 8 gradient directions
    // in each.
    void describe(const Rows& level, float turn, SiftPoint& point) const {
        using Cell = VectorOf<float, sizeof(float) * directions>::type;
        using Bits = VectorOf<int32_t, sizeof(int32_t) * directions>::type;
        const float size = cellSize * point.scale, angle = point.orientation;
        // Divided by the cell's width, so that the rotation below also turns pixels into cells.
        const float cosine = std::cos(angle) / size, sine = std::sin(angle) / size;
        const auto x = static_cast<int32_t>(std::lround(point.column)),
                   y = static_cast<int32_t>(std::lround(point.row));
        // Half the diagonal of a square of 5 cells, as gradients up to half a cell outside the 4 x
        // 4 cells still count. A cell of 9 pixels gives 9 * 1.414 * 2.5, about 32.
        const int32_t radius = std::min(
            static_cast<int32_t>(std::lround(size * std::numbers::sqrt2_v<float> * (cells + 1) / 2)), reach - 1);
        const int32_t left = std::max(x - radius, 1), right = std::min(x + radius, columns_ - 2),
                      top = std::max(y - radius, 1), bottom = std::min(y + radius, rows_ - 2);
        float weights[2][2 * reach];  // Gaussian weights of columns and rows
        for (int32_t k = -radius; k <= radius; ++k) {
            const float dx = (static_cast<float>(x + k) - point.column) / size,
                        dy = (static_cast<float>(y + k) - point.row) / size;
            // A Gaussian whose sigma is 2 cells, half the descriptor's width.
            weights[0][k + radius] = std::exp(dx * dx * (-2.0f / (cells * cells)));
            weights[1][k + radius] = std::exp(dy * dy * (-2.0f / (cells * cells)));
        }
        // A rim of one cell surrounds the 4 x 4, so that spreading a gradient over its neighbours
        // needs no checks. The rim is dropped at the end.
        float sums[cells + 2][cells + 2][directions] = {};
        vectorized([=, column = point.column, line = point.row, weights = &weights[0][0], sums = &sums[0][0][0]] {
            float steep[2 * reach], turns[2 * reach], cellColumn[2 * reach], cellRow[2 * reach];
            const Cell directionIndex{0, 1, 2, 3, 4, 5, 6, 7};
            const auto dropSigns = [](Cell& values) { values = (Cell)((Bits)values & 0x7FFFFFFF); };
            const int32_t count = right - left + 1;
            for (int32_t row = top; row <= bottom; ++row) {
                slopes(level, row, left, count, steep, turns);
                // The weights are passed as one flat array, in which those of the rows follow the
                // 2 * reach of the columns.
                const float dy = static_cast<float>(row) - line, share = weights[2 * reach + row - y + radius];
                const float* shares = weights + left - x + radius;
                for (int32_t i = 0; i < count; ++i) {
                    const float dx = static_cast<float>(left + i) - column;
                    // Cells have their centres at whole numbers, 1 to 4, so the point itself lies
                    // at 2.5.
                    cellColumn[i] = dx * cosine - dy * sine + (cells + 1) / 2.0f;
                    cellRow[i] = dx * sine + dy * cosine + (cells + 1) / 2.0f;
                    steep[i] *= share * shares[i];
                    // Makes the direction relative to the point's orientation, within one turn.
                    turns[i] = turns[i] < turn ? turns[i] - turn + directions : turns[i] - turn;
                }
                for (int32_t i = 0; i < count; ++i) {
                    const float c = cellColumn[i], r = cellRow[i];
                    // Keeps the whole parts within 0 to 4, so that the next cell, at most 5, still
                    // exists.
                    if (!((c > 0) & (c < cells + 1) & (r > 0) & (r < cells + 1))) continue;
                    const int intoColumn = static_cast<int>(c), intoRow = static_cast<int>(r);
                    const float right = c - static_cast<float>(intoColumn), below = r - static_cast<float>(intoRow);
                    // Each gradient counts for the two directions next to its own. The arithmetic has no comparisons,
                    // as the compiler doesn't vectorise them here.
                    Cell away = turns[i] - directionIndex;
                    // Clears the sign bits, which gives absolute values. For a direction of 7.75,
                    // bin 0 goes from 7.75 over 3.75 to 0.75, and bin 7 from 0.75 over -3.25 to
                    // 0.25; other bins end at 0 or below. This way the circle closes without a
                    // special case.
                    dropSigns(away);
                    away -= 4;
                    dropSigns(away);
                    Cell near = away - 3, value = near;
                    dropSigns(near);
                    // Half the sum of a number and its absolute value is the number itself, or 0
                    // if it is negative.
                    value = (value + near) * (steep[i] / 2);
                    Cell* const cell = reinterpret_cast<Cell*>(sums) + intoRow * (cells + 2) + intoColumn;
                    // Splits the value among four cells by nearness. At column 2.25 and row 3.5,
                    // the cells of column 2 get 0.375 each in rows 3 and 4, and those of column 3
                    // get 0.125 each.
                    const Cell lower = value * below, upper = value - lower;
                    const Cell upperRight = upper * right, lowerRight = lower * right;
                    cell[0] += upper - upperRight;
                    cell[1] += upperRight;
                    cell[cells + 2] += lower - lowerRight;
                    cell[cells + 3] += lowerRight;
                }
            }
        });

        // Makes the descriptor independent of contrast, and limits the weight of single strong edges.
        std::array<float, 128> values;
        for (size_t r = 0, i = 0; r < cells; ++r)
            for (size_t c = 0; c < cells; ++c)
                for (size_t d = 0; d < directions; ++d) values[i++] = sums[r + 1][c + 1][d];
        const auto length = [&] {
            // Eight separate sums can be vectorised without changing the order of additions, on
            // which the last bits of the result depend.
            float squares[directions] = {};
            for (size_t i = 0; i < values.size(); ++i) squares[i % directions] += values[i] * values[i];
            float sum = 0;
            for (const float square : squares) sum += square;
            return std::sqrt(sum);
        };
        const float most = length() * 0.2f;
        for (float& value : values) value = std::min(value, most);
        // The length is taken again after the limit. The floor keeps an all-zero descriptor at
        // zero instead of dividing by 0.
        const float gain = 512 / std::max(length(), 1e-30f);
        // Adding 0.5 rounds to the nearest number, and the cap comes before the cast, as a single
        // dominant value would reach 512.
        for (size_t i = 0; i < values.size(); ++i)
            point.descriptor[i] = static_cast<uint8_t>(std::min(values[i] * gain + 0.5f, 255.0f));
    }

    const SiftOctave& octave_;
    const int32_t columns_, rows_;
    std::vector<float> memory_, scratch_;
    std::array<Rows, levels + 1> planes_;
    // Starts at 0 and only grows, so an object serves for one run.
    std::array<int32_t, levels + 1> finishedRows_{};
    // Each bell leads from the level below to its own.
    std::array<std::vector<float>, levels> bells_;
    std::array<std::vector<float>, layers> highest_, lowest_;
    std::vector<uint8_t> marks_;
    // Row, column and layer of accepted spots. Kept for the whole run, as searches from different
    // rows can end at the same spot.
    std::set<std::tuple<int32_t, int32_t, int>> foundSpots_;
};

}  // namespace

// `next` may be null if no further octave is wanted. Each call builds its own buffers, so nothing
// carries over between searches.
void SiftOctave::search(const std::function<void(const SiftPoint&)>& found, GrayImage* next) const {
    Search(*this).run(found, next);
}

}  // namespace vexa

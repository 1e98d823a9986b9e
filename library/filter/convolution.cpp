#include "filter/convolution.h"

#include "filter/neighbour_fill.h"
#include "filter/window_sums.h"
#include "platform/raster_core/vectorized.h"

#include <cmath>
#include <limits>

namespace vexa {
namespace {

// ---- Pixels and sums

template<class T, class Sum> VEXA_VECTORIZED void widen(const T* values, Sum* wide, size_t count) {
    for (size_t i = 0; i < count; ++i) wide[i] = static_cast<Sum>(values[i]);
}

// Clamps and rounds a sum (halves up) for the pixel type. Not-a-number stays so in floats and becomes the greatest
// integer.
template<class T, class Sum> inline T toPixelType(Sum sum) {
    using Bound = std::conditional_t<std::is_floating_point_v<T>, T, Sum>;
    constexpr auto least = static_cast<Bound>(std::numeric_limits<T>::lowest()),
                   greatest = static_cast<Bound>(std::numeric_limits<T>::max());
    if constexpr (std::is_floating_point_v<T>) {
        const T value = static_cast<T>(sum);  // infinite for sums beyond the range of float
        return std::abs(value) > greatest ? std::copysign(greatest, value) : value;
    }
    sum = sum < least ? least : sum;
    using Whole = std::conditional_t<(sizeof(T) < 4 || std::is_signed_v<T>), int32_t, int64_t>;
    const Sum half = (sum < greatest ? sum : greatest) + Sum(0.5);
    // For unsigned types the conversion already rounds down.
    return static_cast<T>(static_cast<Whole>(std::is_signed_v<T> ? std::floor(half) : half));
}

template<class T, class Sum> VEXA_VECTORIZED void narrow(const Sum* sums, T* values, size_t count) {
    for (size_t i = 0; i < count; ++i) values[i] = toPixelType<T>(sums[i]);
}

// Marks sums so close to a half that the error of single precision may have rounded them the wrong way.
VEXA_VECTORIZED void markNearHalves(const float* sums, float error, uint8_t* marks, size_t count) {
    constexpr float large = 0x1.8p23f;  // adding and subtracting it rounds a float to a whole number
    for (size_t i = 0; i < count; ++i) {
        const float moved = sums[i] + 0.5f;
        marks[i] = std::abs(moved - ((moved + large) - large)) <= error;
    }
}

// The index of the next marked sum. The last element has to be marked, so that the search ends.
size_t nextMark(const std::vector<uint8_t>& marks, size_t i) {
    const void* found = std::memchr(marks.data() + i, 1, marks.size() - i);
    return static_cast<size_t>(static_cast<const uint8_t*>(found) - marks.data());
}

// ---- Kernels

// A separable kernel is the product of a column and a row. It is applied in two passes, first down the columns and then
// along the rows, with far fewer multiplications. Empty for all other kernels.
struct Factors {
    std::vector<double> column, row;
    explicit operator bool() const { return !column.empty(); }
};

Factors factorsOf(const Convolution& convolution) {
    const auto columns = static_cast<size_t>(convolution.window.columns),
               rows = static_cast<size_t>(convolution.window.rows);
    const std::vector<double>& cells = convolution.cells;
    if (columns < 2 || rows < 2) return {};
    // Dividing by the smallest weight gives whole numbers for most kernels, which are exact.
    size_t pivot = cells.size();
    double largestFactor = 0;
    for (size_t i = 0; i < cells.size(); ++i) {
        if (cells[i] != 0 && (pivot == cells.size() || std::abs(cells[i]) < std::abs(cells[pivot]))) pivot = i;
        largestFactor = std::max(largestFactor, std::abs(cells[i]));
    }
    if (pivot == cells.size()) return {};
    Factors factors;
    for (size_t r = 0; r < rows; ++r) factors.column.push_back(cells[r * columns + pivot % columns] / cells[pivot]);
    for (size_t c = 0; c < columns; ++c) factors.row.push_back(cells[pivot / columns * columns + c]);
    for (size_t i = 0; i < cells.size(); ++i)
        if (!(std::abs(factors.column[i / columns] * factors.row[i % columns] - cells[i]) <= 4e-16 * largestFactor))
            return {};
    return factors;
}

// The largest power of two, up to 1/2, of which all numbers are multiples; 0 if there is none above 2^-24.
double unitOf(const std::vector<double>& numbers) {
    for (double unit = 0.5; unit > 0x1p-24; unit /= 2)
        if (std::all_of(numbers.begin(), numbers.end(),
                        [&](double number) { return number / unit == std::floor(number / unit); }))
            return unit;
    return 0;
}
double reachOf(const std::vector<double>& numbers) {
    double reach = 0;
    for (const double number : numbers) reach += std::abs(number);
    return reach;
}

// The largest possible difference between sums in single and in double precision. 0 if all terms are multiples of one
// unit and the sums are small enough to be exact.
template<class T> double singlePrecisionError(const Convolution& convolution, const Factors& factors) {
    constexpr double greatestPixel = std::max(-static_cast<double>(std::numeric_limits<T>::min()),
                                              static_cast<double>(std::numeric_limits<T>::max()));
    constexpr double largestExact = 1 << 24;
    std::vector<double> last = factors ? factors.row : convolution.cells;
    const double sum = greatestPixel * reachOf(convolution.cells) + std::abs(convolution.bias) + 0.5;
    const auto steps = static_cast<double>(last.size() + factors.column.size() + 4);
    last.push_back(convolution.bias);
    const double firstUnit = factors ? unitOf(factors.column) : 1, unit = firstUnit * unitOf(last);
    const bool exact =
        greatestPixel * reachOf(factors.column) <= largestExact * firstUnit && sum <= largestExact * unit;
    return exact ? 0 : steps * sum / largestExact;
}

// ---- Planes

// The sum of one window. `pixelAt` returns a pixel by its row and column in the window.
template<class PixelAt> double sumOf(const Convolution& convolution, PixelAt&& pixelAt) {
    double sum = convolution.bias;
    const double* cell = convolution.cells.data();
    for (int32_t r = 0; r < convolution.window.rows; ++r)
        for (int32_t c = 0; c < convolution.window.columns; ++c) sum += static_cast<double>(pixelAt(r, c)) * *cell++;
    return sum;
}

// `error` is the largest error of a sum in single precision. Sums that it could round the wrong way are computed again
// in double precision.
template<class Sum, class T>
void convolveRows(const PlaneView<T>& view, const Convolution& convolution, const Factors& factors, double error = 0) {
    const FilterWindow& window = convolution.window;
    const auto width = static_cast<size_t>(view.width), results = static_cast<size_t>(view.width - window.columns + 1);
    const auto bias = static_cast<Sum>(convolution.bias);
    std::vector<Tap<Sum>> columnTaps = tapsOf<Sum>(factors.column, 1),
                          taps = tapsOf<Sum>(factors ? factors.row : convolution.cells, window.columns);

    // Results overwrite pixels that later windows still need, so the rows under the window are kept in a buffer. The
    // rows are computed in parts that fit into the processor's cache together with the prefetched pixels of the next
    // rows.
    constexpr size_t part = sizeof(Sum) == 4 ? 480 : 192;
    const auto extraColumns = static_cast<size_t>(window.columns - 1);
    Rows<Sum> kept(window.rows + 1, width), columnSums(2, part + extraColumns), sums(2, part);
    std::vector<uint8_t> marks(part + 1);
    const auto keptRow = [&](int32_t y) { return kept[y % (window.rows + 1)]; };
    for (int32_t y = 0; y < window.rows - 1; ++y) widen(view.row(y), keptRow(y), width);
    for (int32_t top = 0; top + window.rows <= view.height; top += 2) {
        const int32_t lastRow = top + window.rows - 1, nextRow = std::min(lastRow + 2, view.height);
        for (int32_t y = lastRow; y < nextRow; ++y) widen(view.row(y), keptRow(y), width);
        for (Tap<Sum>& tap : columnTaps) tap.source = keptRow(top + tap.row);
        for (Tap<Sum>& tap : taps) tap.source = (factors ? columnSums[tap.row] : keptRow(top + tap.row)) + tap.column;
        for (size_t x = 0; x < results; x += part) {
            const size_t count = std::min(part, results - x);
            // Prefetches the next rows.
            for (int32_t y = nextRow; y < std::min(nextRow + 2, view.height); ++y)
                for (size_t i = 0; i < count; i += 64 / sizeof(T)) __builtin_prefetch(view.row(y) + x + i);
            T* targets[2];  // null for a row without valid pixels
            for (int32_t row = 0; row < 2; ++row) {
                const size_t centre = view.index(window.column, top + row + window.row) + x, end = centre + count;
                const bool wanted = lastRow + row < nextRow && view.mask.nextValid(centre, end) < end;
                targets[row] = wanted ? view.pixels + centre : nullptr;
            }
            if (!targets[0] && !targets[1]) continue;
            if (factors) addUp<Sum>(columnTaps, 0, x, count + extraColumns, columnSums[0], columnSums[1]);
            const size_t first = factors ? 0 : x;
            if constexpr (std::is_same_v<T, float>) {
                addUp(taps, bias, first, count, targets[0], targets[1]);
                continue;
            }
            addUp(taps, bias, first, count, sums[0], sums[1]);
            for (int32_t row = 0; row < 2; ++row) {
                T* const target = targets[row];
                if (!target) continue;
                narrow(sums[row], target, count);
                if constexpr (std::is_same_v<Sum, float>) {
                    if (error == 0) continue;
                    markNearHalves(sums[row], static_cast<float>(error), marks.data(), count);
                    marks[count] = 1;  // the end of the search
                    for (size_t i = 0; (i = nextMark(marks, i)) < count; ++i) {
                        target[i] = toPixelType<T>(sumOf(convolution, [&](int32_t r, int32_t c) {
                            return keptRow(top + row + r)[x + i + static_cast<size_t>(c)];
                        }));
                    }
                }
            }
        }
    }
}

template<class T> void ConvolvePlane(const PlaneView<T>& view, const Convolution& convolution) {
    const Factors factors = factorsOf(convolution);
    if constexpr (sizeof(T) <= 2)
        if (const double error = singlePrecisionError<T>(convolution, factors); error < 0.005)
            return convolveRows<float>(view, convolution, factors, error);
    // Two passes over few cells take longer than one.
    convolveRows<double>(view, convolution, convolution.cells.size() > 9 ? factors : Factors());
}

// Each window sees the results of earlier windows.
template<class T> void convolveInPlace(const PlaneView<T>& view, const Convolution& convolution) {
    const FilterWindow& window = convolution.window;
    for (int32_t y = 0; y + window.rows <= view.height; ++y)
        for (int32_t x = 0; x + window.columns <= view.width; ++x) {
            if (!view.isValid(x + window.column, y + window.row)) continue;
            const double sum = sumOf(convolution, [&](int32_t r, int32_t c) { return view.at(x + c, y + r); });
            view.at(x + window.column, y + window.row) = toPixelType<T>(sum);
        }
}

}  // namespace

void convolve(const Plane& plane, const Convolution& convolution) {
    if (!isReal(plane.type)) fail(E_FAIL, "Pixels of this type have no weighted sum.");
    if (!plane.mask.anyValid()) return;  // many blocks of a mosaic are empty
    visitPlane(plane, [&](auto view) {
        fillNoData(view, std::max(convolution.window.columns, convolution.window.rows), convolution.fillSingleRing);
        if (!convolution.window.fits(plane)) return;
        if (convolution.inPlace) convolveInPlace(view, convolution);
        else ConvolvePlane(view, convolution);
    });
}

}  // namespace vexa

#include "filter/convolution.h"

#include "platform/raster_core/vectorized.h"

#include <cmath>
#include <limits>

namespace vexa {
namespace {

// ---- NoData takes the values of its neighbours

// The first valid neighbour in this order gives the value.
constexpr int neighbours[8][2] = {{-1, 0}, {0, -1}, {1, 0}, {0, 1}, {-1, -1}, {1, -1}, {-1, 1}, {1, 1}};

template<class T>
bool takeFromNeighbour(const PlaneView<T>& view, const BitMask& known, int32_t x, int32_t y) {
    for (const auto& [dx, dy] : neighbours) {
        const int32_t nx = x + dx, ny = y + dy;
        if (nx < 0 || ny < 0 || nx >= view.width || ny >= view.height || !known.isValid(view.index(nx, ny))) continue;
        view.at(x, y) = view.at(nx, ny);
        return true;
    }
    return false;
}

// The next column behind x that may have a neighbour with a value, when x has none.
int32_t nextCandidate(const BitMask& known, int32_t width, int32_t height, int32_t x, int32_t y) {
    auto next = static_cast<size_t>(width);
    for (int32_t row = std::max(y - 1, 0); row <= std::min(y + 1, height - 1); ++row) {
        const size_t start = static_cast<size_t>(row) * static_cast<size_t>(width);
        next = BitMask(known.data(), start + next).nextValid(start + static_cast<size_t>(x)) - start;
    }
    return std::max(x + 1, static_cast<int32_t>(next) - 1);
}

// Each pass lets values spread any distance to the right and down, and one pixel to the left and up.
template<class T>
void fillNoData(const PlaneView<T>& view, int32_t passes, bool singleRing) {
    if (passes < 1 || view.valid.allValid()) return;
    const int32_t width = view.width, height = view.height;
    if (singleRing) {
        for (int32_t y = 0; y < height; ++y)
            for (int32_t x = 0; x < width; ++x)
                if (!view.isValid(x, y)) takeFromNeighbour(view, view.valid, x, y);
        return;
    }
    std::vector<uint8_t> bits(view.valid.data(), view.valid.data() + BitMask::bytesFor(view.size()));
    for (bool complete = false; !complete && passes > 0; --passes) {
        complete = true;
        for (int32_t y = 0; y < height; ++y) {
            const size_t start = view.index(0, y), end = start + static_cast<size_t>(width);
            const BitMask known(bits.data(), end);  // searches end with the row
            for (size_t i = known.nextInvalid(start); i < end; i = known.nextInvalid(i)) {
                if (i > start && known.isValid(i - 1)) {  // all up to the next value take the one on the left
                    const size_t stop = known.nextValid(i);
                    std::fill(view.pixels + i, view.pixels + stop, view.pixels[i - 1]);
                    known.fill(i, stop - i, true);
                    i = stop;
                } else if (const auto x = static_cast<int32_t>(i - start); takeFromNeighbour(view, known, x, y)) {
                    known.set(i);
                } else {
                    complete = false;
                    i = start + static_cast<size_t>(nextCandidate(known, width, height, x, y));
                }
            }
        }
    }
}

// ---- Sums

// 32 bytes of numbers at once, wherever they lie.
template<class Sum> struct Vector;
template<> struct Vector<float> { typedef float Lanes __attribute__((vector_size(32), aligned(4), may_alias)); };
template<> struct Vector<double> { typedef double Lanes __attribute__((vector_size(32), aligned(8), may_alias)); };
constexpr size_t padding = 64;  // so many sums are made at once at most: no addition waits for the one before

template<class Sum>
struct Tap {
    int32_t column, row;
    Sum weight;
    const Sum* source = nullptr;
};

// Writes, and reads, up to `padding` numbers more than it is asked for.
template<class Sum>
VEXA_VECTORIZED void addUp(const std::vector<Tap<Sum>>& taps, Sum bias, size_t first, size_t count, Sum* sums) {
    using Lanes = typename Vector<Sum>::Lanes;
    constexpr size_t lanes = sizeof(Lanes) / sizeof(Sum), together = 8;
    for (size_t x = 0; x < count; x += lanes * together) {
        Lanes sum[together];
        for (Lanes& some : sum) some = Lanes{} + bias;
        for (const Tap<Sum>& tap : taps) {
            const Sum* source = tap.source + first + x;
            for (size_t i = 0; i < together; ++i)
                sum[i] += *reinterpret_cast<const Lanes*>(source + lanes * i) * tap.weight;
        }
        for (size_t i = 0; i < together; ++i) *reinterpret_cast<Lanes*>(sums + x + lanes * i) = sum[i];
    }
}
template<class T, class Sum>
VEXA_VECTORIZED void widen(const T* values, Sum* wide, size_t count) {
    for (size_t i = 0; i < count; ++i) wide[i] = static_cast<Sum>(values[i]);
}

// Within the type's range, halves rounded up; not-a-number stays itself in floats and becomes the greatest integer.
template<class T, class Sum>
inline T fitted(Sum sum) {
    using Bound = std::conditional_t<std::is_floating_point_v<T>, T, Sum>;
    constexpr auto least = static_cast<Bound>(std::numeric_limits<T>::lowest()),
                   greatest = static_cast<Bound>(std::numeric_limits<T>::max());
    if constexpr (std::is_floating_point_v<T>) {
        const T value = static_cast<T>(sum);  // infinite where it is too large
        return value > greatest ? greatest : value < least ? least : value;
    }
    sum = sum < least ? least : sum;
    using Whole = std::conditional_t<(sizeof(T) < 4 || std::is_signed_v<T>), int32_t, int64_t>;
    const Sum half = (sum < greatest ? sum : greatest) + Sum(0.5);
    // Cutting rounds down what isn't negative.
    return static_cast<T>(static_cast<Whole>(std::is_signed_v<T> ? std::floor(half) : half));
}

template<class T, class Sum>
VEXA_VECTORIZED void narrow(const Sum* sums, T* values, size_t count) {
    for (size_t i = 0; i < count; ++i) values[i] = fitted<T>(sums[i]);
}

// Marks the sums that lie so near a half that single precision may round them the wrong way.
VEXA_VECTORIZED void markNearHalves(const float* sums, float error, uint8_t* marks, size_t count) {
    constexpr float large = 0x1.8p23f;  // what is added to it and taken back has become a whole number
    for (size_t i = 0; i < count; ++i) {
        const float moved = sums[i] + 0.5f;
        marks[i] = std::abs(moved - ((moved + large) - large)) <= error;
    }
}

// The last one that is looked at has to be marked.
size_t nextMark(const std::vector<uint8_t>& marks, size_t i) {
    const void* found = std::memchr(marks.data() + i, 1, marks.size() - i);
    return static_cast<size_t>(static_cast<const uint8_t*>(found) - marks.data());
}

// ---- Kernels

// A kernel that is the product of a column and a row takes far fewer multiplications: first down the columns, then
// along the rows. Any other is its cells.
struct Factors {
    std::vector<double> column, row;
    explicit operator bool() const { return !column.empty(); }
};

Factors factorsOf(const Convolution& convolution) {
    const auto columns = static_cast<size_t>(convolution.window.columns),
               rows = static_cast<size_t>(convolution.window.rows);
    const std::vector<double>& cells = convolution.cells;
    if (columns < 2 || rows < 2) return {};
    // Beside the smallest cell the others are whole numbers in most kernels.
    size_t pivot = cells.size();
    double greatest = 0;
    for (size_t i = 0; i < cells.size(); ++i) {
        if (cells[i] != 0 && (pivot == cells.size() || std::abs(cells[i]) < std::abs(cells[pivot]))) pivot = i;
        greatest = std::max(greatest, std::abs(cells[i]));
    }
    if (pivot == cells.size()) return {};
    Factors factors;
    for (size_t r = 0; r < rows; ++r) factors.column.push_back(cells[r * columns + pivot % columns] / cells[pivot]);
    for (size_t c = 0; c < columns; ++c) factors.row.push_back(cells[pivot / columns * columns + c]);
    for (size_t i = 0; i < cells.size(); ++i)
        if (!(std::abs(factors.column[i / columns] * factors.row[i % columns] - cells[i]) <= 4e-16 * greatest))
            return {};
    return factors;
}

// The largest power of two, up to 1/2, of which all numbers are multiples; 0 when there is none that matters.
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

// By how much sums in single precision may differ from those in double precision. Not at all where all that is added
// are multiples of a unit, and few enough.
template<class T>
double singlePrecisionError(const Convolution& convolution, const Factors& factors) {
    constexpr double greatestPixel = std::max(-static_cast<double>(std::numeric_limits<T>::min()),
                                              static_cast<double>(std::numeric_limits<T>::max()));
    constexpr double most = 1 << 24;
    std::vector<double> last = factors ? factors.row : convolution.cells;
    const double sum = greatestPixel * reachOf(convolution.cells) + std::abs(convolution.bias) + 0.5;
    const auto steps = static_cast<double>(last.size() + factors.column.size() + 4);
    last.push_back(convolution.bias);
    const double firstUnit = factors ? unitOf(factors.column) : 1, unit = firstUnit * unitOf(last);
    const bool exact = greatestPixel * reachOf(factors.column) <= most * firstUnit && sum <= most * unit;
    return exact ? 0 : steps * sum / most;
}

template<class Sum>
std::vector<Tap<Sum>> tapsOf(const std::vector<double>& weights, int32_t columns) {
    std::vector<Tap<Sum>> taps;
    for (int32_t i = 0; i < static_cast<int32_t>(weights.size()); ++i)
        if (const double weight = weights[static_cast<size_t>(i)]; weight != 0)
            taps.push_back({i % columns, i / columns, static_cast<Sum>(weight)});
    return taps;
}

// ---- Planes

// The sum of one window, whose pixels `pixelAt` knows by row and column.
template<class PixelAt>
double sumOf(const Convolution& convolution, PixelAt&& pixelAt) {
    double sum = convolution.bias;
    const double* cell = convolution.cells.data();
    for (int32_t r = 0; r < convolution.window.rows; ++r)
        for (int32_t c = 0; c < convolution.window.columns; ++c) sum += static_cast<double>(pixelAt(r, c)) * *cell++;
    return sum;
}

// `error`: how far sums may be off. Those that it could round the wrong way are added up once more, in double
// precision.
template<class Sum, class T>
void convolveRows(const PlaneView<T>& view, const Convolution& convolution, const Factors& factors, double error = 0) {
    const FilterWindow& window = convolution.window;
    const auto width = static_cast<size_t>(view.width), results = static_cast<size_t>(view.width - window.columns + 1);
    const auto bias = static_cast<Sum>(convolution.bias);
    std::vector<Tap<Sum>> down = tapsOf<Sum>(factors.column, 1),
                          taps = tapsOf<Sum>(factors ? factors.row : convolution.cells, window.columns);

    // Results take the places of pixels that later windows need, so the window's rows are kept beside.
    constexpr size_t part = 480;  // results that are made at once, near the processor
    const size_t stride = width + padding, around = static_cast<size_t>(window.columns - 1);
    std::vector<Sum> kept(static_cast<size_t>(window.rows) * stride), columnSums(part + around + 2 * padding),
        sums(part + padding);
    std::vector<uint8_t> marks(part + 1);
    const auto keptRow = [&](int32_t y) { return kept.data() + static_cast<size_t>(y % window.rows) * stride; };
    for (int32_t y = 0; y < window.rows - 1; ++y) widen(view.row(y), keptRow(y), width);
    for (int32_t y = 0; y + window.rows <= view.height; ++y) {
        widen(view.row(y + window.rows - 1), keptRow(y + window.rows - 1), width);
        for (Tap<Sum>& tap : down) tap.source = keptRow(y + tap.row);
        for (Tap<Sum>& tap : taps) tap.source = (factors ? columnSums.data() : keptRow(y + tap.row)) + tap.column;
        for (size_t x = 0; x < results; x += part) {
            const size_t count = std::min(part, results - x);
            // The next row is on its way while this one is computed.
            const T* next = view.row(std::min(y + window.rows, view.height - 1)) + x;
            for (size_t i = 0; i < count; i += 64 / sizeof(T)) __builtin_prefetch(next + i);
            const size_t centre = view.index(window.column, y + window.row) + x, end = centre + count;
            if (BitMask(view.valid.data(), end).nextValid(centre) == end) continue;  // nobody asks for these
            if (factors) addUp<Sum>(down, 0, x, count + around, columnSums.data());
            addUp<Sum>(taps, bias, factors ? 0 : x, count, sums.data());
            T* target = view.pixels + centre;
            narrow(sums.data(), target, count);
            if constexpr (std::is_same_v<Sum, float>) {
                if (error == 0) continue;
                markNearHalves(sums.data(), static_cast<float>(error), marks.data(), count);
                marks[count] = 1;  // ends the search
                for (size_t i = 0; (i = nextMark(marks, i)) < count; ++i) {
                    target[i] = fitted<T>(sumOf(convolution, [&](int32_t r, int32_t c) {
                        return keptRow(y + r)[x + i + static_cast<size_t>(c)];
                    }));
                }
            }
        }
    }
}

template<class T>
void ConvolvePlane(const PlaneView<T>& view, const Convolution& convolution) {
    const Factors factors = factorsOf(convolution);
    if constexpr (sizeof(T) <= 2)
        if (const double error = singlePrecisionError<T>(convolution, factors); error < 0.005)
            return convolveRows<float>(view, convolution, factors, error);
    convolveRows<double>(view, convolution, factors);
}

// Later windows see the results of earlier ones.
template<class T>
void convolveInPlace(const PlaneView<T>& view, const Convolution& convolution) {
    const FilterWindow& window = convolution.window;
    for (int32_t y = 0; y + window.rows <= view.height; ++y)
        for (int32_t x = 0; x + window.columns <= view.width; ++x) {
            if (!view.isValid(x + window.column, y + window.row)) continue;
            const double sum = sumOf(convolution, [&](int32_t r, int32_t c) { return view.at(x + c, y + r); });
            view.at(x + window.column, y + window.row) = fitted<T>(sum);
        }
}

}  // namespace

void convolve(const Plane& plane, const Convolution& convolution) {
    if (!isReal(plane.type)) fail(E_FAIL, "Pixels of this type have no weighted sum.");
    visitPlane(plane, [&](auto view) {
        fillNoData(view, std::max(convolution.window.columns, convolution.window.rows) / 2, convolution.fillSingleRing);
        if (!convolution.window.fits(plane)) return;
        if (convolution.inPlace) convolveInPlace(view, convolution);
        else ConvolvePlane(view, convolution);
    });
}

}  // namespace vexa

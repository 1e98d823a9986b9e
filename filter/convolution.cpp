#include "filter/convolution.h"

#include "platform/raster_core/wide_vectors.h"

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

struct Tap {
    int32_t column, row;
    double weight;
    const double* source = nullptr;
};

// Four numbers at once, wherever they lie.
typedef double Lanes __attribute__((vector_size(32), aligned(8), may_alias));

VEXA_VECTOR_SIZES
void addUp(const std::vector<Tap>& taps, double bias, size_t first, size_t count, double* sums) {
    constexpr size_t together = 8;  // vectors, so that no addition waits for the one before
    size_t x = 0;
    for (; x + 4 * together <= count; x += 4 * together) {
        Lanes sum[together];
        for (Lanes& lanes : sum) lanes = Lanes{} + bias;
        for (const Tap& tap : taps) {
            const double* source = tap.source + first + x;
            for (size_t i = 0; i < together; ++i)
                sum[i] += *reinterpret_cast<const Lanes*>(source + 4 * i) * tap.weight;
        }
        for (size_t i = 0; i < together; ++i) *reinterpret_cast<Lanes*>(sums + x + 4 * i) = sum[i];
    }
    for (; x < count; ++x) {
        sums[x] = bias;
        for (const Tap& tap : taps) sums[x] += tap.source[first + x] * tap.weight;
    }
}

template<class T>
VEXA_VECTOR_SIZES void widen(const T* values, double* wide, size_t count) {
    for (size_t i = 0; i < count; ++i) wide[i] = static_cast<double>(values[i]);
}

// Within the type's range; not-a-number stays itself in floats and becomes the greatest integer.
template<class T>
inline T fitted(double sum) {
    constexpr double least = static_cast<double>(std::numeric_limits<T>::lowest()),
                     greatest = static_cast<double>(std::numeric_limits<T>::max());
    sum = sum < least ? least : sum;
    if constexpr (std::is_floating_point_v<T>) return static_cast<T>(sum > greatest ? greatest : sum);
    using Whole = std::conditional_t<(sizeof(T) < 4 || std::is_signed_v<T>), int32_t, int64_t>;
    return static_cast<T>(static_cast<Whole>(std::floor((sum < greatest ? sum : greatest) + 0.5)));
}

template<class T>
VEXA_VECTOR_SIZES void narrow(const double* sums, T* values, size_t count) {
    for (size_t i = 0; i < count; ++i) values[i] = fitted<T>(sums[i]);
}

template<class T>
void ConvolvePlane(const PlaneView<T>& view, const Convolution& convolution) {
    const auto& [columns, rows, centreColumn, centreRow] = convolution.window;
    std::vector<Tap> taps;
    for (int32_t row = 0; row < rows; ++row)
        for (int32_t column = 0; column < columns; ++column)
            if (const double weight = convolution.cells[static_cast<size_t>(row * columns + column)]; weight != 0)
                taps.push_back({column, row, weight});

    if (convolution.inPlace) {
        for (int32_t y = 0; y + rows <= view.height; ++y)
            for (int32_t x = 0; x + columns <= view.width; ++x) {
                if (!view.isValid(x + centreColumn, y + centreRow)) continue;
                double sum = convolution.bias;
                for (const Tap& tap : taps)
                    sum += static_cast<double>(view.at(x + tap.column, y + tap.row)) * tap.weight;
                view.at(x + centreColumn, y + centreRow) = fitted<T>(sum);
            }
        return;
    }

    // Results take the places of pixels that later windows need, so the window's rows are kept beside.
    const auto width = static_cast<size_t>(view.width), results = static_cast<size_t>(view.width - columns + 1);
    std::vector<double> kept(static_cast<size_t>(rows) * width);
    const auto keptRow = [&](int32_t y) { return kept.data() + static_cast<size_t>(y % rows) * width; };
    for (int32_t y = 0; y < rows - 1; ++y) widen(view.row(y), keptRow(y), width);
    constexpr size_t part = 256;
    double sums[part];
    for (int32_t y = 0; y + rows <= view.height; ++y) {
        widen(view.row(y + rows - 1), keptRow(y + rows - 1), width);
        for (Tap& tap : taps) tap.source = keptRow(y + tap.row) + tap.column;
        T* target = view.row(y + centreRow) + centreColumn;
        for (size_t x = 0; x < results; x += part) {
            const size_t count = std::min(part, results - x);
            addUp(taps, convolution.bias, x, count, sums);
            narrow(sums, target + x, count);
        }
    }
}

}  // namespace

void convolve(const Plane& plane, const Convolution& convolution) {
    if (!isReal(plane.type)) fail(E_FAIL, "Pixels of this type have no weighted sum.");
    visitPlane(plane, [&](auto view) {
        fillNoData(view, std::max(convolution.window.columns, convolution.window.rows) / 2, convolution.fillSingleRing);
        if (convolution.window.fits(plane)) ConvolvePlane(view, convolution);
    });
}

}  // namespace vexa

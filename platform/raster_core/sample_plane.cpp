#include "platform/raster_core/sample_plane.h"

#include "platform/raster_core/convert.h"
#include "platform/raster_core/mask_bytes.h"
#include "platform/raster_core/sample_weights.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <vector>

namespace vexa {

namespace {

// The source pixels that each cell is computed from along one axis, with their weights.
struct Taps {
    Taps(const SampleAxis& axis, int32_t cells, int32_t size, bool cubic) {
        const double spread = std::max(1.0, axis.width()), radius = (cubic ? 2 : 1) * spread;
        maxCount = static_cast<int>(std::ceil(2 * radius)) + 1;
        firstPixels.resize(static_cast<size_t>(cells));
        std::vector<int32_t> counts(firstPixels.size());
        centre.resize(firstPixels.size());
        weights.resize(firstPixels.size() * static_cast<size_t>(maxCount));
        for (int32_t i = 0; i < cells; ++i) {
            const auto n = static_cast<size_t>(i);
            const double centrePlace = axis.pixelAt(i + 0.5);  // in source pixels; pixel centres are at .5
            const int from = static_cast<int>(std::floor(centrePlace - radius + 0.5)),
                      to = static_cast<int>(std::ceil(centrePlace + radius - 0.5));
            firstPixels[n] = std::clamp(from, 0, size - 1);
            counts[n] = std::clamp(to, firstPixels[n] + 1, size) - firstPixels[n];
            centre[n] = std::clamp(static_cast<int>(std::floor(centrePlace + 1e-9)), 0, size - 1);
            weighPixels(&weights[n * static_cast<size_t>(maxCount)], counts[n], firstPixels[n], centrePlace, spread,
                        cubic, counts[n] == to - from);
        }
        // All cells get the same number of pixels, as this makes the loop fast; additional ones have the weight 0.
        count = *std::max_element(counts.begin(), counts.end());
        for (size_t n = 0; n < counts.size(); ++n) {
            double* own = &weights[n * static_cast<size_t>(maxCount)];
            // If the range goes beyond the end of the source, it is moved back.
            const int back = std::max(0, firstPixels[n] + count - size);
            std::move_backward(own, own + counts[n], own + counts[n] + back);
            std::fill_n(own, back, 0.0);
            firstPixels[n] -= back;
        }
    }
    const double* of(size_t cell) const { return &weights[cell * static_cast<size_t>(maxCount)]; }

    int maxCount;  // highest possible number of pixels for a cell
    int count;     // number of pixels that each cell has
    std::vector<int32_t> firstPixels, centre;
    std::vector<double> weights;
};

template<class T>
double weightedMean(const PlaneView<T>& source, const Taps& xs, const Taps& ys, size_t x, size_t y, size_t element) {
    double sum = 0, weights = 0;
    for (int j = 0; j < ys.count; ++j)
        for (int k = 0; k < xs.count; ++k) {
            const size_t pixel = source.index(xs.firstPixels[x] + k, ys.firstPixels[y] + j);
            if (!source.mask.isValid(pixel)) continue;
            sum += xs.of(x)[k] * ys.of(y)[j] *
                   static_cast<double>(source.pixels[pixel * static_cast<size_t>(source.elements) + element]);
            weights += xs.of(x)[k] * ys.of(y)[j];
        }
    return sum / weights;
}

// Interpolates along a row. When the number of weights is a template argument, the compiler unrolls the inner loop.
template<int known, class Sum>
void interpolateAlong(const Taps& xs, const Sum* row, size_t elements, Sum* out, size_t width) {
    for (size_t x = 0; x < width; ++x) {
        const double* weights = xs.of(x);
        const Sum* from = row + static_cast<size_t>(xs.firstPixels[x]) * elements;
        const int count = known ? known : xs.count;
        for (size_t e = 0; e < elements; ++e) {
            Sum sum = 0;
            for (int k = 0; k < count; ++k)
                sum += static_cast<Sum>(weights[k]) * from[static_cast<size_t>(k) * elements + e];
            out[x * elements + e] = sum;
        }
    }
}
template<class Sum>
void interpolateAlong(const Taps& xs, const std::vector<Sum>& row, size_t elements, std::vector<Sum>& out,
                      size_t width) {
    if (xs.count == 2 && elements == 1) interpolateAlong<2>(xs, row.data(), 1, out.data(), width);
    else if (xs.count == 4 && elements == 1) interpolateAlong<4>(xs, row.data(), 1, out.data(), width);
    else interpolateAlong<0>(xs, row.data(), elements, out.data(), width);
}

// Interpolates vertically first, whole rows at a time, then horizontally. With invalid pixels, the sum of the valid
// pixels' weights is interpolated in the same way, and the result is divided by it.
template<class Sum, class T>
void sample(const PlaneView<T>& from, const Taps& xs, const Taps& ys, const PlaneView<T>& to, const Taps* linearX,
            const Taps* linearY) {
    const auto sourceWidth = static_cast<size_t>(from.width), width = static_cast<size_t>(to.width),
               elements = static_cast<size_t>(from.elements);
    const bool isAllValid = from.mask.allValid();
    std::vector<uint8_t> validBytes(isAllValid ? 0 : from.size());
    maskToBytes(from.mask, 0, validBytes.size(), validBytes.data());

    std::vector<Sum> row(sourceWidth * elements), total(width * elements), rowWeight(isAllValid ? 0 : sourceWidth),
        weight(width, 1);
    if (isAllValid) to.mask.setAll();
    for (int32_t line = 0; line < to.height; ++line) {
        const auto y = static_cast<size_t>(line);
        std::fill(row.begin(), row.end(), Sum(0));
        std::fill(rowWeight.begin(), rowWeight.end(), Sum(0));
        for (int k = 0; k < ys.count; ++k) {
            const T* pixels = from.row(ys.firstPixels[y] + k);
            const auto rowShare = static_cast<Sum>(ys.of(y)[k]);
            if (isAllValid) {
                for (size_t i = 0; i < row.size(); ++i) row[i] += rowShare * static_cast<Sum>(pixels[i]);
                continue;
            }
            const uint8_t* is = &validBytes[static_cast<size_t>(ys.firstPixels[y] + k) * sourceWidth];
            for (size_t i = 0; i < sourceWidth; ++i) {
                if (!is[i]) continue;
                rowWeight[i] += rowShare;
                for (size_t e = 0; e < elements; ++e)
                    row[i * elements + e] += rowShare * static_cast<Sum>(pixels[i * elements + e]);
            }
        }
        interpolateAlong(xs, row, elements, total, width);
        T* out = to.row(line);
        if (isAllValid) {
            for (size_t i = 0; i < total.size(); ++i) out[i] = pixelValue<T>(total[i]);
            continue;
        }
        interpolateAlong(xs, rowWeight, 1, weight, width);
        for (size_t x = 0; x < width; ++x) {
            const bool isValidCell = from.isValid(xs.centre[x], ys.centre[y]);
            to.mask.put(y * width + x, isValidCell);
            // Without invalid pixels among its neighbours, a cell gets exactly the same result as in a plane without
            // any.
            const bool isWhole = std::abs(weight[x] - 1) <= 1e-5;
            const Sum cellWeight = isWhole ? Sum(1) : weight[x];
            // Cubic kernels have negative weights, which give wrong values when some pixels are missing. So these cells
            // are interpolated bilinearly.
            const bool again = isValidCell && linearX && !isWhole;
            for (size_t e = 0; e < elements; ++e)
                out[x * elements + e] = !isValidCell ? T{}
                                        : again      ? pixelValue<T>(weightedMean(from, *linearX, *linearY, x, y, e))
                                                     : pixelValue<T>(total[x * elements + e] / cellWeight);
        }
    }
}

template<class T>
void sampleAs(const Plane& source, const Taps& xs, const Taps& ys, const PlaneView<T>& to, const Taps* linearX,
              const Taps* linearY) {
    // For 16-bit pixels, sums in 32-bit floats are precise enough.
    using Sum = std::conditional_t<sizeof(T) <= 2, float, double>;
    sample<Sum>(source.as<T>(), xs, ys, to, linearX, linearY);
}

// The range of pixels along one axis whose centres are inside a cell, and the pixel at the cell's centre.
struct Covered {
    Covered(const SampleAxis& axis, int32_t cell, int32_t size) {
        const auto pixel = [&](double at) {
            return static_cast<int32_t>(std::clamp(std::floor(at + 1e-9), 0.0, size - 1.0));
        };
        centre = pixel(axis.pixelAt(cell + 0.5));
        firstPixel = std::min(pixel(axis.pixelAt(cell) + 0.5), centre);
        end = std::max(pixel(axis.pixelAt(cell + 1) - 0.5), centre) + 1;
    }
    int32_t firstPixel, end, centre;
};

void pickNearest(const Plane& source, const SampleAxis& x, const SampleAxis& y, const Plane& target) {
    std::vector<int32_t> columns;
    for (int32_t i = 0; i < target.width; ++i) columns.push_back(Covered(x, i, source.width).centre);
    const bool isAllValid = source.mask.allValid();
    if (isAllValid) target.mask.setAll();
    const auto copy = [&](auto bytes) {
        const size_t size = bytes;
        for (int32_t row = 0; row < target.height; ++row) {
            const size_t from = static_cast<size_t>(Covered(y, row, source.height).centre) *
                                static_cast<size_t>(source.width),
                         to = static_cast<size_t>(row) * static_cast<size_t>(target.width);
            const auto* pixels = static_cast<const uint8_t*>(source.pixels) + from * size;
            auto* out = static_cast<uint8_t*>(target.pixels) + to * size;
            for (size_t i = 0; i < columns.size(); ++i)
                std::memcpy(out + i * size, pixels + static_cast<size_t>(columns[i]) * size, size);
            for (size_t i = 0; !isAllValid && i < columns.size(); ++i)
                target.mask.put(to + i, source.mask.isValid(from + static_cast<size_t>(columns[i])));
        }
    };
    switch (bytesPerPixel(source.type)) {
        case 1: return copy(std::integral_constant<size_t, 1>());
        case 2: return copy(std::integral_constant<size_t, 2>());
        case 4: return copy(std::integral_constant<size_t, 4>());
        case 8: return copy(std::integral_constant<size_t, 8>());
        default: copy(static_cast<size_t>(bytesPerPixel(source.type)));
    }
}

template<class T>
void pickMostFrequent(const PlaneView<T>& from, const SampleAxis& x, const SampleAxis& y, const PlaneView<T>& to) {
    constexpr bool hasFewValues = sizeof(T) == 1;  // one counter for each possible value
    std::array<uint32_t, 256> counts{};
    std::vector<T> values;
    for (int32_t row = 0; row < to.height; ++row) {
        const Covered rows(y, row, from.height);
        for (int32_t column = 0; column < to.width; ++column) {
            const Covered columns(x, column, from.width);
            T frequentValue{};
            uint32_t maxCount = 0;
            values.clear();
            for (int32_t r = rows.firstPixel; r < rows.end; ++r)
                for (int32_t c = columns.firstPixel; c < columns.end; ++c)
                    if (from.isValid(c, r)) values.push_back(from.at(c, r));
            const auto offer = [&](T value, uint32_t count) {
                if (count > maxCount || (count == maxCount && value < frequentValue)) {
                    maxCount = count;
                    frequentValue = value;
                }
            };
            if constexpr (hasFewValues) {
                for (const T value : values) offer(value, ++counts[static_cast<uint8_t>(value)]);
                for (const T value : values) counts[static_cast<uint8_t>(value)] = 0;
            } else {
                const auto isLess = [](T a, T b) { return a < b || (a == a && b != b); };  // sorts not-a-number last
                std::sort(values.begin(), values.end(), isLess);
                for (auto at = values.begin(), end = at; at != values.end(); at = end) {
                    end = std::upper_bound(at, values.end(), *at, isLess);
                    offer(*at, static_cast<uint32_t>(end - at));
                }
            }
            to.at(column, row) = frequentValue;
            to.mask.put(to.index(column, row), maxCount > 0);
        }
    }
}

}  // namespace

SampleAxis SampleAxis::makeExact(double start, double step, int64_t cells) {
    const double length = static_cast<double>(cells) * step;
    // Multiples of this unit have some bits to spare in a double's 53 bits, so half steps and places slightly outside
    // are exact, too. Both are rounded up: a place on the boundary of two pixels then belongs to the second.
    const double unit = std::ldexp(1, std::ilogb(std::max({std::abs(start), std::abs(start + length), 1.0})) - 49);
    if (static_cast<double>(cells) * unit > 1e-3) return {start, step};  // the raster is too large for this precision
    return {std::ceil(start / unit) * unit, std::ceil(step / unit) * unit};
}

void samplePlane(const Plane& source, const SampleAxis& x, const SampleAxis& y, const Plane& target,
                 Resampling resampling) {
    if (source.type != target.type) fail(E_INVALIDARG, "The planes differ in type.");
    const bool single = elementCount(source.type) == 1 && !isComplex(source.type);
    if (resampling == Resampling::nearest || (resampling == Resampling::majority && !single))
        return pickNearest(source, x, y, target);
    if (resampling == Resampling::majority)
        return visitPlane(
            source, [&](auto from) { pickMostFrequent(from, x, y, target.as<typename decltype(from)::Value>()); });

    const Taps linearX(x, target.width, source.width, false), linearY(y, target.height, source.height, false);
    if (resampling == Resampling::bilinear) {
        visitPlane(target, [&](auto to) { sampleAs(source, linearX, linearY, to, nullptr, nullptr); });
        return;
    }
    const Taps cubicX(x, target.width, source.width, true), cubicY(y, target.height, source.height, true);
    visitPlane(target, [&](auto to) { sampleAs(source, cubicX, cubicY, to, &linearX, &linearY); });
}

}  // namespace vexa

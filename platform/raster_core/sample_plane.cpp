#include "platform/raster_core/sample_plane.h"

#include "platform/raster_core/convert.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <vector>

namespace vexa {
namespace {

// The pixels that go into each cell along one direction, with their weights.
struct Taps {
    Taps(const SampleAxis& axis, int32_t cells, int32_t size, bool cubic) {
        const double spread = std::max(1.0, axis.step), radius = (cubic ? 2 : 1) * spread;
        most = static_cast<int>(std::ceil(2 * radius)) + 1;
        first.resize(static_cast<size_t>(cells));
        count.resize(first.size());
        centre.resize(first.size());
        weights.resize(first.size() * static_cast<size_t>(most));
        for (int32_t i = 0; i < cells; ++i) {
            const auto n = static_cast<size_t>(i);
            const double at = axis.start + (i + 0.5) * axis.step;  // in pixels, whose centres lie at halves
            const int from = static_cast<int>(std::floor(at - radius + 0.5)), to = std::min(from + most, static_cast<int>(std::ceil(at + radius - 0.5)) + 1);
            first[n] = std::clamp(from, 0, size - 1);
            count[n] = std::clamp(to, first[n] + 1, size) - first[n];
            centre[n] = std::clamp(static_cast<int>(std::floor(at + 1e-9)), 0, size - 1);
            for (int k = 0; k < count[n]; ++k)
                weights[n * static_cast<size_t>(most) + static_cast<size_t>(k)] = weight((first[n] + k + 0.5 - at) / spread, cubic);
            balance(&weights[n * static_cast<size_t>(most)], count[n], first[n] + 0.5 - at, spread, count[n] == to - from);
        }
    }
    const double* of(size_t cell) const { return &weights[cell * static_cast<size_t>(most)]; }

    static double weight(double distance, bool cubic) {
        const double d = std::abs(distance);
        if (!cubic) return std::max(0.0, 1 - d);
        if (d < 1) return (1.5 * d - 2.5) * d * d + 1;
        return d < 2 ? ((-0.5 * d + 2.5) * d - 4) * d + 2 : 0;
    }

    // The weights of a cell add up to 1. Sampled at whole pixels, those of coarse cells lean to one side, which would shift a slope:
    // a little is moved from there to the other side.
    static void balance(double* weights, int count, double firstDistance, double spread, bool complete) {
        const double sum = std::accumulate(weights, weights + count, 0.0);
        double lean = 0;
        for (int k = 0; k < count; ++k) lean += (weights[k] /= sum) * (firstDistance + k);
        if (!complete || std::abs(lean) < 1e-12) return;
        double near = 0, first = 0, second = 0;
        const auto nearness = [&](int k) { return weight((firstDistance + k) / spread, false); };
        for (int k = 0; k < count; ++k) {
            const double distance = firstDistance + k;
            near += nearness(k);
            first += nearness(k) * distance;
            second += nearness(k) * distance * distance;
        }
        const double variance = second - first * first / near;
        for (int k = 0; k < count && variance > 1e-6; ++k) weights[k] -= lean / variance * nearness(k) * (firstDistance + k - first / near);
    }

    int most;
    std::vector<int32_t> first, count, centre;
    std::vector<double> weights;
};

template<class T>
double mixed(const PlaneView<T>& from, const Taps& xs, const Taps& ys, size_t x, size_t y, size_t element) {
    double sum = 0, weights = 0;
    for (int j = 0; j < ys.count[y]; ++j)
        for (int k = 0; k < xs.count[x]; ++k) {
            const size_t pixel = from.index(xs.first[x] + k, ys.first[y] + j);
            if (!from.valid.isValid(pixel)) continue;
            sum += xs.of(x)[k] * ys.of(y)[j] * static_cast<double>(from.pixels[pixel * static_cast<size_t>(from.elements) + element]);
            weights += xs.of(x)[k] * ys.of(y)[j];
        }
    return sum / weights;
}

// First along the rows, then along the columns. Where pixels are missing, the weight that is there is followed the same way.
template<class T>
void sample(const PlaneView<T>& from, const Taps& xs, const Taps& ys, const PlaneView<T>& to, const Taps* linearX, const Taps* linearY) {
    const bool whole = from.valid.allValid();
    const auto width = static_cast<size_t>(to.width), elements = static_cast<size_t>(from.elements), rowSize = width * elements;
    std::vector<double> sums(static_cast<size_t>(from.height) * rowSize), weights(whole ? 0 : static_cast<size_t>(from.height) * width);
    for (int32_t row = 0; row < from.height; ++row) {
        const T* pixels = from.row(row);
        double* sum = &sums[static_cast<size_t>(row) * rowSize];
        for (size_t x = 0; x < width; ++x) {
            const double* weight = xs.of(x);
            for (int k = 0; k < xs.count[x]; ++k) {
                const auto pixel = static_cast<size_t>(xs.first[x] + k);
                if (!whole) {
                    if (!from.isValid(static_cast<int32_t>(pixel), row)) continue;
                    weights[static_cast<size_t>(row) * width + x] += weight[k];
                }
                for (size_t e = 0; e < elements; ++e) sum[x * elements + e] += weight[k] * static_cast<double>(pixels[pixel * elements + e]);
            }
        }
    }

    std::vector<double> total(rowSize), weight(width, 1.0);
    for (int32_t row = 0; row < to.height; ++row) {
        const auto y = static_cast<size_t>(row);
        std::fill(total.begin(), total.end(), 0.0);
        if (!whole) std::fill(weight.begin(), weight.end(), 0.0);
        for (int k = 0; k < ys.count[y]; ++k) {
            const double by = ys.of(y)[k];
            const auto line = static_cast<size_t>(ys.first[y] + k);
            const double* sum = &sums[line * rowSize];
            for (size_t i = 0; i < rowSize; ++i) total[i] += by * sum[i];
            for (size_t x = 0; !whole && x < width; ++x) weight[x] += by * weights[line * width + x];
        }
        T* out = to.row(row);
        for (size_t x = 0; x < width; ++x) {
            const bool valid = whole || from.isValid(xs.centre[x], ys.centre[y]);
            to.valid.put(y * width + x, valid);
            // Weights below zero make nonsense of what is left around a hole.
            const bool again = valid && linearX && std::abs(weight[x] - 1) > 1e-9;
            for (size_t e = 0; e < elements; ++e)
                out[x * elements + e] = !valid ? T{} : again ? stored<T>(mixed(from, *linearX, *linearY, x, y, e)) : stored<T>(total[x * elements + e] / weight[x]);
        }
    }
}

}  // namespace

void samplePlane(const Plane& source, const SampleAxis& x, const SampleAxis& y, const Plane& target, bool cubic) {
    if (source.type != target.type) fail(E_INVALIDARG, "The planes differ in type.");
    const Taps linearX(x, target.width, source.width, false), linearY(y, target.height, source.height, false);
    if (!cubic) {
        visitPlane(target, [&](auto to) { sample(source.as<typename decltype(to)::Value>(), linearX, linearY, to, nullptr, nullptr); });
        return;
    }
    const Taps cubicX(x, target.width, source.width, true), cubicY(y, target.height, source.height, true);
    visitPlane(target, [&](auto to) { sample(source.as<typename decltype(to)::Value>(), cubicX, cubicY, to, &linearX, &linearY); });
}

}  // namespace vexa

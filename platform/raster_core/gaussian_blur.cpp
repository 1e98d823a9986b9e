#include "platform/raster_core/gaussian_blur.h"

#include "platform/raster_core/convert.h"

#include <cmath>

namespace vexa {
namespace {

// The pixels that bilinear sampling will look at.
std::vector<uint8_t> neededPixels(const Plane& source, SamplePlaces& places) {
    std::vector<uint8_t> needed(source.size());
    places.forEach(source, [&](const Place& place, int32_t, int32_t) {
        const int32_t x0 = std::max(place.x0, 0), y0 = std::max(place.y0, 0);
        for (int32_t y = y0; y <= std::min(y0 + 1, source.height - 1); ++y)
            for (int32_t x = x0; x <= std::min(x0 + 1, source.width - 1); ++x) {
                const size_t i = static_cast<size_t>(y) * static_cast<size_t>(source.width) + static_cast<size_t>(x);
                needed[i] = source.valid.isValid(i);
            }
    });
    return needed;
}

template<class T>
void blur(const PlaneView<T>& from, const PlaneView<T>& to, const std::vector<double>& acrossWeights, const std::vector<double>& downWeights,
          const std::vector<uint8_t>& needed) {
    const auto across = static_cast<int32_t>(acrossWeights.size() / 2), down = static_cast<int32_t>(downWeights.size() / 2);
    const auto width = static_cast<size_t>(from.width);
    std::vector<double> sum(width), weight(width);

    // Adds the valid pixels of one row, in columns `first` to before `last`.
    const auto addRow = [&](int32_t y, int32_t first, int32_t last, double share) {
        const size_t begin = from.index(0, y), end = begin + static_cast<size_t>(last);
        for (size_t i = from.valid.nextValid(begin + static_cast<size_t>(first)); i < end;) {
            const size_t runEnd = std::min(from.valid.nextInvalid(i), end);
            for (size_t x = i - begin; x < runEnd - begin; ++x) {
                sum[x] += share * static_cast<double>(from.pixels[begin + x]);
                weight[x] += share;
            }
            i = from.valid.nextValid(runEnd);
        }
    };

    for (int32_t y = 0; y < from.height; ++y) {
        const uint8_t* row = needed.data() + from.index(0, y);
        for (int32_t first = 0; first < from.width;) {
            // A run of columns that all contribute to some needed pixel.
            while (first < from.width && !row[first]) ++first;
            if (first == from.width) break;
            int32_t last = first;
            for (int32_t x = first; x < from.width && x <= last + 2 * across + 1; ++x)
                if (row[x]) last = x;
            const int32_t left = std::max(first - across, 0), right = std::min(last + across + 1, from.width);

            std::fill(sum.begin() + left, sum.begin() + right, 0.0);
            std::fill(weight.begin() + left, weight.begin() + right, 0.0);
            for (int32_t k = std::max(-down, -y); k <= std::min(down, from.height - 1 - y); ++k)
                addRow(y + k, left, right, downWeights[static_cast<size_t>(k + down)]);
            for (int32_t x = left; x < right; ++x)
                if (weight[static_cast<size_t>(x)] > 0) sum[static_cast<size_t>(x)] /= weight[static_cast<size_t>(x)];

            for (int32_t x = first; x <= last; ++x) {
                if (!row[x]) continue;
                double value = 0, share = 0;
                for (int32_t j = std::max(x - across, 0); j <= std::min(x + across, from.width - 1); ++j) {
                    if (!(weight[static_cast<size_t>(j)] > 0)) continue;
                    const double part = acrossWeights[static_cast<size_t>(j - x + across)];
                    value += part * sum[static_cast<size_t>(j)];
                    share += part;
                }
                // Half up, so that raising all values by a whole number raises the result by it: a constant -5 stays -5.
                to.at(x, y) = stored<T, Rounding::halfUp>(value / share);
                to.valid.set(to.index(x, y));
            }
            first = last + 1;
        }
    }
}

}  // namespace

std::vector<double> GaussianBlur::MakeWeights(double sigma, int32_t radius) {
    std::vector<double> weights(2 * static_cast<size_t>(radius) + 1, 1.0);
    for (int32_t k = 1; k <= radius; ++k)
        weights[static_cast<size_t>(radius - k)] = weights[static_cast<size_t>(radius + k)] = std::exp(-k * k / (2 * sigma * sigma));
    return weights;
}

bool GaussianBlur::Apply(const Plane& source, const Plane& target, double scaleX, double scaleY, SamplePlaces& places) const {
    scaleX = std::min(scaleX, maxScale);
    scaleY = std::min(scaleY, maxScale);
    const double tail = std::sqrt(-2 * std::log(tailLevel));
    const double sigmaX = sigmaPerScale * scaleX, sigmaY = sigmaPerScale * scaleY;
    const auto across = static_cast<int32_t>(sigmaX * tail), down = static_cast<int32_t>(sigmaY * tail);
    if ((scaleX < minScale && scaleY < minScale) || (across < 1 && down < 1)) return false;
    if (source.type > PT_F64) fail(E_FAIL, "Only pixels of one real number can be smoothed.");

    const auto needed = neededPixels(source, places);
    target.valid.clearAll();
    visitPlane(source, [&](auto from) {
        blur(from, target.as<typename decltype(from)::Value>(), MakeWeights(sigmaX, across), MakeWeights(sigmaY, down), needed);
    });
    return true;
}

}  // namespace vexa

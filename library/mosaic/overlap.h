// Combines overlapping pixels. An image's plane is merged into that of the whole mosaic: where the mosaic has no pixel
// yet, the image's is copied; where both have one, a rule combines them. The rule gets runs of such pixels, so that its
// loop is plain arithmetic.
#pragma once

#include "platform/raster_core/plane_view.h"

#include <cstdlib>
#include <cstring>

namespace vexa {

// Merges a plane into another from (x, y) on. `mergePixels(at, old, next, count)` combines a run of pixels that are valid in
// both planes and writes the result to `old`. `index` is the index of the first pixel in `target`; `count` is the number
// of elements.
template<class T, class Both>
void mergePlane(const PlaneView<T>& source, const PlaneView<T>& target, int32_t x, int32_t y, Both&& mergePixels) {
    const auto elements = static_cast<size_t>(target.elements), width = static_cast<size_t>(source.width);
    for (int32_t row = 0; row < source.height; ++row) {
        const size_t from = source.index(0, row), to = target.index(x, y + row);
        source.mask.forEachRun(true, from, from + width, [&](size_t first, size_t last) {
            const size_t begin = first - from + to, end = last - from + to;
            const T* next = source.pixels + first * elements;
            for (size_t index = begin; index < end;) {
                const size_t hole = target.mask.nextInvalid(index, end), known = target.mask.nextValid(hole, end);
                if (index < hole) mergePixels(index, target.pixels + index * elements, next, (hole - index) * elements);
                next += (hole - index) * elements;
                std::memcpy(target.pixels + hole * elements, next, (known - hole) * elements * sizeof(T));
                next += (known - hole) * elements;
                index = known;
            }
            target.mask.fill(begin, end - begin, true);
        });
    }
}

// Integers are added in 64 bits, where no sum of two pixels overflows.
template<class T> using Wide = std::conditional_t<std::is_integral_v<T>, int64_t, double>;

// The sum of two pixels, clamped to the range of the pixel type.
template<class T> T clampedSum(T old, T next, const ValueRange& range) {
    const Wide<T> sum = static_cast<Wide<T>>(old) + static_cast<Wide<T>>(next);
    if constexpr (std::is_integral_v<T>)
        return static_cast<T>(
            std::clamp(sum, static_cast<int64_t>(range.minimum), static_cast<int64_t>(range.maximum)));
    else return static_cast<T>(sum);
}

// The mean of `count` pixels and one more; integers lose their fraction each time.
template<class T> T meanWith(T old, T next, uint16_t count) {
    return static_cast<T>((static_cast<Wide<T>>(old) * count + static_cast<Wide<T>>(next)) / (count + 1));
}
// Further pixels get the weight of the last that was counted. With more, remainders wouldn't fit into 16 bits, nor the
// sums of 16-bit pixels into 32.
constexpr uint16_t mostCounted = 32766;

// The running mean of many images. `remainder` keeps the remainder of the division for integers, and is 0 before the first
// image. Without it the mean would get darker with each image.
template<class T> T meanWith(T old, T next, uint16_t count, int16_t& remainder) {
    if constexpr (std::is_floating_point_v<T>) {
        return meanWith(old, next, count);
    } else {
        using Sum = std::conditional_t<sizeof(T) < 4, int32_t, int64_t>;
        const Sum sum = static_cast<Sum>(old) * count + remainder + static_cast<Sum>(next), all = count + 1;
        remainder = static_cast<int16_t>(sum % all);
        return static_cast<T>(sum / all);
    }
}
// Rounds the mean of `count` pixels to the nearest integer.
template<class T> T roundedMean(T mean, int16_t rest, uint16_t count) {
    return 2 * std::abs(rest) < count ? mean : static_cast<T>(rest > 0 ? mean + 1 : mean - 1);
}

// Interpolates from `old` (weight 0) to `next` (weight 1). Equal pixels stay exactly as they are.
template<class T> T blended(T old, T next, double weight) {
    const auto from = static_cast<double>(old);
    return weight >= 1 ? next : static_cast<T>(from + (static_cast<double>(next) - from) * weight);
}

}  // namespace vexa

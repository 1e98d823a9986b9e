// What becomes of pixels that lie over each other. An image's plane is merged into that of the whole: where the whole has no
// pixel yet, the image's is taken as it is; where both have one, a rule makes one of them. A rule sees runs of such pixels,
// so that its loop is plain arithmetic.
#pragma once

#include "platform/raster_core/plane_view.h"

#include <cstdlib>
#include <cstring>

namespace vexa {

// Merges a plane into another from (x, y) on. `both(at, old, next, count)` gets pixels that are valid in both: the first
// one's number in `target`, and so many elements of each; it changes the old ones.
template<class T, class Both>
void mergePlane(const PlaneView<T>& source, const PlaneView<T>& target, int32_t x, int32_t y, Both&& both) {
    const auto each = static_cast<size_t>(target.elements), width = static_cast<size_t>(source.width);
    for (int32_t row = 0; row < source.height; ++row) {
        const size_t from = source.index(0, row), to = target.index(x, y + row);
        source.valid.forEachRun(true, from, from + width, [&](size_t first, size_t last) {
            const size_t begin = first - from + to, end = last - from + to;
            const T* next = source.pixels + first * each;
            for (size_t at = begin; at < end;) {
                const size_t hole = target.valid.nextInvalid(at, end), known = target.valid.nextValid(hole, end);
                if (at < hole) both(at, target.pixels + at * each, next, (hole - at) * each);
                next += (hole - at) * each;
                std::memcpy(target.pixels + hole * each, next, (known - hole) * each * sizeof(T));
                next += (known - hole) * each;
                at = known;
            }
            target.valid.fill(begin, end - begin, true);
        });
    }
}

// Whole numbers are added in 64 bits, which no pixel passes.
template<class T> using Wide = std::conditional_t<std::is_integral_v<T>, int64_t, double>;

// A sum that passes the greatest value of the pixel type stays there.
template<class T> T summed(T old, T next, const ValueRange& range) {
    const Wide<T> sum = static_cast<Wide<T>>(old) + static_cast<Wide<T>>(next);
    if constexpr (std::is_integral_v<T>)
        return static_cast<T>(std::clamp(sum, static_cast<int64_t>(range.least), static_cast<int64_t>(range.greatest)));
    else return static_cast<T>(sum);
}

// The mean of `count` pixels and one more; whole numbers lose their fraction each time.
template<class T> T meanWith(T old, T next, uint8_t count) {
    return static_cast<T>((static_cast<Wide<T>>(old) * count + static_cast<Wide<T>>(next)) / (count + 1));
}
constexpr uint8_t mostCounted = 254;  // further pixels weigh as much as the one after these

// The same for many images: `rest` is what the division of the sum leaves of whole numbers, 0 before the first one. Without
// it they would get darker with each image.
template<class T> T meanWith(T old, T next, uint8_t count, int16_t& rest) {
    if constexpr (std::is_floating_point_v<T>) {
        return meanWith(old, next, count);
    } else {
        using Sum = std::conditional_t<sizeof(T) < 4, int32_t, int64_t>;
        const Sum sum = static_cast<Sum>(old) * count + rest + static_cast<Sum>(next), all = count + 1;
        rest = static_cast<int16_t>(sum % all);
        return static_cast<T>(sum / all);
    }
}
// The mean of `count` pixels to the nearest whole number.
template<class T> T rounded(T mean, int16_t rest, uint8_t count) {
    return 2 * std::abs(rest) < count ? mean : static_cast<T>(rest > 0 ? mean + 1 : mean - 1);
}

// From the old pixel at weight 0 to the next one at 1. Equal pixels stay exactly what they are.
template<class T> T blended(T old, T next, double weight) {
    const auto from = static_cast<double>(old);
    return weight >= 1 ? next : static_cast<T>(from + (static_cast<double>(next) - from) * weight);
}

}  // namespace vexa

// Converts a corrected value back into a pixel: clamped to the range, in the pixel type, and never equal to the NoData
// value. As NoData is mostly 0 or 255, corrected pixels often meet it; they move by one level then.
#pragma once

#include "platform/raster_core/nodata.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>
#include <optional>
#include <type_traits>

namespace vexa {

inline double clampedTo(const ValueRange& range, double value) {  // not-a-number becomes the least value
    return value > range.minimum ? (value < range.maximum ? value : range.maximum) : range.minimum;
}
template<class T> constexpr ValueRange allOf() {
    return {static_cast<double>(std::numeric_limits<T>::lowest()), static_cast<double>(std::numeric_limits<T>::max())};
}

template<class T> class CorrectedValue {
public:
    CorrectedValue(const ValueRange& range, std::optional<double> noData) {
        const ValueRange all = allOf<T>();
        range_ = {clampedTo(all, range.minimum), clampedTo(all, range.maximum)};
        if (!noData || *noData != clampedTo(all, *noData) || static_cast<double>(static_cast<T>(*noData)) != *noData)
            return;
        hasHole_ = true;
        hole_ = static_cast<T>(*noData);
        besideHole_ = neighbouringValue(hole_, range_.minimum);
    }
    T operator()(double value) const { return converted(value, range_.minimum, range_.maximum, lastDigits); }
    T operator()(float value) const {  // single precision processes twice as many pixels per vector instruction
        if constexpr (sizeof(T) > 2) return (*this)(static_cast<double>(value));
        else
            return converted(value, static_cast<float>(range_.minimum), static_cast<float>(range_.maximum),
                             static_cast<float>(lastDigits));
    }

private:
    template<class Real> T converted(Real value, Real least, Real greatest, Real lastDigits) const {
        const Real kept = value > least ? (value < greatest ? value : greatest) : least;
        T made;
        if constexpr (std::is_floating_point_v<T>) made = static_cast<T>(kept);
        // Fractions are truncated. The small offset keeps whole numbers whose last digits differ between blocks.
        else made = static_cast<T>(static_cast<Whole>(kept < 0 ? kept - lastDigits : kept + lastDigits));
        return hasHole_ && made == hole_ ? besideHole_ : made;
    }
    // Vector instructions exist for conversions into these types only.
    using Whole = std::conditional_t<(sizeof(T) < 4), int32_t, int64_t>;
    static constexpr double lastDigits = 1.0 / 256;
    ValueRange range_{};
    bool hasHole_ = false;
    T hole_{}, besideHole_{};
};

}  // namespace vexa

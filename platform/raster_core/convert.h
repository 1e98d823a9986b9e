// Converts numbers between pixel types by the same rules everywhere: values out of range become the nearest value of
// the type, not-a-number becomes 0 in integers, and fractions are rounded to the nearest integer, halves away from
// zero, unless the caller chooses otherwise. Floats keep infinities and not-a-number.
#pragma once

#include "platform/raster_core/plane_view.h"

#include <cmath>
#include <limits>

namespace vexa {

enum class Rounding {
    nearest,  // halves away from zero
    halfUp,   // floor(v + 0.5): adding an integer to the input adds it to the result
    cut,      // towards zero
};

template<class To, Rounding rounding = Rounding::nearest, class From> std::remove_cvref_t<To> pixelValue(From value) {
    using T = std::remove_cvref_t<To>;
    using Limits = std::numeric_limits<T>;
    if constexpr (std::is_same_v<T, From> || std::is_floating_point_v<T>) {
        return static_cast<T>(value);
    } else if constexpr (std::is_integral_v<From>) {
        const auto wide = static_cast<int64_t>(value);
        return static_cast<T>(std::clamp<int64_t>(wide, Limits::min(), Limits::max()));
    } else {
        const double v = static_cast<double>(value);
        const double wholeValue = rounding == Rounding::cut      ? v
                                  : rounding == Rounding::halfUp ? std::floor(v + 0.5)
                                                                 : v + std::copysign(0.5, v);
        // The order of the comparisons matters: not-a-number fails the first one, so that only numbers in range are
        // converted.
        const double clamped = wholeValue > Limits::min() ? (wholeValue < Limits::max() ? wholeValue : Limits::max())
                                                          : (wholeValue <= Limits::min() ? Limits::min() : 0);
        return static_cast<T>(clamped);
    }
}

// Copies pixels and validity to a plane of the same size and element count, converting the type. In integer planes,
// not-a-number pixels become invalid, as they couldn't be told from zeros.
void convertPlane(const Plane& source, const Plane& target, Rounding rounding = Rounding::nearest);

// The absolute values and the phases (in radians) of complex pixels.
void ComputeAmplitude(const void* pixels, double* amplitudes, rstPixelType type, size_t count);
void ComputePhase(const void* pixels, double* phases, rstPixelType type, size_t count);

}  // namespace vexa

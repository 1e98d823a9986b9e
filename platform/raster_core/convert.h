// From one number type to another, the same everywhere: what is out of range becomes the nearest value of the type,
// not-a- number becomes 0 in integers, and fractions are rounded as the caller says (to the nearest, halves away from
// zero, unless something else is asked for). Floats keep infinities and NaN.
#pragma once

#include "platform/raster_core/plane_view.h"

#include <cmath>
#include <limits>

namespace vexa {

enum class Rounding {
    nearest,  // halves away from zero
    halfUp,   // floor(v + 0.5): a whole shift of the values shifts the results
    cut,      // towards zero
};

template<class To, Rounding rounding = Rounding::nearest, class From> std::remove_cvref_t<To> stored(From value) {
    using T = std::remove_cvref_t<To>;
    using Limits = std::numeric_limits<T>;
    if constexpr (std::is_same_v<T, From> || std::is_floating_point_v<T>) {
        return static_cast<T>(value);
    } else if constexpr (std::is_integral_v<From>) {
        const auto wide = static_cast<int64_t>(value);
        return static_cast<T>(std::clamp<int64_t>(wide, Limits::min(), Limits::max()));
    } else {
        const double v = static_cast<double>(value);
        const double whole = rounding == Rounding::cut      ? v
                             : rounding == Rounding::halfUp ? std::floor(v + 0.5)
                                                            : v + std::copysign(0.5, v);
        // Written so that NaN fails the first test and every conversion below is of a number in range.
        const double clamped = whole > Limits::min() ? (whole < Limits::max() ? whole : Limits::max())
                                                     : (whole <= Limits::min() ? Limits::min() : 0);
        return static_cast<T>(clamped);
    }
}

// Fills `target` with the pixels and the validity of `source`, which has the same size and element count. Pixels that are
// not-a-number become invalid among integers, where nothing would tell them from others.
void convertPlane(const Plane& source, const Plane& target, Rounding rounding = Rounding::nearest);

// The moduli and the arguments (in radians) of complex pixels.
void ComputeAmplitude(const void* pixels, double* amplitudes, rstPixelType type, size_t count);
void ComputePhase(const void* pixels, double* phases, rstPixelType type, size_t count);

}  // namespace vexa

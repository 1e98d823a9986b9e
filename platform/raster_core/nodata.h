// Handles NoData values. A value that the pixel type can't represent has no effect, and not-a-number matches itself.
// With 32-bit float pixels, the value is rounded to 32 bits before the comparison, since files give it with more
// digits. With 64-bit ones, both the value and the rounded one match: rasters that were converted from 32 bits still
// have the rounded one, while their header gives fewer digits.
#pragma once

#include "platform/com/variant.h"
#include "platform/raster_core/plane_view.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>
#include <span>
#include <type_traits>

namespace vexa {

// Makes pixels invalid that equal the value. Never makes pixels valid.
void maskNoData(const Plane& plane, double noData);
// Makes pixels valid that equal the value.
void unmaskNoData(const Plane& plane, double noData);
// The value as a 32-bit float, if one is that close.
double roundedTo32Bits(double value);
// Changes valid pixels that happen to equal the NoData value to a neighbouring value. Otherwise they would be lost in a
// file.
void stepAside(const Plane& plane, double noData);
// The neighbouring value: closer to 0, but for 0 itself above it. The difference is large enough for floats that other
// programs compare with a tolerance.
template<class T> T neighbouringValue(T noData, double least = static_cast<double>(std::numeric_limits<T>::lowest())) {
    const auto value = static_cast<double>(noData);
    const double step = std::is_floating_point_v<T> ? std::max(std::abs(value), 1.0) * 1e-6 : 1;
    return static_cast<T>(value > std::max(least, 0.0) ? value - step : value + step);
}

// Sets all pixels to a value; validity is unchanged. False, with nothing written, when the type can't represent the
// value.
bool fillPlane(const Plane& plane, double value);
// Sets only invalid pixels, for files that mark them by their value alone.
bool fillInvalid(const Plane& plane, double value);

// The NoData value of one plane. `noData` is a single value for all planes or an array. Empty when the plane has none.
std::optional<double> noDataOf(const VARIANT& noData, int32_t plane);
// The inverse: a single value for one band, an array for several, with not-a-number for bands without a value.
Variant noDataOfAll(std::span<const std::optional<double>> bands);
bool sameNoData(std::optional<double> a, std::optional<double> b);  // not-a-number equals itself

}  // namespace vexa

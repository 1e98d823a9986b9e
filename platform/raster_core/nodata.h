// Pixels that a value marks as holding no data. A value that the pixel type can't hold marks none; not-a-number marks
// itself; a 32-bit float is compared with the value as a 32-bit float, since files give it with more digits.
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

// Clears the validity of the pixels that equal the value; sets none.
void maskNoData(const Plane& plane, double noData);
// The other way: pixels that equal the value are valid.
void unmaskNoData(const Plane& plane, double noData);
// Valid pixels that have the value by chance take the one beside it, as a file would lose them.
void stepAside(const Plane& plane, double noData);
// Which that is: nearer to 0, but 0 itself never becomes less than nothing. Floats go as far as programs that compare them
// loosely can tell.
template<class T> T beside(T noData, double least = static_cast<double>(std::numeric_limits<T>::lowest())) {
    const auto value = static_cast<double>(noData);
    const double step = std::is_floating_point_v<T> ? std::max(std::abs(value), 1.0) * 1e-6 : 1;
    return static_cast<T>(value > std::max(least, 0.0) ? value - step : value + step);
}

// Fills a plane's pixels, not its mask. False when the type can't hold the value, and nothing is written.
bool fillPlane(const Plane& plane, double value);
// The same for the invalid pixels alone, as files want them that know no other way to mark them.
bool fillInvalid(const Plane& plane, double value);

// The NoData value of a plane out of one value for all planes or an array of them; none when there is none for it.
std::optional<double> noDataOf(const VARIANT& noData, int32_t plane);
// The other way: one value for one band; for several a list, with not-a-number for those that have none.
Variant noDataOfAll(std::span<const std::optional<double>> bands);
bool sameNoData(std::optional<double> a, std::optional<double> b);  // not-a-number is the same as itself

}  // namespace vexa

// Recognises datasets that wait for their first raster. They have one cell, with an origin and a size that no real
// raster has.
#pragma once

#include <cmath>

namespace vexa::empty_raster {

inline constexpr double left = 41, top = 31, cellSize = 10600614;

inline bool isSame(double a, double b) { return std::abs(a - b) <= 1e-5; }

inline bool hasOrigin(double x, double y) {
    constexpr double other = 10920808;  // in old files
    return (isSame(x, left) && isSame(y, top)) || (isSame(x, other) && isSame(y, other));
}
inline bool hasCellSize(double width, double height) {
    return !(width > 0 && height > 0) || (isSame(width, cellSize) && isSame(height, cellSize));
}

}  // namespace vexa::empty_raster

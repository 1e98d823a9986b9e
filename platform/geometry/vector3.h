// Vector arithmetic in three dimensions, for geocentric points and the vectors between them.
#pragma once

#include <array>
#include <cmath>

namespace vexa {

using Vector3 = std::array<double, 3>;

inline double dot(const Vector3& a, const Vector3& b) { return a[0] * b[0] + a[1] * b[1] + a[2] * b[2]; }
inline Vector3 plus(const Vector3& a, const Vector3& b) { return {a[0] + b[0], a[1] + b[1], a[2] + b[2]}; }
inline Vector3 minus(const Vector3& a, const Vector3& b) { return {a[0] - b[0], a[1] - b[1], a[2] - b[2]}; }
inline Vector3 scaled(const Vector3& a, double by) { return {a[0] * by, a[1] * by, a[2] * by}; }
// Perpendicular to both, by the right-hand rule: {1, 0, 0} and {0, 1, 0} give {0, 0, 1}. Swapping
// the arguments reverses the sign.
inline Vector3 cross(const Vector3& a, const Vector3& b) {
    return {a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]};
}
inline double lengthOf(const Vector3& a) { return std::sqrt(dot(a, a)); }
// The vector must not have length 0, which would yield NaN. {3, 0, 4} has length 5 and becomes
// {0.6, 0, 0.8}.
inline Vector3 unit(const Vector3& a) { return scaled(a, 1 / lengthOf(a)); }

}  // namespace vexa

/*
 * Converts rotations between angles in degrees, quaternions and 3 by 3 matrices stored row by row.
 * Angles become a quaternion by chaining three single-axis turns with turnedFurther. attitudeOf
 * and matrixOf allow for the quaternion's length, so a sum of quaternions can go in without being
 * normalised. localAxes supplies the frame of a place, to which such rotations can be related.
 */
#include "sensor/camera/attitude.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace vexa {
namespace {

constexpr double degree = std::numbers::pi / 180;

double squareOf(const Quaternion& q) { return q[0] * q[0] + q[1] * q[1] + q[2] * q[2] + q[3] * q[3]; }

}  // namespace

// The Hamilton product a times b with the scalar part last. Swapping the arguments gives another
// rotation. Unit quaternions give a unit quaternion.
Quaternion turnedFurther(const Quaternion& a, const Quaternion& b) {
    return {
        a[3] * b[0] + a[0] * b[3] + a[1] * b[2] - a[2] * b[1], a[3] * b[1] - a[0] * b[2] + a[1] * b[3] + a[2] * b[0],
        a[3] * b[2] + a[0] * b[1] - a[1] * b[0] + a[2] * b[3], a[3] * b[3] - a[0] * b[0] - a[1] * b[1] - a[2] * b[2]};
}

Quaternion quaternionOf(const Attitude& attitude) {
    const auto about = [](size_t axis, double angle) {
        // Half the angle goes in: a yaw of 90 gives z = w = 0.707.
        Quaternion q{0, 0, 0, std::cos(angle * degree / 2)};
        q[axis] = std::sin(angle * degree / 2);
        return q;
    };
    Quaternion q =
        turnedFurther(turnedFurther(about(2, attitude.yaw), about(1, attitude.pitch)), about(0, attitude.roll));
    // A rotation has two quaternions of opposite sign: w >= 0 picks one, so that 230 degrees always become -130.
    if (q[3] < 0)
        for (double& part : q) part = 0 - part;
    return q;
}

Attitude attitudeOf(const Quaternion& q) {
    const auto& [x, y, z, w] = q;
    // `up` is the sine of the pitch times `square`. For a sine of 0.5 the pitch is 2 *
    // atan(sqrt(1.5 / 0.5)) - 90 = 30. The max keeps rounding from putting a negative number under
    // a root when the pitch is close to 90 or -90.
    const double square = squareOf(q), up = 2 * (w * y - x * z);
    return {std::atan2(2 * (w * x + y * z), square - 2 * (x * x + y * y)) / degree,
            2 * std::atan2(std::sqrt(std::max(square + up, 0.0)), std::sqrt(std::max(square - up, 0.0))) / degree - 90,
            std::atan2(2 * (w * z + x * y), square - 2 * (y * y + z * z)) / degree};
}

Rotation matrixOf(const Quaternion& q) {
    const auto& [x, y, z, w] = q;
    const double by = 2 / squareOf(q);
    return {1 - by * (y * y + z * z), by * (x * y - w * z),     by * (x * z + w * y),
            by * (x * y + w * z),     1 - by * (x * x + z * z), by * (y * z - w * x),
            by * (x * z - w * y),     by * (y * z + w * x),     1 - by * (x * x + y * y)};
}

// Each candidate row is the quaternion times four times one of its components. The row of the largest component is
// used, since it loses no digits.
Quaternion quaternionOf(const Rotation& m) {
    const Quaternion rows[] = {{1 + m[0] - m[4] - m[8], m[1] + m[3], m[2] + m[6], m[7] - m[5]},
                               {m[1] + m[3], 1 - m[0] + m[4] - m[8], m[5] + m[7], m[2] - m[6]},
                               {m[2] + m[6], m[5] + m[7], 1 - m[0] - m[4] + m[8], m[3] - m[1]},
                               {m[7] - m[5], m[2] - m[6], m[3] - m[1], 1 + m[0] + m[4] + m[8]}};
    // The longest row belongs to the largest component. The identity gives (0, 0, 0, 4) as its
    // last row and zeros elsewhere, hence (0, 0, 0, 1). The chosen component comes out positive,
    // so w can be negative here.
    Quaternion q = *std::max_element(std::begin(rows), std::end(rows), [](const Quaternion& a, const Quaternion& b) {
        return squareOf(a) < squareOf(b);
    });
    const double length = std::sqrt(squareOf(q));
    for (double& part : q) part /= length;
    return q;
}

Rotation localAxes(const Geocentric& place) {
    const Geodetic at = toGeodetic(place);
    const double sl = std::sin(at.longitude * degree), cl = std::cos(at.longitude * degree),
                 sp = std::sin(at.latitude * degree), cp = std::cos(at.latitude * degree);
    // The columns are north, east and down. At latitude and longitude 0 they are (0, 0, 1), (0, 1,
    // 0) and (-1, 0, 0).
    return {-sp * cl, -sl, -cp * cl, -sp * sl, cl, -cp * sl, cp, 0, -sp};
}

}  // namespace vexa

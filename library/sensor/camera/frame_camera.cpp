/*
 * Computes where the ray through a film point meets a horizontal plane and which film point shows
 * a place. A row's time gives a pose through poseAt, and groundAt and filmOf work with that pose
 * in opposite directions. Both expect film points relative to the principal point and free of
 * distortion, so withoutLens comes before the one and withLens after the other.
 */
#include "sensor/camera/frame_camera.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

namespace vexa {
namespace {

constexpr double degree = std::numbers::pi / 180;
constexpr double tiny = std::numeric_limits<double>::epsilon();

// Rounding can leave a matrix element just above 1, for which asin would return NaN.
double arcsine(double value) { return std::asin(std::clamp(value, -1.0, 1.0)); }

}  // namespace

// With kappa = 90, the other angles 0 and clockwise set, the result is {0, 1, 0, -1, 0, 0, 0, 0,
// 1}: the film's x axis lies along the ground's y.
Rotation rotationOf(double omega, double phi, double kappa, bool clockwise) {
    const double s = clockwise ? 1 : -1;
    const double so = std::sin(omega * degree), co = std::cos(omega * degree), sp = std::sin(phi * degree),
                 cp = std::cos(phi * degree), sk = std::sin(kappa * degree), ck = std::cos(kappa * degree);
    return {cp * ck,
            so * sp * ck + s * sk * co,
            so * sk - s * ck * sp * co,
            -s * sk * cp,
            co * ck - s * sk * sp * so,
            sp * sk * co + s * ck * so,
            s * sp,
            -s * cp * so,
            co * cp};
}

// Phi comes back between -90 and 90 degrees. At either end m[7] and m[8] vanish, and omega and
// kappa can no longer be told apart.
OrientationAngles anglesOf(const Rotation& m, bool clockwise) {
    const double s = clockwise ? 1 : -1;
    return {std::atan2(-s * m[7], m[8]) / degree, arcsine(s * m[6]) / degree, std::atan2(-s * m[3], m[0]) / degree};
}

FrameCamera::Pose FrameCamera::poseAt(double time) const {
    if (!shutter || time == 0) return {position, rotation};
    const auto& rate = shutter->rates;
    // These angles turn in another order than omega, phi and kappa, and the rates apply to them.
    // The matrix returned below must match this decomposition, so that zero rates give the old
    // rotation again.
    const double a = std::atan2(-rotation[6], rotation[8]) + time * rate[3], b = -arcsine(rotation[7]) + time * rate[4],
                 c = std::atan2(rotation[1], rotation[4]) + time * rate[5];
    const double ca = std::cos(a), sa = std::sin(a), cb = std::cos(b), sb = std::sin(b), cc = std::cos(c),
                 sc = std::sin(c);
    return {{position[0] + time * rate[0], position[1] + time * rate[1], position[2] + time * rate[2]},
            {cc * ca - sb * sa * sc, sc * cb, sb * ca * sc + cc * sa, -ca * sc - sb * sa * cc, cc * cb,
             sb * ca * cc - sc * sa, -sa * cb, -sb, cb * ca}};
}

Coord FrameCamera::withoutLens(Coord film) const {
    const Coord from{film.x - principalPoint.x, film.y - principalPoint.y};
    return lens ? lens->undistorted(from) : from;
}
Coord FrameCamera::withLens(Coord film) const {
    const Coord bent = lens ? lens->distorted(film) : film;
    return {bent.x + principalPoint.x, bent.y + principalPoint.y};
}

double FrameCamera::atmosphereAt(Coord film) const {
    if (!atmosphere) return 1;
    // At 1800 m over ground at 300 m, height is 1.5 and ground 0.3. Then bend is about -1.76e-5
    // and curve 1.18e-4, so the two pull in opposite directions.
    const double kilometres = atmosphere->unit / 1000, ground = atmosphere->groundHeight * kilometres,
                 height = (position[2] - atmosphere->groundHeight) * kilometres;
    const double bend = -((12.7 - 0.95 * ground) * height - (0.49 - 0.045 * ground) * height * height) / 1e6;
    const double curve = height / (2 * atmosphere->earthRadius / 1000);
    return (film.x * film.x + film.y * film.y) * (curve + bend) / (focalLength * focalLength) + bend + 1;
}

Vector3 FrameCamera::directionOf(const Pose& pose, Coord film) const {
    const Rotation& m = pose.rotation;
    const double depth = polarity * focalLength;
    return {m[0] * film.x + m[3] * film.y + m[6] * depth, m[1] * film.x + m[4] * film.y + m[7] * depth,
            m[2] * film.x + m[5] * film.y + m[8] * depth};
}

std::optional<Coord> FrameCamera::groundAt(const Pose& pose, Coord film, double height) const {
    const Vector3 ray = directionOf(pose, film);
    const double down = height - pose.position[2];
    // Written with negations so that NaN is refused too.
    if (!(std::fabs(ray[2]) > tiny) || !(ray[2] * down >= 0)) return std::nullopt;
    const double scale = down / ray[2];
    return Coord{pose.position[0] + scale * ray[0], pose.position[1] + scale * ray[1]};
}

std::optional<Coord> FrameCamera::filmOf(const Pose& pose, const Vector3& place) const {
    const Vector3 d{place[0] - pose.position[0], place[1] - pose.position[1], place[2] - pose.position[2]};
    // The camera's own place has no direction and counts as the principal point.
    if (std::fabs(d[0]) < tiny && std::fabs(d[1]) < tiny && std::fabs(d[2]) < tiny) return Coord{0, 0};
    const Rotation& m = pose.rotation;
    const double depth = m[6] * d[0] + m[7] * d[1] + m[8] * d[2];
    if (!(std::fabs(depth) > tiny) || !(depth * polarity > 0)) return std::nullopt;
    const double scale = polarity * focalLength / depth;
    return Coord{scale * (m[0] * d[0] + m[1] * d[1] + m[2] * d[2]), scale * (m[3] * d[0] + m[4] * d[1] + m[5] * d[2])};
}

}  // namespace vexa

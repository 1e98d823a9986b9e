// The model of a pushbroom scanner on a satellite. Each line has its own time, position and attitude. Rays are
// corrected for the aberration of light and for atmospheric refraction before they meet the ground. The way back
// searches for the line that sees a place (secant method).
//
// The origin of image points is the centre of the first pixel; x is the sample, y the negated line. Places are in
// degrees of WGS 84 with ellipsoidal heights. Longitudes stay together across 180 degrees.
#pragma once

#include "platform/geometry/vector3.h"
#include "xform/rpc_model.h"

#include <optional>

namespace vexa {

using Quaternion = std::array<double, 4>;  // x, y, z, w

// The metadata of a scene. Numbers that aren't known are -1.
struct PushbroomScene {
    int32_t rows = -1, columns = -1;
    double firstLineTime = -1, lineRate = -1;  // the rate is in lines per unit of time
    // Up to three pairs of a line and its measured time. If there are any, they are used instead of the rate.
    int32_t lineTimeCount = 0;
    double lineTimeBase = 0;
    std::array<double, 6> lineTimes{};
    // State vectors with equal time steps: geocentric positions and velocities, and quaternions that rotate the
    // satellite's axes into geocentric ones.
    double orbitStart = -1, orbitStep = -1, attitudeStart = -1, attitudeStep = -1;
    std::vector<double> positions, velocities, attitudes;
    // The detectors form a line in the focal plane. Alignment and offset lead from the sensor's axes to those of the
    // satellite.
    double focalLength = -1, pixelSize = -1, offsetX = 0, offsetY = 0, rotation = 0;
    Vector3 alignmentOffset{};
    Quaternion alignment{0, 0, 0, 1};

    bool isDescribed() const { return !positions.empty() && !attitudes.empty(); }
};

struct ScenePolynomials {
    RpcModel toImage;
    RpcModel toMap;  // fitted with ground and image exchanged: its "longitude" is the sample, its "latitude" the line
};

class Pushbroom {
public:
    explicit Pushbroom(const PushbroomScene& scene);  // raises E_INVALIDARG for impossible values

    // Empty where the ray doesn't meet the ground or nothing is known of the flight at that time.
    std::optional<Coord> toGround(Coord image, double height) const;
    std::optional<Coord> toImage(const WKSPointZ& place) const;

    struct Pairs {
        std::vector<WKSPointZ> ground;
        std::vector<Coord> image;
    };
    Pairs pairs(double minHeight, double maxHeight) const;  // a grid over the image at five heights
    ScenePolynomials fit(const Pairs& pairs) const;

private:
    struct Moment {
        Vector3 position, velocity;
        Quaternion attitude;
    };
    double timeOf(double line) const;
    double lineOf(double time) const;
    Moment momentAt(double time) const;

    PushbroomScene scene_;
    // Time per line before and after the break between the measured line times.
    double breakLine_ = 0, breakTime_ = 0, timeBefore_ = 0, timeAfter_ = 0;
    double start_ = 0, end_ = 0;  // period for which orbit and attitude are known
    double longitude_ = 0;        // longitude in the middle of the scene
    // The first line's ground, and the direction to that of the last line; for the first guess of the search.
    Vector3 top_{}, downDirection_{};
};

}  // namespace vexa

// The model of a scanner that takes one line after the other while it flies: each line has its own time, place and attitude.
// A ray of such a line is followed to the ground, as light goes: it leans with the speed of the satellite, and bends in the air.
// The way back searches for the line that sees a place.
//
// Image points count in samples to the right and lines down, from the centre of the first pixel: x is the sample, y the negated
// line. Map points are in degrees of WGS 84, with heights above its ellipsoid. Longitudes stay together across 180 degrees.
#pragma once

#include "platform/geometry/vector3.h"
#include "xform/rpc_model.h"

#include <optional>

namespace vexa {

using Quaternion = std::array<double, 4>;  // x, y, z, w

// What is known of the sensor and its flight. -1 says that a number isn't known.
struct PushbroomScene {
    int32_t rows = -1, columns = -1;
    double firstLineTime = -1, lineRate = -1;  // lines in a unit of time
    // Measured times of up to three lines, in pairs, which then count instead of the rate.
    int32_t lineTimeCount = 0;
    double lineTimeBase = 0;
    std::array<double, 6> lineTimes{};
    // Samples at even steps: places and speeds from the earth's centre, and the turns that bring the satellite's axes there.
    double orbitStart = -1, orbitStep = -1, attitudeStart = -1, attitudeStep = -1;
    std::vector<double> positions, velocities, attitudes;
    // The detectors stand in a row at the focal length; the turn and the shift lead from there to the satellite's axes.
    double focalLength = -1, pixelSize = -1, offsetX = 0, offsetY = 0, rotation = 0;
    Vector3 alignmentOffset{};
    Quaternion alignment{0, 0, 0, 1};

    bool isDescribed() const { return !positions.empty() && !attitudes.empty(); }
};

struct ScenePolynomials {
    RpcModel toImage;
    RpcModel toMap;  // with places and image points exchanged: its longitude is the sample, its latitude the line
};

class Pushbroom {
public:
    explicit Pushbroom(const PushbroomScene& scene);  // raises E_INVALIDARG for one that can't be

    // None where no ray meets the ground, and where orbit and attitude aren't known.
    std::optional<Coord> toGround(Coord image, double height) const;
    std::optional<Coord> toImage(const WKSPointZ& place) const;

    struct Pairs {
        std::vector<WKSPointZ> ground;
        std::vector<Coord> image;
    };
    Pairs pairs(double lowest, double highest) const;  // all over the image, at five heights
    ScenePolynomials fit(const Pairs& pairs) const;

private:
    struct Moment {
        Vector3 position, velocity;
        Quaternion attitude;
    };
    double timeOf(double line) const;
    double lineOf(double time) const;
    Moment at(double time) const;

    PushbroomScene scene_;
    double breakLine_ = 0, breakTime_ = 0, before_ = 0, after_ = 0;  // time a line, before and after the break
    double start_ = 0, end_ = 0;                                     // of what is known of the flight
    double longitude_ = 0;                                           // in the middle of the scene
    Vector3 top_{}, down_{};  // from the first line's ground to that of the last: a first guess
};

}  // namespace vexa

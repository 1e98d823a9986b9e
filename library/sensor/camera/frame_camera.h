// A camera that takes its picture through one point: where a ray of light through the film meets the ground, and where a place
// on the ground shows up on the film. Its rows may be taken one after the other while the camera moves (rolling shutter).
//
// Film coordinates are those that the interior orientation makes of pixels, object coordinates are metres (or map units) in a
// frame whose z points up. The camera changes nothing of itself while points are moved: any number of threads may use it.
#pragma once

#include <vexa/geometry.h>

#include "sensor/camera/konrady_lens.h"

#include <optional>
#include <span>
#include <vector>

namespace vexa {

using Rotation = std::array<double, 9>;  // row by row
using Vector3 = std::array<double, 3>;

// The angles in degrees about x, y and z; `clockwise` is the usual sense, else all three turn the other way.
Rotation rotationOf(double omega, double phi, double kappa, bool clockwise);
struct OrientationAngles {
    double omega, phi, kappa;
};
OrientationAngles anglesOf(const Rotation& rotation, bool clockwise);

struct FrameCamera {
    Vector3 position{};
    Rotation rotation{};  // from differences in the object space to the axes of the film
    double focalLength = 0;
    int32_t polarity = -1;  // of the film: -1 lies behind the lens turned round, as pictures are looked at
    Coord principalPoint{};
    std::optional<KonradyLens> lens;

    // Light doesn't go straight over kilometres, and the earth isn't flat.
    struct Atmosphere {
        double earthRadius, groundHeight;
        double unit = 1;  // how many metres those are in which heights count
    };
    std::optional<Atmosphere> atmosphere;

    // How position and angles (in radians) change from the middle row to the top one.
    struct RollingShutter {
        int32_t rows;
        std::array<double, 6> rates;
        double timeOf(double y) const {  // 1 at the top row, -1 at the bottom; y is the negated row
            const double half = rows / 2.0;
            return rows > 1 ? (half + y - 0.5) / (half - 0.5) : 0;
        }
    };
    std::optional<RollingShutter> shutter;

    // The camera as it is while one row is taken.
    struct Pose {
        Vector3 position;
        Rotation rotation;
    };
    Pose poseAt(double time) const;

    // From film to true directions and back: lens, then atmosphere. `correction` stands between them.
    Coord withoutLens(Coord film) const;
    Coord withLens(Coord film) const;
    double atmosphereAt(Coord film) const;  // 1 without one

    // Where the ray through a point of the film (from the principal point, without the lens) has this height; none where it
    // doesn't reach it.
    std::optional<Coord> groundAt(const Pose& pose, Coord film, double height) const;
    Vector3 directionOf(const Pose& pose, Coord film) const;
    // None behind the camera.
    std::optional<Coord> filmOf(const Pose& pose, const Vector3& place) const;
};

}  // namespace vexa

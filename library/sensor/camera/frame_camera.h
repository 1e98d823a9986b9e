// A frame (pinhole) camera by the collinearity equations: the place where the ray through a film point meets the
// ground, and the film point that shows a place on the ground. With a rolling shutter, each row has its own position
// and rotation.
//
// Film coordinates are the result of the interior orientation. Object coordinates are metres (or map units) in a frame
// whose z points up. Moving points changes nothing in the camera, so any number of threads may share it.
#pragma once

#include <vexa/geometry.h>

#include "sensor/camera/konrady_lens.h"

#include <optional>
#include <span>
#include <vector>

namespace vexa {

using Rotation = std::array<double, 9>;  // row-major
using Vector3 = std::array<double, 3>;

// Angles are in degrees about x, y and z. `clockwise` is the usual sense of rotation; without it all three angles
// change sign.
Rotation rotationOf(double omega, double phi, double kappa, bool clockwise);
struct OrientationAngles {
    double omega, phi, kappa;
};
OrientationAngles anglesOf(const Rotation& rotation, bool clockwise);

struct FrameCamera {
    Vector3 position{};
    Rotation rotation{};  // from object space to the axes of the film
    double focalLength = 0;
    int32_t polarity = -1;  // 1: the film's z axis points along the view; -1: against it, as is usual for aerial photos
    Coord principalPoint{};
    std::optional<KonradyLens> lens;

    // Correction for atmospheric refraction and the earth's curvature, which matter from some kilometres on.
    struct Atmosphere {
        double earthRadius, groundHeight;
        double unit = 1;  // metres per unit of height
    };
    std::optional<Atmosphere> atmosphere;

    // The change of position and angles (in radians) between the middle row and the top row.
    struct RollingShutter {
        int32_t rows;
        std::array<double, 6> rates;
        double timeOf(double y) const {  // 1 at the top row, -1 at the bottom; y is the negated row
            const double half = rows / 2.0;
            return rows > 1 ? (half + y - 0.5) / (half - 0.5) : 0;
        }
    };
    std::optional<RollingShutter> shutter;

    // Position and rotation while one row is exposed.
    struct Pose {
        Vector3 position;
        Rotation rotation;
    };
    Pose poseAt(double time) const;

    // Removes or adds the lens distortion. The way from film to direction is lens, film correction
    // (PreparedCamera::correction), atmosphere.
    Coord withoutLens(Coord film) const;
    Coord withLens(Coord film) const;
    double atmosphereAt(Coord film) const;  // the factor of refraction and curvature; 1 without an atmosphere

    // Intersects the ray through a film point (relative to the principal point, without lens distortion) with the plane
    // at `height`. Empty when the ray doesn't reach it.
    std::optional<Coord> groundAt(const Pose& pose, Coord film, double height) const;
    Vector3 directionOf(const Pose& pose, Coord film) const;
    // Empty for places behind the camera.
    std::optional<Coord> filmOf(const Pose& pose, const Vector3& place) const;
};

}  // namespace vexa

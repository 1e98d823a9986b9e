// The attitude of a platform or sensor: a rotation by yaw about the axis that points down, then by pitch about the axis
// to the right, then by roll about the axis ahead. Quaternions serve to average and to chain such rotations.
#pragma once

#include "platform/geometry/geodesy.h"
#include "sensor/camera/frame_camera.h"

namespace vexa {

struct Attitude {
    double roll = 0, pitch = 0, yaw = 0;  // degrees
};

using Quaternion = std::array<double, 4>;  // x, y, z, w
Quaternion quaternionOf(const Attitude& attitude);
Attitude attitudeOf(const Quaternion& q);  // needn't be a unit quaternion
Quaternion quaternionOf(const Rotation& matrix);
Quaternion turnedFurther(const Quaternion& first,
                         const Quaternion& then);  // `then` turns about the axes as `first` has left them

// The matrix that takes vectors from the turned body's axes (ahead, right, down) to the axes of the space around it.
Rotation matrixOf(const Quaternion& q);
// The matrix that takes vectors from the axes north, east and down at `place` to geocentric ones.
Rotation localAxes(const Geocentric& place);

}  // namespace vexa

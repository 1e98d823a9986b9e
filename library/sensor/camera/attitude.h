// How something lies: turned by yaw about its axis down, then by pitch about its axis to the right, then by roll about its axis
// ahead. As a quaternion it can be averaged and put together with others.
#pragma once

#include "platform/geometry/geodesy.h"
#include "sensor/camera/frame_camera.h"

namespace vexa {

struct Attitude {
    double roll = 0, pitch = 0, yaw = 0;  // degrees
};

using Quaternion = std::array<double, 4>;  // x, y, z, w
Quaternion quaternionOf(const Attitude& attitude);
Attitude attitudeOf(const Quaternion& q);  // whatever its length
Quaternion quaternionOf(const Rotation& matrix);
Quaternion turnedFurther(const Quaternion& first,
                         const Quaternion& then);  // `then` about the axes that `first` has turned

// Leads from the axes ahead, right and down of what is turned to those that it is turned in.
Rotation matrixOf(const Quaternion& q);
// From the axes north, east and down at a place to space.
Rotation localAxes(const Geocentric& place);

}  // namespace vexa

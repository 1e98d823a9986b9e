// For tests: a satellite on a polar circular orbit, whose scanner looks ahead or back. The ground of its rays is found
// independently of the model, by steps along the ray until it is as low as the ground.
#pragma once

#include <vexa/satellite.h>

#include "platform/com/activation.h"
#include "platform/core/containers.h"
#include "platform/geometry/geodesy.h"
#include "sensor/satellite/pushbroom.h"

#include <algorithm>
#include <cmath>

namespace vexa {

inline constexpr double radius = 7.2e6, turning = 0.00103, degree = M_PI / 180;
inline constexpr int columns = 2000, rows = 3000;
inline constexpr double firstTime = 1000, rate = 700, focalLength = 0.7, pixelSize = 1e-5;

struct Flight {
    // The satellite's place at the middle of the scene, and the scanner's pitch, in degrees.
    double latitude, longitude, pitch;
    double speed = 1;  // 0 switches the aberration of light off

    Vector3 onCircle(double angle) const {
        const double l = longitude * degree;
        return {std::cos(angle) * std::cos(l), std::cos(angle) * std::sin(l), std::sin(angle)};
    }
    double angleAt(double time) const { return latitude * degree + turning * (time - firstTime - rows / 2.0 / rate); }
    Vector3 place(double time) const { return scaled(onCircle(angleAt(time)), radius); }
    // The sensor's axes in geocentric coordinates: ahead, to the side, along the view.
    std::array<Vector3, 3> axes(double time) const {
        const Vector3 up = onCircle(angleAt(time)), ahead = onCircle(angleAt(time) + M_PI / 2);
        const double c = std::cos(pitch * degree), s = std::sin(pitch * degree);
        const Vector3 x = plus(scaled(ahead, c), scaled(up, s)), z = minus(scaled(ahead, s), scaled(up, c));
        return {x, cross(z, x), z};
    }
    PushbroomScene scene() const {
        PushbroomScene scene;
        scene.rows = rows;
        scene.columns = columns;
        scene.firstLineTime = firstTime;
        scene.lineRate = rate;
        scene.focalLength = focalLength;
        scene.pixelSize = pixelSize;
        scene.offsetY = pixelSize * columns / 2;
        scene.orbitStart = firstTime - 20;
        scene.orbitStep = 5;
        for (int i = 0; i < 10; ++i) {
            const double time = scene.orbitStart + 5 * i;
            const Vector3 at = place(time), fast = scaled(onCircle(angleAt(time) + M_PI / 2), speed * radius * turning);
            scene.positions.insert(scene.positions.end(), at.begin(), at.end());
            scene.velocities.insert(scene.velocities.end(), fast.begin(), fast.end());
        }
        scene.attitudeStart = firstTime - 1;
        scene.attitudeStep = 0.5;
        for (int i = 0; i < 15; ++i) {
            const auto [x, y, z] = axes(scene.attitudeStart + 0.5 * i);
            // Converts the axes, as the columns of a rotation matrix, to a quaternion by its largest component.
            const double m[4] = {1 + x[0] - y[1] - z[2], 1 - x[0] + y[1] - z[2], 1 - x[0] - y[1] + z[2],
                                 1 + x[0] + y[1] + z[2]};
            const Quaternion all[4] = {{m[0], x[1] + y[0], z[0] + x[2], y[2] - z[1]},
                                       {x[1] + y[0], m[1], y[2] + z[1], z[0] - x[2]},
                                       {z[0] + x[2], y[2] + z[1], m[2], x[1] - y[0]},
                                       {y[2] - z[1], z[0] - x[2], x[1] - y[0], m[3]}};
            const size_t k = static_cast<size_t>(std::max_element(m, m + 4) - m);
            // Some quaternions get the opposite sign, as real data may have it.
            const double size = (i % 3 ? 1 : -1) * 2 * std::sqrt(m[k]);
            for (const double part : all[k]) scene.attitudes.push_back(part / size);
        }
        return scene;
    }
    Geocentric groundOf(double column, double line, double height) const {
        const double time = firstTime + line / rate;
        const auto [x, y, z] = axes(time);
        const Vector3 ray = unit(plus(scaled(y, pixelSize * (columns / 2.0 - column)), scaled(z, focalLength)));
        Geocentric at = place(time);
        for (int step = 0; step < 200; ++step) at = plus(at, scaled(ray, 0.9 * (toGeodetic(at).height - height)));
        return at;
    }
};

inline Ref<IPushbroomXform> transformOf(const PushbroomScene& scene) {
    const auto xform = create<IPushbroomXform>(classes::PushbroomXform);
    const auto count = [](const std::vector<double>& list, int parts) {
        return static_cast<int32_t>(list.size()) / parts;
    };
    check(xform->PutImageTiming(scene.rows, scene.columns, scene.firstLineTime, scene.lineRate));
    check(xform->PutCameraGeometry(scene.focalLength, scene.pixelSize, scene.offsetX, scene.offsetY, scene.rotation));
    check(xform->PutEphemeris(count(scene.positions, 3), scene.orbitStart, scene.orbitStep,
                              newDoubleArray(scene.positions).get(), newDoubleArray(scene.velocities).get()));
    check(xform->PutAttitude(count(scene.attitudes, 4), scene.attitudeStart, scene.attitudeStep,
                             newDoubleArray(scene.attitudes).get()));
    check(xform->PutHeightRange(0, 1000));
    return xform;
}

}  // namespace vexa

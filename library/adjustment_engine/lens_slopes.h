// The derivatives of what an image shows of a point, with respect to the point, the camera and its lens. All fits use
// them.
#pragma once

#include "adjustment_engine/block.h"

#include <Eigen/Core>

namespace vexa {

struct LensSlopes {
    Coord imagePoint;   // where the lens shows the direction
    double xx, xy, yy;  // derivatives of `imagePoint` by x and y; the matrix is symmetric

    LensSlopes(const std::array<double, 6>& k, Coord p) {
        const double x2 = p.x * p.x, y2 = p.y * p.y, r2 = x2 + y2;
        const double factor = 1 + k[0] + r2 * (k[1] + r2 * (k[2] + r2 * k[3])),
                     slope = k[1] + r2 * (2 * k[2] + r2 * 3 * k[3]);
        imagePoint = {factor * p.x + k[4] * (r2 + 2 * x2) + 2 * k[5] * p.x * p.y,
                      factor * p.y + k[5] * (r2 + 2 * y2) + 2 * k[4] * p.x * p.y};
        xx = factor + 2 * slope * x2 + 6 * k[4] * p.x + 2 * k[5] * p.y;
        xy = 2 * slope * p.x * p.y + 2 * k[4] * p.y + 2 * k[5] * p.x;
        yy = factor + 2 * slope * y2 + 6 * k[5] * p.y + 2 * k[4] * p.x;
    }
};

struct SightSlopes {
    bool isVisible = false;  // whether the point lies before the camera
    Eigen::Vector2d deviation;
    Eigen::Matrix<double, 2, 3> byPlace;  // derivatives by the point; those by the camera's centre are the opposite
    // Derivatives by the camera's centre and its rotation about its own axes, or by the corrections of another sensor.
    Eigen::Matrix<double, 2, 6> byImage;
    Coord direction;  // x / z, y / z
    Coord bent;       // the direction that the lens shows

    SightSlopes(const Block& block, const Sight& sight, const Vector3& place) {
        const BlockImage& image = block.images[static_cast<size_t>(sight.image)];
        if (image.sensor) {
            throughSensor(image, sight, place);
            return;
        }
        const BlockCamera& camera = block.cameras[static_cast<size_t>(image.camera)];
        const Eigen::Map<const Eigen::Matrix<double, 3, 3, Eigen::RowMajor>> rotation(image.rotation.data());
        const Eigen::Vector3d p = rotation * Eigen::Vector3d(place[0] - image.centre[0], place[1] - image.centre[1],
                                                             place[2] - image.centre[2]);
        isVisible = p.z() > 0;
        if (!isVisible) return;
        direction = {p.x() / p.z(), p.y() / p.z()};
        const LensSlopes lens(camera.lens, direction);
        bent = lens.imagePoint;
        deviation << camera.principalPoint.x + camera.focalLength * bent.x - sight.pixel.x,
            camera.principalPoint.y + camera.focalLength * bent.y - sight.pixel.y;
        const double scale = camera.focalLength / p.z();
        Eigen::Matrix<double, 2, 3> byPoint;  // derivatives along the camera's axes
        byPoint << scale * lens.xx, scale * lens.xy, -scale * (lens.xx * direction.x + lens.xy * direction.y),
            scale * lens.xy, scale * lens.yy, -scale * (lens.xy * direction.x + lens.yy * direction.y);
        byPlace.noalias() = byPoint * rotation;
        Eigen::Matrix3d turn;  // a small turn t moves p by t x p
        turn << 0, p.z(), -p.y(), -p.z(), 0, p.x(), p.y(), -p.x(), 0;
        byImage << -byPlace, byPoint * turn;
    }

private:
    void throughSensor(const BlockImage& image, const Sight& sight, const Vector3& place) {
        const OtherSensor& sensor = *image.sensor;
        const Coord pixel = sensor.pixelOf(place);
        isVisible = std::isfinite(pixel.x + pixel.y);
        if (!isVisible) return;
        const double right = (pixel.x - sensor.middle.x) / sensor.half.x,
                     down = (pixel.y - sensor.middle.y) / sensor.half.y;
        const auto& c = image.correction;
        deviation << pixel.x + c[0] + c[1] * right + c[2] * down - sight.pixel.x,
            pixel.y + c[3] + c[4] * right + c[5] * down - sight.pixel.y;
        byImage << 1, right, down, 0, 0, 0, 0, 0, 0, 1, right, down;
        for (size_t k = 0; k < 3; ++k) {  // differences over 10 m, within which such sensors are as good as linear
            Vector3 other = place;
            other[k] += 10;
            const Coord moved = sensor.pixelOf(other);
            byPlace.col(static_cast<Eigen::Index>(k)) << (moved.x - pixel.x) / 10, (moved.y - pixel.y) / 10;
        }
        isVisible = byPlace.allFinite();
    }
};

}  // namespace vexa

/*
 * Turns reported angles and positions into a projection from pixels to rays, and rays back into a
 * position and attitude. The setters check and store values; measureAttitude combines platform and
 * look and passes them to the filter. view() takes place and direction from the filtered values,
 * so new angles show up there only after measureAttitude.
 */
#include "sensor/camera/video_camera.h"

#include <cmath>
#include <numbers>

namespace vexa {
namespace {

constexpr double degree = std::numbers::pi / 180;

Vector3 columnOf(const Rotation& m, size_t i) { return {m[i], m[3 + i], m[6 + i]}; }

}  // namespace

bool VideoCamera::setImage(const Box2& newImage, Coord newPrincipal) {
    if (!(newImage.width() > 0 && newImage.height() > 0) || !std::isfinite(newImage.width() + newImage.height()))
        return false;
    image = newImage;
    principal = newPrincipal;
    return true;
}

bool VideoCamera::setFieldOfView(double horizontal, double vertical) {
    if (!(horizontal >= 0 && horizontal < 180 && vertical >= 0 && vertical < 180)) return false;
    const double across = std::tan(horizontal * degree / 2);
    // A vertical angle of 0 means square pixels: 90 degrees across 1920 by 1080 pixels gives 1 and
    // 0.5625. This uses the present image, so setImage has to come first.
    halfView = {across, vertical > 0 ? std::tan(vertical * degree / 2) : across * image.height() / image.width()};
    return true;
}

bool VideoCamera::turn(Quaternion& part, const Attitude& attitude) {
    for (const double angle : {attitude.roll, attitude.pitch, attitude.yaw})
        if (!(angle >= -180 && angle <= 360)) return false;
    part = quaternionOf(attitude);
    return hasTurned = true;
}

void VideoCamera::forgetTrack() {
    // After this the next measurement counts as a jump and is taken over unsmoothed; the second
    // one gives the rate.
    position.value = position.rate = position.unknownValues;
    attitude.value = attitude.rate = attitude.unknownValues;
    hasTurned = true;
}

void VideoCamera::measureAttitude(double time) {
    Quaternion measured = turnedFurther(platform, look);
    double alike = 0;  // a rotation has two quaternions of opposite sign; the nearer one is used
    for (size_t i = 0; i < 4; ++i) alike += measured[i] * attitude.value[i];
    // Without the change of sign, q and -q would differ by 4 in the filter's squared sum, far
    // beyond its limit of 0.1, and reset it.
    if (alike < 0)
        for (double& part : measured) part = -part;
    attitude.measure(measured, time);
    hasTurned = false;
}

VideoView VideoCamera::view() const {
    const Rotation local = localAxes(position.value), body = matrixOf(attitude.value);
    const auto axis = [&](size_t i) {
        return plus(plus(scaled(columnOf(local, 0), body[i]), scaled(columnOf(local, 1), body[3 + i])),
                    scaled(columnOf(local, 2), body[6 + i]));
    };
    const double acrossPixel = 2 * halfView.x / image.width(), upPixel = -2 * halfView.y / image.height();
    VideoView view{.viewDirection = axis(0), .principal = principal};
    ImageRays& rays = view.rays;
    rays = {position.value, scaled(axis(1), acrossPixel), scaled(axis(2), upPixel), view.viewDirection};
    // Moves the origin from the principal point to pixel (0, 0), so that U x + V y + W is the view
    // direction at the principal point.
    rays.axisW = minus(minus(rays.axisW, scaled(rays.axisU, principal.x)), scaled(rays.axisV, principal.y));
    // The inverse scale makes offset / depth a number of pixels: with a half view of 1 and 1920
    // columns, 45 degrees to the right is 960.
    view.right = scaled(axis(1), 1 / acrossPixel);
    view.up = scaled(axis(2), 1 / upPixel);
    return view;
}

void VideoCamera::lookAlong(const ImageRays& rays) {
    placeAt(rays.position);
    const Rotation localFrame = localAxes(rays.position);
    // Undoes the shift and scaling of view(): ahead, right and down as unit vectors.
    const Vector3 axes[] = {
        unit(plus(plus(rays.axisW, scaled(rays.axisU, principal.x)), scaled(rays.axisV, principal.y))),
        unit(rays.axisU), unit(scaled(rays.axisV, -1))};
    Rotation body;
    for (size_t row = 0; row < 3; ++row)
        for (size_t column = 0; column < 3; ++column)
            body[3 * row + column] = dot(columnOf(localFrame, row), axes[column]);
    attitude.value = quaternionOf(body);
    attitude.rate = attitude.unknownValues;
    hasTurned = !std::isfinite(attitude.value[0]);
}

}  // namespace vexa

#include "sensor/radar/range_contour.h"

#include <cmath>

namespace vexa {

std::optional<Geodetic> groundOnContour(const RangeContour& contour, double height) {
    // The circle lies in a plane at right angles to the flight. A place on it is given by one angle, from straight down
    // towards the side to which the antenna looks.
    const double speed = lengthOf(contour.velocity), along = -contour.range * contour.rate / speed;
    const double radius = std::sqrt(contour.range * contour.range - along * along);
    const Geocentric ahead = scaled(contour.velocity, 1 / speed), back = scaled(ahead, -along),
                     centre = minus(contour.position, back);
    Geocentric downDirection = minus(scaled(ahead, dot(centre, ahead)), centre);
    downDirection = scaled(downDirection, 1 / lengthOf(downDirection));
    const Geocentric sideDirection = contour.looksRight ? cross(downDirection, ahead) : cross(ahead, downDirection);

    const double distance = lengthOf(centre);
    // Distance from the earth's centre to the ground.
    const double earth = distance - toGeodetic(centre).height + height;
    double angle = std::acos((distance * distance + radius * radius - earth * earth) / (2 * distance * radius));
    for (int i = 0; i < 20; ++i) {
        const double cosine = std::cos(angle), sine = std::sin(angle);
        Geocentric place, derivative;  // the place on the circle and its derivative by the angle
        for (size_t axis = 0; axis < 3; ++axis) {
            place[axis] = centre[axis] + radius * (cosine * downDirection[axis] + sine * sideDirection[axis]);
            derivative[axis] = radius * (cosine * sideDirection[axis] - sine * downDirection[axis]);
        }
        const Geodetic ground = toGeodetic(place);
        if (std::fabs(height - ground.height) < 1e-5) return ground;
        const Geocentric up = minus(toGeocentric({ground.longitude, ground.latitude, ground.height + 1}), place);
        const double change = (height - ground.height) / dot(derivative, up);
        if (!(std::fabs(change) < 1)) return std::nullopt;
        angle += change;
    }
    return std::nullopt;
}

}  // namespace vexa

/*
 * Finds where a ray meets the raised ellipsoid by solving a quadratic equation, and converts that
 * point to longitude and latitude.
 */
#include "platform/geometry/earth_ray.h"

#include "platform/geometry/vector3.h"

namespace vexa {

double distanceToEarth(const Geocentric& start, const Geocentric& ray, double height, bool fromBelow) {
    const Ellipsoid earth;
    const double a = earth.semiMajorAxis + height, b = earth.semiMajorAxis * (1 - earth.flattening) + height;
    const auto product = [&](const Geocentric& u, const Geocentric& v) {
        return (u[0] * v[0] + u[1] * v[1]) / (a * a) + u[2] * v[2] / (b * b);
    };
    // Scaled by the axes, the surface is a unit sphere. From two radii out, a ray one radius long
    // towards the centre gives 1, -2 and 3, hence the distance 1.
    const double square = product(ray, ray), half = product(start, ray), rest = product(start, start) - 1;
    const double root = std::sqrt(half * half - square * rest);
    const bool leaves = fromBelow && rest < 0 && half > 0;
    const double distance = (-half + (leaves ? root : -root)) / square;
    // A missed surface has a negative radicand and so a not-a-number root, which fails this
    // comparison just like a hit behind the start.
    return distance > 0 ? distance : NAN;
}

std::optional<Coord> groundOf(const Geocentric& from, const Geocentric& ray, double height, bool fromBelow) {
    const double distance = distanceToEarth(from, ray, height, fromBelow);
    if (std::isnan(distance)) return std::nullopt;
    const Geodetic place = toGeodetic(plus(from, scaled(ray, distance)));
    return Coord{place.longitude, place.latitude};
}

}  // namespace vexa

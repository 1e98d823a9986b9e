/*
 * Solves geodesic problems with the library behind geodesic.h and converts between geodetic and
 * geocentric coordinates. A Coord holds the longitude in x and the latitude in y, but the library
 * takes the latitude first, so y is passed before x. The library works in degrees and the
 * trigonometry here in radians: the conversions multiply by `degree` on the way in and divide by
 * it on the way out.
 */
#include "platform/geometry/geodesy.h"

#include <geodesic.h>

#include <numbers>

namespace vexa {
namespace {

constexpr double degree = std::numbers::pi / 180;

geod_geodesic lineOn(const Ellipsoid& ellipsoid) {
    geod_geodesic line;
    geod_init(&line, ellipsoid.semiMajorAxis, ellipsoid.flattening);
    return line;
}

}  // namespace

// Both azimuths look along the line in the direction of travel: for two points on the equator,
// going east, both are 90.
GeodesicLine geodesicBetween(Coord from, Coord to, const Ellipsoid& ellipsoid) {
    const geod_geodesic line = lineOn(ellipsoid);
    GeodesicLine result{};
    geod_inverse(&line, from.y, from.x, to.y, to.x, &result.distance, &result.azimuth, &result.backAzimuth);
    return result;
}

Coord geodesicTarget(Coord from, double azimuth, double distance, const Ellipsoid& ellipsoid) {
    const geod_geodesic line = lineOn(ellipsoid);
    Coord to;
    geod_direct(&line, from.y, from.x, azimuth, distance, &to.y, &to.x, nullptr);
    return to;
}

Geocentric toGeocentric(const Geodetic& place, const Ellipsoid& ellipsoid) {
    return geocentricAt(place.longitude * degree, place.latitude * degree, place.height, ellipsoid);
}

// Bowring's method (1976), iterated until the latitude converges; this takes two or three steps, at the poles, too.
Geodetic toGeodetic(const Geocentric& point, const Ellipsoid& ellipsoid) {
    const auto& [x, y, z] = point;
    const double a = ellipsoid.semiMajorAxis, f = ellipsoid.flattening, b = a * (1 - f),
                 squaredEccentricity = f * (2 - f);
    const double second = squaredEccentricity / (1 - squaredEccentricity), axisDistance = std::hypot(x, y);
    // atan2 copes with a distance of 0 from the axis: above the north pole it starts at 90
    // degrees, where a quotient would divide by 0.
    double reducedLatitude = std::atan2(z, (1 - f) * axisDistance), latitude = 0;
    for (int i = 0; i < 8; ++i) {
        const double sine = std::sin(reducedLatitude), cosine = std::cos(reducedLatitude);
        latitude = std::atan2(z + second * b * sine * sine * sine,
                              axisDistance - squaredEccentricity * a * cosine * cosine * cosine);
        const double next = std::atan2((1 - f) * std::sin(latitude), std::cos(latitude));
        if (std::fabs(next - reducedLatitude) < 1e-15) break;
        reducedLatitude = next;
    }
    const double sine = std::sin(latitude), cosine = std::cos(latitude),
                 normal = a / std::sqrt(1 - squaredEccentricity * sine * sine);
    // Two formulas for the height: each is exact only where its divisor isn't close to 0.
    const double height = cosine > 0.5 ? axisDistance / cosine - normal : z / sine - normal * (1 - squaredEccentricity);
    // On the axis every longitude fits, so 0 is returned.
    return {axisDistance > 0 ? std::atan2(y, x) / degree : 0, latitude / degree, height};
}

}  // namespace vexa

// Geodesic distances and directions, and geodetic and geocentric coordinates. Angles are in degrees, lengths in metres.
#pragma once

#include "platform/geometry/shape.h"

#include <array>

namespace vexa {

struct Ellipsoid {
    double semiMajorAxis = 6378137, flattening = 1 / 298.257223563;  // WGS 84
};

struct GeodesicLine {
    double distance, azimuth, backAzimuth;  // azimuths clockwise from north, at the first and at the second point
};
GeodesicLine geodesicBetween(Coord from, Coord to, const Ellipsoid& ellipsoid = {});
Coord geodesicTarget(Coord from, double azimuth, double distance, const Ellipsoid& ellipsoid = {});

struct Geodetic {
    double longitude, latitude, height;
};
using Geocentric = std::array<double, 3>;  // metres from the earth's centre; z points to the north pole
inline Geocentric geocentricAt(double longitudeInRadians, double latitudeInRadians, double height,
                               const Ellipsoid& ellipsoid) {
    const double f = ellipsoid.flattening, squared = f * (2 - f);
    const double sine = std::sin(latitudeInRadians), cosine = std::cos(latitudeInRadians);
    const double normal = ellipsoid.semiMajorAxis / std::sqrt(1 - squared * sine * sine);
    const double across = (normal + height) * cosine;
    return {across * std::cos(longitudeInRadians), across * std::sin(longitudeInRadians),
            (normal * (1 - squared) + height) * sine};
}
Geocentric toGeocentric(const Geodetic& place, const Ellipsoid& ellipsoid = {});
Geodetic toGeodetic(const Geocentric& point, const Ellipsoid& ellipsoid = {});

}  // namespace vexa

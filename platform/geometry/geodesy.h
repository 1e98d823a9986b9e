// Distances, directions and places on and above the ellipsoid. Angles are in degrees, lengths in metres.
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
using Geocentric = std::array<double, 3>;  // from the earth's centre; z to the north pole
Geocentric toGeocentric(const Geodetic& place, const Ellipsoid& ellipsoid = {});
Geodetic toGeodetic(const Geocentric& point, const Ellipsoid& ellipsoid = {});

}  // namespace vexa

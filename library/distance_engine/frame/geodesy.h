#pragma once
// Positions and directions on the spheroid, for geodesic runs.

#include "distance_engine/frame/cells.h"

#include <array>
#include <span>

namespace vexa::fmm {

// The centres of cells as longitude and latitude in radians. In a raster that covers all longitudes, columns beyond one
// side are those of the other side.
void cellCentres(const DistanceSettings& settings, Host& host, std::span<const Position> cells,
                 std::span<std::array<double, 2>> centres);

GeocentricPoint toGeocentric(const DistanceSettings& settings, const std::array<double, 2>& lonLat, double height);

// The initial directions of the geodesic lines between pairs of cells, as seen on the map, in degrees from 0 to below
// 360. Processing many pairs at once saves most of the host's overhead.
std::vector<double> mapAzimuths(const DistanceSettings& settings, Host& host, std::span<const Position> from,
                                std::span<const Position> to);

}  // namespace vexa::fmm

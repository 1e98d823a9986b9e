#pragma once
// Places and directions on the spheroid, for runs that measure there instead of on the map.

#include "distance_engine/frame/cells.h"

#include <array>
#include <span>

namespace vexa::fmm {

// Centres of cells as longitude and latitude in radians. Columns beyond a raster around the world stand for those of
// its other side.
void cellCentres(const DistanceSettings& settings, Host& host, std::span<const Position> cells,
                 std::span<std::array<double, 2>> centres);

GeocentricPoint toGeocentric(const DistanceSettings& settings, const std::array<double, 2>& lonLat, double height);

// Azimuths on the map, in degrees from 0 to below 360, in which the shortest ways from cells to others set out. Many at
// once spare the host most of its work.
std::vector<double> mapAzimuths(const DistanceSettings& settings, Host& host, std::span<const Position> from,
                                std::span<const Position> to);

}  // namespace vexa::fmm

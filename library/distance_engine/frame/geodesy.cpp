#include "distance_engine/frame/geodesy.h"

#include "platform/geometry/geodesy.h"

#include <geodesic.h>

#include <cmath>

namespace vexa::fmm {

namespace {

std::array<double, 2> mapCentre(const DistanceSettings& settings, Position cell) {
    return {(cell.column + 0.5) * settings.cellWidth + settings.west,
            settings.north - (cell.row + 0.5) * settings.cellHeight};
}

}  // namespace

void cellCentres(const DistanceSettings& settings, Host& host, std::span<const Position> cells,
                 std::span<std::array<double, 2>> centres) {
    for (std::size_t i = 0; i < cells.size(); ++i)
        centres[i] = mapCentre(settings, {settings.columnOnRaster(cells[i].column), cells[i].row});
    host.toGeographic(centres);
    for (auto& [longitude, latitude] : centres) {
        longitude *= settings.radiansPerUnit;
        latitude *= settings.radiansPerUnit;
    }
}

GeocentricPoint toGeocentric(const DistanceSettings& settings, const std::array<double, 2>& lonLat, double height) {
    const auto [x, y, z] = geocentricAt(lonLat[0], lonLat[1], height, {settings.semiMajorAxis, settings.flattening});
    return {x, y, z};
}

double mapAzimuth(const DistanceSettings& settings, Host& host, Position from, Position to) {
    std::array<std::array<double, 2>, 2> ends;
    cellCentres(settings, host, std::array{from, to}, ends);
    geod_geodesic spheroid;
    geod_init(&spheroid, settings.semiMajorAxis, settings.flattening);
    const auto [lon, lat] = ends[0];
    double azimuth;
    geod_inverse(&spheroid, lat * degreesPerRadian, lon * degreesPerRadian, ends[1][1] * degreesPerRadian,
                 ends[1][0] * degreesPerRadian, nullptr, &azimuth, nullptr);
    // One metre along that way, seen on the map.
    double nextLat, nextLon;
    geod_direct(&spheroid, lat * degreesPerRadian, lon * degreesPerRadian, azimuth, 1.0, &nextLat, &nextLon, nullptr);
    nextLon = lon * degreesPerRadian + std::remainder(nextLon - lon * degreesPerRadian, 360);  // in the same turn
    std::array<std::array<double, 2>, 2> step = {
        {{lon / settings.radiansPerUnit, lat / settings.radiansPerUnit},
         {nextLon * radiansPerDegree / settings.radiansPerUnit, nextLat * radiansPerDegree / settings.radiansPerUnit}}};
    host.toMap(step);
    const double degrees = std::atan2(step[1][0] - step[0][0], step[1][1] - step[0][1]) * degreesPerRadian;
    return degrees < 0 ? degrees + 360 : degrees;
}

// Every cell's centre in space, at the heights of the surface and of the vertical raster.
void Tiles::placeOnSpheroid(const Box& tile) {
    std::vector<Position> row(tile.width);
    std::vector<std::array<double, 2>> centres(tile.width);
    for (int r = tile.row; r < tile.endRow(); ++r) {
        for (int i = 0; i < tile.width; ++i) row[i] = {tile.column + i, r};
        cellCentres(settings_, host_, row, centres);
        for (int i = 0; i < tile.width; ++i) {
            const CellIndex cell = indexOf(tile.column, r) + i;
            surfacePoint[cell] = toGeocentric(settings_, centres[i], surface ? surface[cell] : 0);
            if (verticalPoint) verticalPoint[cell] = toGeocentric(settings_, centres[i], vertical[cell]);
        }
    }
}

}  // namespace vexa::fmm

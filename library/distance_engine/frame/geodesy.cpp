/*
 * Places raster cells on the spheroid and finds the map direction in which a geodesic leaves a
 * cell. Both tasks start with `cellCentres`, which goes from cells to map coordinates, lets the
 * host convert these to longitude and latitude, and scales them to radians. Geocentric points
 * follow directly from that, whereas azimuths take a short step along the geodesic and project it
 * back to the map.
 */
#include "distance_engine/frame/geodesy.h"

#include "platform/geometry/geodesy.h"

#include <geodesic.h>

#include <cmath>

namespace vexa::fmm {

namespace {

// Rows count downwards from the northern edge, and the half cell leads from the corner to the
// centre.
std::array<double, 2> mapCentre(const DistanceSettings& settings, Position cell) {
    return {(cell.column + 0.5) * settings.cellWidth + settings.west,
            settings.north - (cell.row + 0.5) * settings.cellHeight};
}

}  // namespace

// `centres` needs the same length as `cells`, since the conversion and the scaling run over the
// whole span.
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

// `from` and `to` are pairs and need equal lengths. The result has one azimuth per pair, clockwise
// from the map's vertical axis, from 0 up to 360 degrees.
std::vector<double> mapAzimuths(const DistanceSettings& settings, Host& host, std::span<const Position> from,
                                std::span<const Position> to) {
    std::vector<Position> cells(from.begin(), from.end());
    std::vector<std::size_t> ends;  // neighbouring cells mostly have the same target
    for (std::size_t i = 0; i < to.size(); ++i) {
        // Only consecutive equal targets are merged: after n starts, the targets A, A, B get the
        // indices n, n, n + 1.
        if (i == 0 || !(to[i] == to[i - 1])) cells.push_back(to[i]);
        ends.push_back(cells.size() - 1);
    }
    std::vector<std::array<double, 2>> centres(cells.size());
    cellCentres(settings, host, cells, centres);

    geod_geodesic spheroid;
    geod_init(&spheroid, settings.semiMajorAxis, settings.flattening);
    std::vector<std::array<double, 2>> steps;  // for each line, the start and a point one metre along it
    for (std::size_t i = 0; i < from.size(); ++i) {
        const auto [lon, lat] = centres[i];
        const auto [endLon, endLat] = centres[ends[i]];
        double azimuth, nextLat, nextLon;
        // The geodesic library expects degrees with the latitude first, while `centres` holds
        // radians with the longitude first.
        geod_inverse(&spheroid, lat * degreesPerRadian, lon * degreesPerRadian, endLat * degreesPerRadian,
                     endLon * degreesPerRadian, nullptr, &azimuth, nullptr);
        // The new longitude may wrap: from 179.99999 to -179.99999 is a difference of -359.99998,
        // which the remainder below turns into 0.00002, giving 180.00001. Otherwise the two points
        // could land on opposite sides of the map.
        geod_direct(&spheroid, lat * degreesPerRadian, lon * degreesPerRadian, azimuth, 1.0, &nextLat, &nextLon,
                    nullptr);
        // Keeps the second longitude within 180 degrees of the first one.
        nextLon = lon * degreesPerRadian + std::remainder(nextLon - lon * degreesPerRadian, 360);
        // Back to the host's angular unit, undoing the scaling in `cellCentres`.
        steps.push_back({lon / settings.radiansPerUnit, lat / settings.radiansPerUnit});
        steps.push_back({nextLon * radiansPerDegree / settings.radiansPerUnit,
                         nextLat * radiansPerDegree / settings.radiansPerUnit});
    }
    host.toMap(steps);  // project both points to the map
    std::vector<double> azimuths;
    for (std::size_t i = 0; i < steps.size(); i += 2) {
        // With the horizontal difference first, the arc tangent counts clockwise from up: a step
        // straight to the left gives -90, which becomes 270.
        const double degrees =
            std::atan2(steps[i + 1][0] - steps[i][0], steps[i + 1][1] - steps[i][1]) * degreesPerRadian;
        azimuths.push_back(degrees < 0 ? degrees + 360 : degrees);
    }
    return azimuths;
}

// Computes the geocentric position of each cell's centre, at the heights of the surface and of the vertical raster.
void Tiles::placeOnSpheroid(const Box& tile) {
    std::vector<Position> row(tile.width);
    std::vector<std::array<double, 2>> centres(tile.width);
    for (int r = tile.row; r < tile.endRow(); ++r) {
        for (int i = 0; i < tile.width; ++i) row[i] = {tile.column + i, r};
        // Converts a whole row with one call to the host.
        cellCentres(settings_, host_, row, centres);
        for (int i = 0; i < tile.width; ++i) {
            const CellIndex cell = indexOf(tile.column, r) + i;
            surfacePoint[cell] = toGeocentric(settings_, centres[i], surface ? surface[cell] : 0);
            // `vertical` is read without a check of its own, so it must be present whenever
            // `verticalPoint` is.
            if (verticalPoint) verticalPoint[cell] = toGeocentric(settings_, centres[i], vertical[cell]);
        }
    }
}

}  // namespace vexa::fmm

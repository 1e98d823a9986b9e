// Includes the right and lower edge of a raster in look-ups by coordinates, since adjacent elevation tiles and zones
// end there. Without this, a place on these edges would belong to a cell after the last one.
#pragma once

#include "platform/raster_core/grid_geometry.h"

#include <cmath>

namespace vexa {

// Moves a place on an edge into the adjacent cell by a negligible distance. Other places are unchanged.
inline Coord ontoCells(const GridGeometry& grid, Coord place) {
    const Box2 extent = grid.extent();
    const auto inwards = [](double at, double low, double high, double cell) {
        const double little = 1e-5 * cell;
        return std::abs(at - low) < little ? low + little : std::abs(at - high) < little ? high - little : at;
    };
    return {inwards(place.x, extent.xMin, extent.xMax, grid.cellWidth),
            inwards(place.y, extent.yMin, extent.yMax, grid.cellHeight)};
}

}  // namespace vexa

// A raster reaches up to its edges, those on the right and below included: tiles of heights meet there, and zones end
// there. Asked for by cells, a place on an edge would lie in the cell behind it, which there isn't.
#pragma once

#include "platform/raster_core/grid_geometry.h"

#include <cmath>

namespace vexa {

// A place on an edge moves into the cell beside it, by so little that no value tells. Others stay.
inline Coord ontoCells(const GridGeometry& grid, Coord place) {
    const Box2 all = grid.extent();
    const auto inwards = [](double at, double low, double high, double cell) {
        const double little = 1e-5 * cell;
        return std::abs(at - low) < little ? low + little : std::abs(at - high) < little ? high - little : at;
    };
    return {inwards(place.x, all.xMin, all.xMax, grid.cellWidth),
            inwards(place.y, all.yMin, all.yMax, grid.cellHeight)};
}

}  // namespace vexa

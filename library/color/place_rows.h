// Positions of rows of cells in a grid with another spatial reference.
#pragma once

#include "color/map_cells.h"
#include "pixel/cell_places.h"

#include <algorithm>

namespace vexa {

class PlaceRows {
public:
    PlaceRows(const GridGeometry& grid, const SpatialReference& own, const MapCells& cells, const SpatialReference& map)
        : way_(grid, own, nullptr, map), cells_(cells) {}

    // Column and row in the grid for each cell of row `y`. Valid until the next call.
    std::span<const Coord> row(int32_t y) {
        const CellWindow& fullWindow = cells_.window;
        if (y < begin_ || y >= end_) {  // projecting many rows at once takes little longer than one
            const int64_t first = fullWindow.row + y,
                          end = std::min((first & ~(rowsAtOnce - 1)) + rowsAtOnce, fullWindow.row + fullWindow.rows);
            places_ = cellPlaces(way_, cells_.grid, {fullWindow.column, first, fullWindow.columns, end - first});
            begin_ = y;
            end_ = static_cast<int32_t>(end - fullWindow.row);
        }
        const auto width = static_cast<size_t>(fullWindow.columns);
        return std::span(places_).subspan(static_cast<size_t>(y - begin_) * width, width);
    }

private:
    static constexpr int64_t rowsAtOnce = 64;
    const MapWay way_;
    const MapCells cells_;
    int32_t begin_ = 0, end_ = 0;
    std::vector<Coord> places_;
};

}  // namespace vexa

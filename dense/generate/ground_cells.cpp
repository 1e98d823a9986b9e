/*
 * Stores points in tiles of 64 by 64 cells, each made when a first point falls into it. add()
 * keeps in a cell the point nearest to its middle, and forEach() works the places out again from
 * the numbers of tile and cell and the stored bytes.
 */
#include "dense/generate/ground_cells.h"

#include <cmath>

namespace vexa {
namespace {

constexpr double steps = 256;  // in which places within a cell are stored

int fromMiddle(int x, int y) {
    constexpr int middle = 128;
    return (x - middle) * (x - middle) + (y - middle) * (y - middle);
}

}  // namespace

void GroundCells::add(const MatchedPoint& point) {
    const double x = point.place[0] / cell_, y = point.place[1] / cell_, column = std::floor(x), row = std::floor(y);
    const auto i = static_cast<int64_t>(column), k = static_cast<int64_t>(row);
    // The shift rounds down below zero, too: cell -1 is number 63 of tile -1.
    const std::pair place{k >> 6, i >> 6};
    if (place != lastPlace_) {
        auto& tile = tiles_[place];
        if (!tile) {
            tile = std::make_unique<Tile>();
            tile->level = point.place[2];
        }
        // Saves a search when the next point is in the same tile. The pointer stays valid, as
        // tiles are never removed.
        lastPlace_ = place;
        last_ = tile.get();
    }
    Cell& cell = last_->cells[static_cast<size_t>((k & 63) * tileSize + (i & 63))];
    const auto inX = static_cast<uint8_t>((x - column) * steps), inY = static_cast<uint8_t>((y - row) * steps);
    // At equal distance the earlier point stays.
    if (cell.isFilled && fromMiddle(cell.x, cell.y) <= fromMiddle(inX, inY)) return;
    count_ += !cell.isFilled;
    cell = {static_cast<float>(point.place[2] - last_->level), inX, inY, point.color, true};
}

void GroundCells::forEach(const std::function<void(const MatchedPoint& point)>& take) const {
    for (const auto& [place, tile] : tiles_)
        for (int64_t i = 0; i < tileSize * tileSize; ++i) {
            const Cell& cell = tile->cells[static_cast<size_t>(i)];
            if (!cell.isFilled) continue;
            const auto column = static_cast<double>(place.second * tileSize + i % tileSize),
                       row = static_cast<double>(place.first * tileSize + i / tileSize);
            // Half a step more gives the middle of the stored step, at most 1/512 of a cell off.
            take({{(column + (cell.x + 0.5) / steps) * cell_, (row + (cell.y + 0.5) / steps) * cell_,
                   tile->level + cell.height},
                  cell.color});
        }
}

}  // namespace vexa

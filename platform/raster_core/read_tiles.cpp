/*
 * Works out which tiles of a raster have to be read. `tilesToRead` divides the sampled cells into
 * tiles; if there are filled windows, it converts them to sampled cells and lets `retain` keep the
 * tiles they touch. Without a list of windows all tiles stay, with an empty list none.
 */
#include "platform/raster_core/read_tiles.h"

#include <cmath>

namespace vexa {

void Tiles::retain(std::span<const CellWindow> windows) {
    std::vector<int64_t> tiles;
    for (const CellWindow& window : windows) {
        // Windows may reach beyond the grid, not least by the margin that `tilesToRead` adds.
        const CellWindow inside = window.intersection({0, 0, grid_.columns, grid_.rows});
        if (inside.isEmpty()) continue;
        const int64_t right = (inside.column + inside.columns - 1) / tileWidth_,
                      bottom = (inside.row + inside.rows - 1) / tileHeight_;
        for (int64_t row = inside.row / tileHeight_; row <= bottom; ++row)
            for (int64_t column = inside.column / tileWidth_; column <= right; ++column)
                tiles.push_back(row * across_ + column);
    }
    // Windows can share tiles, and each tile must be read once and in ascending order.
    std::ranges::sort(tiles);
    const auto repeated = std::ranges::unique(tiles);
    tiles.erase(repeated.begin(), repeated.end());
    touchedTiles_ = std::move(tiles);
}

Tiles tilesToRead(const PixelSource& source, int32_t tileWidth, int32_t tileHeight, const TileReading& how) {
    const SampledCells cells(source.shape()->grid, how);
    Tiles tiles(cells.grid, tileWidth, tileHeight);
    if (!how.filledWindows) return tiles;
    std::vector<CellWindow> windows = *how.filledWindows;
    for (CellWindow& window : windows) {  // in sampled cells, with a margin for those whose centres lie outside
        const auto first = [](int64_t cell, int64_t start, double step) {
            return static_cast<int64_t>(std::floor(static_cast<double>(cell - start) / step)) - 1;
        };
        const auto count = [](int64_t size, double step) {
            return static_cast<int64_t>(std::ceil(static_cast<double>(size) / step)) + 3;
        };
        // With a step of 4 and a part that starts at 0, a window of columns 10 to 14 becomes
        // sampled columns 1 to 5; it touches 2 and 3.
        window = {first(window.column, cells.part.column, cells.stepX), first(window.row, cells.part.row, cells.stepY),
                  count(window.columns, cells.stepX), count(window.rows, cells.stepY)};
    }
    tiles.retain(windows);
    return tiles;
}

}  // namespace vexa

/*
 * Finds the images that overlap an area without testing them all. The constructor lists each image
 * in the grid cells that its extent touches; a query collects the images of the cells that its
 * area touches, then compares exact extents. Both use cellsOf, so an image and an area that
 * overlap have a cell in common.
 */
#include "color/image_index.h"

#include <algorithm>
#include <cmath>

namespace vexa {

ImageIndex::ImageIndex(std::span<const Box2> extents) : extents_(extents.begin(), extents.end()) {
    Box2 all;
    for (const Box2& extent : extents_) all.add(extent);
    if (!(all.width() > 0) || !(all.height() > 0)) return;
    // Gives about one cell per image: 100 images over 1000 x 1000 units make cells of 100 units.
    // For a long, thin mosaic, the second limit keeps the longer side at about 4096 cells.
    const double side = std::sqrt(all.width() * all.height() / static_cast<double>(extents_.size())),
                 longest = std::max(all.width(), all.height());
    const double cell = std::max(side, longest / 4096);
    grid_ = GridGeometry::fitted(all, cell, cell, CellCount::covering);
    cells_.resize(static_cast<size_t>(grid_.cellCount()));
    for (size_t i = 0; i < extents_.size(); ++i) {
        const CellWindow touched = cellsOf(extents_[i]);
        for (int64_t row = touched.row; row < touched.row + touched.rows; ++row)
            for (int64_t column = touched.column; column < touched.column + touched.columns; ++column)
                cells_[static_cast<size_t>(row * grid_.columns + column)].push_back(static_cast<int32_t>(i));
    }
}

CellWindow ImageIndex::cellsOf(const Box2& area) const {
    if (cells_.empty() || area.isEmpty()) return {};
    const Coord from = grid_.cellsAt({area.xMin, area.yMax}), to = grid_.cellsAt({area.xMax, area.yMin});
    const auto at = [](double place, int32_t count) {
        // Places beyond the grid go to its outermost cells, so the right and lower edges of the
        // mosaic don't lead past the last cell.
        return static_cast<int64_t>(std::clamp(std::floor(place), 0.0, count - 1.0));
    };
    const int64_t column = at(from.x, grid_.columns), row = at(from.y, grid_.rows);
    return {column, row, at(to.x, grid_.columns) - column + 1, at(to.y, grid_.rows) - row + 1};
}

std::vector<int32_t> ImageIndex::touching(const Box2& area) const {
    std::vector<int32_t> found;
    const CellWindow touched = cellsOf(area);
    for (int64_t row = touched.row; row < touched.row + touched.rows; ++row)
        for (int64_t column = touched.column; column < touched.column + touched.columns; ++column)
            for (const int32_t image : cells_[static_cast<size_t>(row * grid_.columns + column)]) {
                const Box2 common = extents_[static_cast<size_t>(image)].common(area);
                if (common.width() > 0 && common.height() > 0) found.push_back(image);
            }
    // An image is found once in each cell that it shares with the area.
    std::ranges::sort(found);
    found.erase(std::unique(found.begin(), found.end()), found.end());
    return found;
}

}  // namespace vexa

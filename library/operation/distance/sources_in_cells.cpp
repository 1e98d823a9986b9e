/*
 * Presents a raster of small cells on a grid of larger ones by copying, for each large cell, the
 * valid small cell nearest to its middle. The constructor publishes the fine raster's shape with
 * the large grid in place of its own. readCells then uses Inside to turn large columns and rows
 * into ranges of small ones, reads one block of small cells for each row and band, and searches it
 * cell by cell.
 */
#include "operation/distance/sources_in_cells.h"

#include "platform/raster_core/owned_plane.h"

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

// The smaller cells, along one axis, whose middles lie in a cell that begins at `start` and is `size` of them long.
struct Inside {
    // Small cell i has its middle at i + 0.5, which gives the ceiling of start - 0.5 as the first
    // one inside. With start 2 and size 3, first is 2, end is 5 (exclusive) and middle is 3,
    // counted so that a whole number is a cell's middle. The 1e-6 absorbs rounding errors, and a
    // middle on a border belongs to the later cell. Clamping `end` from `first` on leaves an empty
    // range outside the raster.
    Inside(double start, double size, int64_t all)
        : first(std::clamp(static_cast<int64_t>(std::ceil(start - 0.5 - 1e-6)), int64_t{0}, all)),
          end(std::clamp(static_cast<int64_t>(std::ceil(start + size - 0.5 - 1e-6)), first, all)),
          middle(start + size / 2 - 0.5) {}
    int64_t first, end;
    double middle;
};

}  // namespace

// fine_ is declared before grid_ and so is already set when grid_ is taken from it.
SourcesInCells::SourcesInCells(std::shared_ptr<const PixelSource> fine, const GridGeometry& cells)
    : fine_(std::move(fine)), grid_(fine_->shape()->grid) {
    SourceShape shape = *fine_->shape();
    shape.grid = cells;
    shape_ = std::make_shared<const SourceShape>(std::move(shape));
}

void SourcesInCells::readCells(int32_t first, const CellWindow& window, std::span<const Plane> planes) const {
    const GridGeometry& cells = shape_->grid;
    // Sizes of a large cell in small ones: 30 over 10 gives 3.
    const double width = cells.cellWidth / grid_.cellWidth, height = cells.cellHeight / grid_.cellHeight;
    const Coord origin = grid_.cellsAt({cells.left, cells.top});
    std::vector<Inside> across;
    for (int64_t x = window.column; x < window.column + window.columns; ++x)
        across.emplace_back(origin.x + static_cast<double>(x) * width, width, grid_.columns);
    // The ranges ascend, so the first and the last enclose all of them. The window needs at least
    // one column.
    const int64_t left = across.front().first, columns = across.back().end - left;
    for (int64_t y = 0; y < window.rows; ++y) {
        const Inside up(origin.y + static_cast<double>(window.row + y) * height, height, grid_.rows);
        const int64_t rows = up.end - up.first;
        for (size_t band = 0; band < planes.size(); ++band) {
            const Plane& target = planes[band];
            const size_t start = static_cast<size_t>(y) * static_cast<size_t>(target.width);
            // The row starts out invalid and stays so where no valid small cell is found, or where
            // the row lies outside the fine raster.
            target.valid.fill(start, across.size(), false);
            if (columns <= 0 || rows <= 0) continue;
            const OwnedPlane small(static_cast<int32_t>(columns), static_cast<int32_t>(rows), target.type);
            fine_->read(first + static_cast<int32_t>(band),
                        {static_cast<double>(left), static_cast<double>(up.first), static_cast<double>(columns),
                         static_cast<double>(rows)},
                        small.plane());
            visitPlane(target, [&](const auto& view) {
                // The small plane was made with the target's type, so pixels are copied without
                // conversion.
                const auto there = small.plane().as<std::remove_cvref_t<decltype(*view.pixels)>>();
                for (size_t i = 0; i < across.size(); ++i) {
                    double nearest = std::numeric_limits<double>::infinity();
                    for (int64_t row = 0; row < rows; ++row)
                        for (int64_t column = across[i].first; column < across[i].end; ++column) {
                            const auto from = static_cast<size_t>(row * columns + column - left);
                            if (!there.valid.isValid(from)) continue;
                            // Distances are in map units, because cells needn't be square: with
                            // cells 10 wide and 20 high, the next column is nearer than the next
                            // row.
                            const double far =
                                std::hypot((static_cast<double>(column) - across[i].middle) * grid_.cellWidth,
                                           (static_cast<double>(up.first + row) - up.middle) * grid_.cellHeight);
                            if (!(far < nearest)) continue;
                            nearest = far;
                            view.pixels[start + i] = there.pixels[from];
                            view.valid.set(start + i);
                        }
                }
            });
        }
    }
}

}  // namespace vexa

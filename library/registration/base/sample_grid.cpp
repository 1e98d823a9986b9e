/*
 * Lays two grids over one extent: the blocks, and quarters of half their width and height.
 * Footprints and exclusions are rasterised into the quarters as they come, so their order matters:
 * an exclusion clears what was added before it, and a later footprint counts again from zero.
 * countImages then derives the blocks from the quarters, and has to run again after a further
 * change.
 */
#include "registration/base/sample_grid.h"

#include "platform/com/error.h"
#include "platform/geometry/shape_algebra.h"
#include "platform/raster_core/polygon_rasterizer.h"

#include <algorithm>
#include <cmath>
#include <ranges>

namespace vexa {
namespace {

constexpr double roundingShare = 0.2;  // the share of a block that makes another row or column
constexpr double mostBlocks = 1 << 28;

}  // namespace

SampleGrid::SampleGrid(const Box2& extent, double block) {
    // Adding 0.8 before rounding down turns a rest of a fifth or more into a block: 42.5 / 10
    // gives floor(5.05) = 5 columns, while 41 / 10 gives floor(4.9) = 4.
    const double columns = std::floor(extent.width() / block + 1 - roundingShare),
                 rows = std::floor(extent.height() / block + 1 - roundingShare);
    // Written as negations so that NaN fails too. The limit is tested on doubles, before the
    // casts, and keeps twice the columns and rows within int32_t.
    if (!(block > 0) || !(columns >= 1 && rows >= 1 && columns * rows <= mostBlocks))
        fail(E_FAIL, "The images can't be cut into blocks of this size.");
    grid_ = {extent.xMin, extent.yMax, block, block, static_cast<int32_t>(columns), static_cast<int32_t>(rows)};
    fine_ = {extent.xMin, extent.yMax, block / 2, block / 2, 2 * grid_.columns, 2 * grid_.rows};
    quarters_.resize(static_cast<size_t>(fine_.cellCount()));
    blocks_.resize(static_cast<size_t>(grid_.cellCount()));
}

CellWindow SampleGrid::windowOf(const Box2& area) const {
    const Coord from = grid_.cellsAt({area.xMin, area.yMax}), to = grid_.cellsAt({area.xMax, area.yMin});
    const auto range = [](double first, double last, int32_t count) {
        // The end comes first because the beginning is held below it, which leaves at least one
        // block. Columns from 0.9 to 3.1 give the end floor(3.9) = 3 and the beginning floor(1.1)
        // = 1, so two.
        const auto end = static_cast<int64_t>(std::clamp(std::floor(last + 1 - roundingShare), 1.0, double(count)));
        const auto begin = static_cast<int64_t>(std::clamp(std::floor(first + roundingShare), 0.0, double(end - 1)));
        return std::pair(begin, end - begin);
    };
    const auto [column, columns] = range(from.x, to.x, grid_.columns);
    const auto [row, rows] = range(from.y, to.y, grid_.rows);
    return {column, row, columns, rows};
}

std::vector<SampleGrid::Cell> SampleGrid::cellsIn(const CellWindow& window) {
    std::vector<Cell> cells;
    for (int64_t column = window.column; column < window.column + window.columns; ++column)
        for (int64_t row = window.row; row < window.row + window.rows; ++row)
            cells.emplace_back(static_cast<int32_t>(column), static_cast<int32_t>(row));
    return cells;
}

CellWindow SampleGrid::windowAround(const std::vector<Cell>& cells) {
    if (cells.empty()) return {};
    const auto [left, right] = std::ranges::minmax(cells | std::views::keys);
    const auto [top, bottom] = std::ranges::minmax(cells | std::views::values);
    return {left, top, right - left + 1, bottom - top + 1};
}

template<class Work> void SampleGrid::forEachQuarter(const Shape& area, Work&& work) {
    PolygonRasterizer cells(fine_, {0, 0, fine_.columns, fine_.rows});
    cells.add(area);
    for (PolygonRasterizer::Run run; cells.nextRun(run);)
        for (int32_t column = run.firstColumn; column <= run.lastColumn; ++column)
            work(quarters_[static_cast<size_t>(run.row) * static_cast<size_t>(fine_.columns) +
                           static_cast<size_t>(column)]);
}

void SampleGrid::add(const Shape& footprint) {
    if (footprint.isEmpty()) return;
    forEachQuarter(bufferOf(footprint, grid_.cellHeight / 2), [](uint8_t& count) {
        // A full count stays at 254, as further steps would reach the mark of callers and then
        // wrap to 0.
        if (count < maxCount) ++count;
    });
}
void SampleGrid::exclude(const Shape& area) {
    forEachQuarter(area, [](uint8_t& count) { count = 0; });
}
void SampleGrid::keepOnly(const Shape& area) { exclude(differenceOf(polygonOf(fine_.extent()), area)); }

// Overwrites the blocks, marks of callers included, with the highest of their four quarters. The
// quarters stay, so more can be excluded and counted afterwards.
void SampleGrid::countImages() {
    const auto quarter = [&](int32_t column, int32_t row) {
        return quarters_[static_cast<size_t>(row) * static_cast<size_t>(fine_.columns) + static_cast<size_t>(column)];
    };
    for (int32_t row = 0; row < grid_.rows; ++row)
        for (int32_t column = 0; column < grid_.columns; ++column)
            countAt(column, row) = std::max({quarter(2 * column, 2 * row), quarter(2 * column + 1, 2 * row),
                                             quarter(2 * column, 2 * row + 1), quarter(2 * column + 1, 2 * row + 1)});
}

}  // namespace vexa

/*
 * Finds the nearest source of each cell in blocks that span the full width of the raster. run
 * notes the first and last source in each column of a block, nextStage turns these into the
 * nearest sources beyond the block's edges, and save uses them to complete the columns and then
 * searches along the rows. The notes are in edges_, which prepare must size beforehand and which
 * save uses up block by block. Derived classes supply the sources and receive the result.
 */
#include "operation/generalization/nearest_source.h"

#include <cmath>
#include <cstdlib>

namespace vexa {

// Keeps about the number of cells that a block has by default, but reshapes it to the raster's
// width. An input's tile height is followed only if a row of its tiles holds at most four times
// that number, since blocks would otherwise take too much memory.
BlockGrid NearestSourceOperation::grid(const Box2* extent) const {
    BlockGrid grid = Operation::grid(extent);
    const int64_t cells = int64_t{grid.blockWidth} * grid.blockHeight, width = std::max(1, grid.area.width);
    // Each block keeps two rows of sources, which limits the number of blocks in very wide rasters.
    const double fewest = std::sqrt(grid.area.height) / 3;
    // With 1024 by 1024 cells per block and a raster 4096 cells wide, a block gets 256 rows. If
    // the raster is wider than a whole block has cells, the division gives 0, hence the 1.
    int64_t height = std::max<int64_t>({cells / width, static_cast<int64_t>(fewest), 1});
    // Blocks are aligned with the tiles of the inputs, as a tile that lies in two blocks is decompressed twice.
    for (const auto& [name, input] : inputs())
        if (const int64_t tile = input.shape->blockHeight; tile > 1 && tile * width <= 4 * cells)
            height = (height + tile - 1) / tile * tile;
    grid.blockWidth = static_cast<int32_t>(width);
    grid.blockHeight = static_cast<int32_t>(std::min<int64_t>(height, std::max(1, grid.area.height)));
    return grid;
}

void NearestSourceOperation::prepare(const BlockGrid& grid) {
    Operation::prepare(grid);
    // run fills only the entry of its own block, so the list must have its full length before the
    // first run.
    edges_.assign(static_cast<size_t>(grid.count()), {});
}

// Must give the same sources in run and in save, as the edges found in the one are combined with
// the columns of the other.
OperationBlock NearestSourceOperation::sourcesOf(int32_t index) {
    const Box own = blocks().block(index);
    OperationBlock block{index, own, own, true, {}};
    // The order of the planes follows the enum of rowsBelow and sourceValue.
    for (const rstPixelType type : {PT_S32, PT_F64}) block.planes.emplace_back(own.width, own.height, type);
    int32_t* const rows = block.cells<int32_t>(rowsBelow);
    double* const values = block.cells<double>(sourceValue);
    // The value plane needs no such start, because a value counts only where the number of rows
    // isn't rowsIfMissing.
    std::fill_n(rows, own.cells(), rowsIfMissing);
    findSources(block, [&](size_t i, double found) { rows[i] = 0, values[i] = found; });
    return block;
}

std::vector<int32_t> NearestSourceOperation::run(int32_t index, bool) {
    // A single block has no neighbours to exchange with. Its edges stay empty, which lookUpAndDown
    // treats as having no sources.
    if (blocks().count() == 1) return {};
    const OperationBlock block = sourcesOf(index);
    const int32_t* rows = block.cells<int32_t>(rowsBelow);
    const double* values = block.cells<double>(sourceValue);
    Edges edges{std::vector<Edge>(static_cast<size_t>(block.ownCells.width)), {}};
    edges.sourcesBelow = edges.sourcesAbove;
    // Rows are visited from top to bottom. So sourcesAbove is overwritten until it holds the last
    // source of the column, whereas sourcesBelow keeps the first: sources in rows 12 and 40 leave
    // 40 and 12. Until nextStage these are the block's own sources, not yet those beyond its
    // edges.
    for (int32_t row = block.ownCells.row; row < block.ownCells.endRow(); ++row)
        for (size_t column = 0; column < edges.sourcesAbove.size(); ++column, ++rows, ++values) {
            if (*rows != 0) continue;
            edges.sourcesAbove[column] = {row, *values};
            if (edges.sourcesBelow[column].row == rowsIfMissing) edges.sourcesBelow[column] = {row, *values};
        }
    edges_[static_cast<size_t>(index)] = std::move(edges);
    return {};
}

// Passes the last sources of each block down to the blocks below it, and the first ones up to those above it.
bool NearestSourceOperation::nextStage() {
    // Gives each block what has arrived from the blocks before it, then lets the block's own
    // source replace that for the next ones. If the last sources of three blocks are in row 40,
    // nowhere and in row 250, the blocks receive nothing, 40 and 40.
    const auto pass = [](std::vector<Edge>& passed, std::vector<Edge>& edge) {
        passed.resize(edge.size());
        for (size_t column = 0; column < edge.size(); ++column) {
            const Edge own = std::exchange(edge[column], passed[column]);
            if (own.row != rowsIfMissing) passed[column] = own;
        }
    };
    std::vector<Edge> above, below;
    for (Edges& edges : edges_) pass(above, edges.sourcesAbove);
    for (auto edges = edges_.rbegin(); edges != edges_.rend(); ++edges) pass(below, edges->sourcesBelow);
    // One exchange is enough, since a source is carried on across any number of blocks that have
    // none in that column.
    return false;
}

void NearestSourceOperation::save(int32_t index) {
    OperationBlock block = sourcesOf(index);
    // Taking the edges out frees their memory as soon as the block is done. It also means that a
    // block can be saved only once per run.
    lookUpAndDown(block, std::exchange(edges_[static_cast<size_t>(index)], {}));
    writeResults(block);
}

// Completes each column by one pass down and one pass up, each carrying along the last source it
// met, beginning with the one beyond the block's edge.
void NearestSourceOperation::lookUpAndDown(OperationBlock& block, const Edges& edges) const {
    // The limit keeps an infinite reach within the range of int32_t and below rowsIfMissing. Rows
    // are cut to whole ones: a reach of 10 with cells 4 high allows 2.
    const auto maxRows = static_cast<int32_t>(std::min(reach / cellLength, double{rowsIfMissing - 1}));
    const auto pass = [&](std::vector<Edge> sources, int32_t first, int32_t end) {
        sources.resize(static_cast<size_t>(block.ownCells.width));
        for (int32_t row = first; row != end; row += first < end ? 1 : -1) {
            int32_t* const rows = block.cells<int32_t>(rowsBelow) + block.indexOf(block.ownCells.column, row);
            double* const values = block.cells<double>(sourceValue) + block.indexOf(block.ownCells.column, row);
            for (size_t i = 0; i < sources.size(); ++i) {
                Edge& source = sources[i];
                if (rows[i] == 0) source = {row, values[i]};
                if (rows[i] == 0 || source.row == rowsIfMissing) continue;
                const int32_t there = source.row - row, far = std::abs(there), now = std::abs(rows[i]);
                // An empty cell counts as rowsIfMissing rows away, so anything in reach beats it.
                // For a cell in row 12 between sources in rows 10 and 14, the way down enters -2,
                // and the way up replaces it by 2 only if the lower source has the smaller value.
                if (far > maxRows || far > now || (far == now && values[i] <= source.value)) continue;
                rows[i] = there;
                values[i] = source.value;
            }
        }
    };
    // Down comes first, so that the upper source stays where distance and value are equal.
    pass(edges.sourcesAbove, block.ownCells.row, block.ownCells.endRow());
    pass(edges.sourcesBelow, block.ownCells.endRow() - 1, block.ownCells.row - 1);
}

// Expects columns completed by lookUpAndDown, and room for a whole row in `nearest`. Each column
// offers one source; a list keeps those that are nearest somewhere in the row, from left to right,
// with the cell where each begins to lead. A second walk along the row then reads off the result.
void NearestSourceOperation::findNearest(const OperationBlock& block, int32_t row, std::span<Source> nearest) const {
    const size_t first = block.indexOf(block.ownCells.column, row);
    const int32_t* const rows = block.cells<int32_t>(rowsBelow) + first;
    const double* const values = block.cells<double>(sourceValue) + first;
    // Square numbers of whole cells are exact, so that ties are recognised.
    const double rowSquare = cellLength * cellLength;
    const auto upDown = [&](const Source& source) { return rowSquare * source.rows * source.rows; };

    // Whether the source of the right column is better than that of the left one for the cell at x. If so, it is better
    // for all cells to the right as well.
    const auto isBetter = [&](const Source& right, const Source& left, double x) {
        const double a = std::abs(x - right.column), b = std::abs(x - left.column);
        const double farA = a * a + upDown(right), farB = b * b + upDown(left);
        if (farA != farB) return farA < farB;
        // Steps count cells, whatever their height. Offsets of 5 columns, and of 3 columns and 4
        // rows, are both 5 long with square cells, but take 5 and 7 steps.
        const double stepsA = a + std::abs(right.rows), stepsB = b + std::abs(left.rows);
        if (fewestStepsFirst && stepsA != stepsB) return stepsA < stepsB;
        // Rows are negative upwards, so the smaller number is the upper source. If that is equal
        // too, the answer is false and the left source stays.
        return right.value != left.value ? right.value < left.value : right.rows < left.rows;
    };
    // The first cell for which the right source is better.
    const auto takeover = [&](const Source& right, const Source& left) {
        const double r = right.column, l = left.column;
        // The columns differ, as sources are added from left to right, so nothing is divided by
        // zero. For a source in column 2 of this row and one in column 6 two rows away, the point
        // is (8 + 4 / 4) / 2 = 4.5. Column 4 is nearer to the left one (4 against 8), column 5 to
        // the right one (5 against 9), so 5 is returned. Rounding down first leaves ties at a
        // whole column to isBetter.
        double x = std::floor((r + l + (upDown(right) - upDown(left)) / (r - l)) / 2);  // the point at equal distance
        while (!isBetter(right, left, x)) ++x;
        return x;
    };
    std::vector<std::pair<Source, double>> nearestSources;  // each source with the first cell that it is nearest to
    const int32_t start = block.ownCells.column, end = block.ownCells.endColumn();
    for (int32_t column = start; column < end; ++column) {
        const auto i = static_cast<size_t>(column - start);
        if (rows[i] == rowsIfMissing) continue;
        const Source source{column, rows[i], values[i]};
        double from = start;
        // If the new source takes over at or before the cell where the last one begins to lead,
        // the last one is nearest nowhere and is removed. Then the new one is compared with the
        // one before it.
        while (!nearestSources.empty() &&
               (from = std::max<double>(start, takeover(source, nearestSources.back().first))) <=
                   nearestSources.back().second)
            nearestSources.pop_back();
        if (nearestSources.empty()) from = start;
        // A source that would lead only beyond the right edge is left out.
        if (from < end) nearestSources.push_back({source, from});
    }
    // Starting cells increase along the list, so the index only moves forward, and the walk takes
    // time in proportion to the width.
    size_t index = 0;
    for (int32_t column = start; column < end; ++column) {
        Source& result = nearest[static_cast<size_t>(column - start)];
        result = {column, rowsIfMissing, 0};
        if (nearestSources.empty()) continue;
        while (index + 1 < nearestSources.size() && nearestSources[index + 1].second <= column) ++index;
        const Source& source = nearestSources[index].first;
        const double aside = column - source.column;
        // The reach is checked here again, since the columns were limited only by their vertical
        // distance.
        if (aside * aside + upDown(source) <= reach * reach) result = source;
    }
}

void NearestSourceOperation::writeResults(const OperationBlock& block) {
    const OwnedPlane result(block.ownCells.width, block.ownCells.height, PT_F64);
    const PlaneView<double> values = result.plane().as<double>();
    std::vector<Source> sources(static_cast<size_t>(block.ownCells.width));
    for (int32_t y = 0; y < block.ownCells.height; ++y) {
        findNearest(block, block.ownCells.row + y, sources);
        for (int32_t x = 0; x < block.ownCells.width; ++x) {
            const Source& source = sources[static_cast<size_t>(x)];
            values.at(x, y) = source.value;
            // Validity comes from the rows, not from the value: noValue is a proper source and
            // must reach writeNearest as valid.
            values.mask.put(values.index(x, y), source.rows != rowsIfMissing);
        }
    }
    writeNearest(block, result.plane());
}

}  // namespace vexa

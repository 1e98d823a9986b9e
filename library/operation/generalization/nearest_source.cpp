#include "operation/generalization/nearest_source.h"

#include <cmath>
#include <cstdlib>

namespace vexa {

BlockGrid NearestSourceOperation::grid(const Box2* extent) const {
    BlockGrid grid = Operation::grid(extent);
    const int64_t cells = int64_t{grid.blockWidth} * grid.blockHeight;
    grid.blockWidth = std::max(1, grid.area.width);
    grid.blockHeight =
        static_cast<int32_t>(std::clamp<int64_t>(cells / grid.blockWidth, 1, std::max(1, grid.area.height)));
    return grid;
}

void NearestSourceOperation::create(Block& block) {
    int32_t* const rows = block.cells<int32_t>(below);
    double* const values = block.cells<double>(value);
    std::fill_n(rows, block.box.cells(), unreached);
    findSources(block, [&](size_t i, double found) { rows[i] = 0, values[i] = found; });
}

void NearestSourceOperation::relax(Block& block) {
    int32_t* const rows = block.cells<int32_t>(below);
    double* const values = block.cells<double>(value);
    const double most = std::min(reach / cellLength, double{unreached - 1});
    const auto sweep = [&](int32_t row, int32_t from) {
        size_t i = block.at(block.own.column, row), n = block.at(block.own.column, from);
        for (const size_t end = i + static_cast<size_t>(block.own.width); i < end; ++i, ++n) {
            if (rows[n] == unreached) continue;
            const int32_t there = rows[n] + (from - row), far = std::abs(there), now = std::abs(rows[i]);
            if (far > most || far > now) continue;
            if (far == now && (values[n] > values[i] || (values[n] == values[i] && there >= rows[i]))) continue;
            rows[i] = there;
            values[i] = values[n];
        }
    };
    for (int32_t row = block.own.row; row < block.own.endRow(); ++row) sweep(row, row - 1);
    for (int32_t row = block.own.endRow() - 1; row >= block.own.row; --row) sweep(row, row + 1);
}

void NearestSourceOperation::findNearest(const Block& block, int32_t row, std::span<Source> nearest) const {
    const size_t first = block.at(block.own.column, row);
    const int32_t* const rows = block.cells<int32_t>(below) + first;
    const double* const values = block.cells<double>(value) + first;
    const double rowSquare = cellLength * cellLength;  // whole numbers stay exact, and so do their ties
    const auto upDown = [&](const Source& source) { return rowSquare * source.rows * source.rows; };

    // Whether a column's source is better than one to its left, for the cell at x. It is for all cells from some place on.
    const auto isBetter = [&](const Source& right, const Source& left, double x) {
        const double a = std::abs(x - right.column), b = std::abs(x - left.column);
        const double farA = a * a + upDown(right), farB = b * b + upDown(left);
        if (farA != farB) return farA < farB;
        const double stepsA = a + std::abs(right.rows), stepsB = b + std::abs(left.rows);
        if (fewestStepsFirst && stepsA != stepsB) return stepsA < stepsB;
        return right.value != left.value ? right.value < left.value : right.rows < left.rows;
    };
    // The first cell for which it is.
    const auto takeover = [&](const Source& right, const Source& left) {
        const double r = right.column, l = left.column;
        double x =
            std::floor((r + l + (upDown(right) - upDown(left)) / (r - l)) / 2);  // both are about equally far there
        while (!isBetter(right, left, x)) ++x;
        return x;
    };
    std::vector<std::pair<Source, double>> best;  // with the first cell that takes it
    const int32_t start = block.own.column, end = block.own.endColumn();
    for (int32_t column = start; column < end; ++column) {
        const auto i = static_cast<size_t>(column - start);
        if (rows[i] == unreached) continue;
        const Source source{column, rows[i], values[i]};
        double from = start;
        while (!best.empty() &&
               (from = std::max<double>(start, takeover(source, best.back().first))) <= best.back().second)
            best.pop_back();
        if (best.empty()) from = start;
        if (from < end) best.push_back({source, from});
    }
    size_t at = 0;
    for (int32_t column = start; column < end; ++column) {
        Source& found = nearest[static_cast<size_t>(column - start)];
        found = {column, unreached, 0};
        if (best.empty()) continue;
        while (at + 1 < best.size() && best[at + 1].second <= column) ++at;
        const Source& source = best[at].first;
        const double aside = column - source.column;
        if (aside * aside + upDown(source) <= reach * reach) found = source;
    }
}

void NearestSourceOperation::writeResults(const Block& block) {
    const OwnedPlane result(block.own.width, block.own.height, PT_F64);
    const PlaneView<double> values = result.plane().as<double>();
    std::vector<Source> sources(static_cast<size_t>(block.own.width));
    for (int32_t y = 0; y < block.own.height; ++y) {
        findNearest(block, block.own.row + y, sources);
        for (int32_t x = 0; x < block.own.width; ++x) {
            const Source& source = sources[static_cast<size_t>(x)];
            values.at(x, y) = source.value;
            values.valid.put(values.index(x, y), source.rows != unreached);
        }
    }
    writeNearest(block, result.plane());
}

}  // namespace vexa

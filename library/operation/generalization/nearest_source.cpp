#include "operation/generalization/nearest_source.h"

#include <cmath>
#include <cstdlib>

namespace vexa {
namespace {

constexpr int32_t unreached = 1 << 30;

// What a column offers to the cells of a row.
struct Offer {
    int64_t column, rows;  // where it is, and how far its source is above or below
    double value;
};

}  // namespace

BlockGrid NearestSourceOperation::grid(const Box2* extent) const {
    BlockGrid grid = Operation::grid(extent);
    const int64_t cells = int64_t{grid.blockWidth} * grid.blockHeight;
    grid.blockWidth = std::max(1, grid.area.width);
    grid.blockHeight =
        static_cast<int32_t>(std::clamp<int64_t>(cells / grid.blockWidth, 1, std::max(1, grid.area.height)));
    return grid;
}

void NearestSourceOperation::create(Block& block) {
    shared = 2;
    int32_t* const rows = block.cells<int32_t>(away);
    double* const values = block.cells<double>(value);
    std::fill_n(rows, block.box.cells(), unreached);
    findSources(block, [&](size_t i, double found) { rows[i] = 0, values[i] = found; });
}

void NearestSourceOperation::relax(Block& block) {
    int32_t* const rows = block.cells<int32_t>(away);
    double* const values = block.cells<double>(value);
    const auto sweep = [&](int32_t row, int32_t from) {
        size_t i = block.at(block.own.column, row), n = block.at(block.own.column, from);
        for (const size_t end = i + static_cast<size_t>(block.own.width); i < end; ++i, ++n) {
            const int32_t far = rows[n] + 1;
            if (far > reach || far > rows[i] || (far == rows[i] && values[n] >= values[i]) || rows[n] == unreached)
                continue;
            rows[i] = far;
            values[i] = values[n];
        }
    };
    for (int32_t row = block.own.row; row < block.own.endRow(); ++row) sweep(row, row - 1);
    for (int32_t row = block.own.endRow() - 1; row >= block.own.row; --row) sweep(row, row + 1);
}

void NearestSourceOperation::writeResults(const Block& block) {
    const int32_t* const rows = block.cells<int32_t>(away);
    const double* const values = block.cells<double>(value);
    const OwnedPlane result(block.own.width, block.own.height, PT_F64);
    const PlaneView<double> nearest = result.plane().as<double>();
    nearest.valid.clearAll();

    // Whether a column's offer is better than one to its left, for the cell at x. It is for all cells from some place on.
    const auto isBetter = [this](const Offer& right, const Offer& left, int64_t x) {
        const int64_t a = std::abs(x - right.column), b = std::abs(x - left.column);
        const int64_t farA = a * a + right.rows * right.rows, farB = b * b + left.rows * left.rows;
        if (farA != farB) return farA < farB;
        if (fewestStepsFirst && a + right.rows != b + left.rows) return a + right.rows < b + left.rows;
        return right.value < left.value;
    };
    // The first cell for which it is.
    const auto takeover = [&](const Offer& right, const Offer& left) {
        const int64_t apart = right.column - left.column;
        const int64_t sum =
            right.column * right.column - left.column * left.column + right.rows * right.rows - left.rows * left.rows;
        // Both are equally far at sum / (2 apart).
        int64_t x = sum / (2 * apart);
        if (x * 2 * apart < sum) ++x;
        return isBetter(right, left, x) ? x : x + 1;
    };
    std::vector<std::pair<Offer, int64_t>> best;  // with the first cell that takes it
    for (int32_t y = 0; y < block.own.height; ++y) {
        best.clear();
        const size_t first = block.at(block.own.column, block.own.row + y);
        for (int64_t x = 0; x < block.own.width; ++x) {
            const size_t i = first + static_cast<size_t>(x);
            if (rows[i] == unreached) continue;
            const Offer offer{x, rows[i], values[i]};
            int64_t from = 0;
            while (!best.empty() &&
                   (from = std::max<int64_t>(0, takeover(offer, best.back().first))) <= best.back().second)
                best.pop_back();
            if (best.empty()) from = 0;
            if (from < block.own.width) best.push_back({offer, from});
        }
        if (best.empty()) continue;
        size_t at = 0;
        for (int32_t x = 0; x < block.own.width; ++x) {
            while (at + 1 < best.size() && best[at + 1].second <= x) ++at;
            const Offer& offer = best[at].first;
            const int64_t aside = x - offer.column;
            if (reach < unreached && aside * aside + offer.rows * offer.rows > reach * reach) continue;
            nearest.at(x, y) = offer.value;
            nearest.valid.set(nearest.index(x, y));
        }
    }
    writeNearest(block, result.plane());
}

}  // namespace vexa

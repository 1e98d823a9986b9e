// Stores a value for each cell on the edges of all blocks, for joining the blocks afterwards. Blocks can fill in their
// own parts in parallel.
#pragma once

#include "operation/framework/block_grid.h"

#include <vector>

namespace vexa {

template<class T> class EdgeCells {
public:
    explicit EdgeCells(const BlockGrid& grid) : grid_(grid), cells_(static_cast<size_t>(grid.count())) {}

    // Calls value(column, row) for each cell on the edge of the block.
    template<class Value> void fill(int32_t block, Value&& value) {
        const Box own = grid_.block(block);
        auto& cells = cells_[static_cast<size_t>(block)];
        cells.resize(static_cast<size_t>(2 * own.width + 2 * own.height));
        forEach(own, [&](int32_t column, int32_t row) { cells[place(own, column, row)] = value(column, row); });
    }
    T& cellAt(int32_t column, int32_t row) {
        const int32_t block = grid_.blockOf(column, row);
        return cells_[static_cast<size_t>(block)][place(grid_.block(block), column, row)];
    }
    // Calls work(cell, other) once for each pair of neighbours that lie in different blocks.
    template<class Work> void forEachPair(Work&& work) {
        for (int32_t block = 0; block < grid_.count(); ++block) {
            const Box own = grid_.block(block);
            forEach(own, [&](int32_t column, int32_t row) {
                for (size_t k = 0; k < 8; ++k) {
                    const int32_t c = column + fmm::columnStep[k], r = row + fmm::rowStep[k];
                    if (own.contains(c, r) || !grid_.area.contains(c, r) || grid_.blockOf(c, r) < block) continue;
                    work(cellAt(column, row), cellAt(c, r));
                }
            });
        }
    }
    template<class Work> static void forEach(const Box& ownCells, Work&& work) {
        for (int32_t column = ownCells.column; column < ownCells.endColumn(); ++column) {
            work(column, ownCells.row);
            if (ownCells.height > 1) work(column, ownCells.endRow() - 1);
        }
        for (int32_t row = ownCells.row + 1; row < ownCells.endRow() - 1; ++row) {
            work(ownCells.column, row);
            if (ownCells.width > 1) work(ownCells.endColumn() - 1, row);
        }
    }

private:
    static size_t place(const Box& own, int32_t column, int32_t row) {
        const int32_t x = column - own.column, y = row - own.row;
        if (y == 0) return static_cast<size_t>(x);
        if (y == own.height - 1) return static_cast<size_t>(own.width + x);
        return static_cast<size_t>(2 * own.width + (x == 0 ? 0 : own.height) + y);
    }

    BlockGrid grid_;
    std::vector<std::vector<T>> cells_;
};

}  // namespace vexa

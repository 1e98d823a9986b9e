// Depression filling with a block-wise priority flood (Barnes 2016): finds the level to which water rises in each cell
// before it can leave the surface.
//
// Each block is flooded from its edges inwards, as if water could leave it there. Cells that drain through the same
// part of the edge form a basin, and where two basins touch, the lowest saddle between them is recorded. The saddles of
// all blocks give the final level of each basin. The level of a cell is the higher one of its own and its basin's. All
// levels are heights that occur in the surface, never sums, so the result is exact and doesn't depend on the blocks.
#pragma once

#include "operation/framework/edge_cells.h"
#include "operation/hydrology/monotone_queue.h"
#include "platform/raster_core/bit_mask.h"

#include <limits>
#include <unordered_map>

namespace vexa {

struct Saddle {
    int32_t a, b;  // the adjoining basins
    double height;
};

// `ownCells` contains the cells to flood. `box`, which `heights` and `mask` cover, is larger by one cell on each side. Next
// to cells without data, water leaves the surface: such cells belong to basin 0. Other basins are numbered from 1;
// cells without data get -1. On return, `heights` contains the levels.
template<class Number> struct BlockFlood {
    int32_t basins = 1;
    std::vector<Saddle> saddles;

    void run(const Box& ownCells, const Box& box, Number* heights, const BitMask& mask, int32_t* basin) {
        enum : int32_t { none = -1, unseen = -2, waiting = -3 };
        ptrdiff_t steps[8];
        for (size_t k = 0; k < 8; ++k) steps[k] = fmm::rowStep[k] * ptrdiff_t{box.width} + fmm::columnStep[k];
        const auto cells = static_cast<size_t>(box.cells());
        std::fill(basin, basin + cells, none);

        MonotoneQueue<Number, uint32_t> queue;
        for (int32_t row = ownCells.row; row < ownCells.endRow(); ++row)
            for (int32_t column = ownCells.column; column < ownCells.endColumn(); ++column) {
                const auto i = static_cast<size_t>(box.at(column, row));
                if (!mask.isValid(i)) continue;
                bool outlet = false;
                for (const ptrdiff_t step : steps) outlet |= !mask.isValid(i + static_cast<size_t>(step));
                const bool edge = row == ownCells.row || row == ownCells.endRow() - 1 || column == ownCells.column ||
                                  column == ownCells.endColumn() - 1;
                basin[i] = outlet ? 0 : edge ? waiting : unseen;
                if (outlet || edge) queue.add(heights[i], static_cast<uint32_t>(i));
            }

        std::unordered_map<uint64_t, Number> saddleHeights;  // height of the saddle between two basins
        std::vector<uint32_t> pit;                           // cells below the water level, which needn't be queued
        while (!pit.empty() || !queue.empty()) {
            uint32_t i;
            if (pit.empty()) i = queue.pop();
            else {
                i = pit.back();
                pit.pop_back();
            }
            if (basin[i] == waiting) basin[i] = basins++;
            const int32_t ownBasin = basin[i];
            const Number level = heights[i];
            for (const ptrdiff_t step : steps) {
                const size_t n = i + static_cast<size_t>(step);
                const int32_t otherBasin = basin[n];
                if (otherBasin == ownBasin || otherBasin == none) continue;
                if (otherBasin == unseen) {
                    basin[n] = ownBasin;
                    if (heights[n] <= level) {
                        heights[n] = level;
                        pit.push_back(static_cast<uint32_t>(n));
                    } else {
                        queue.add(heights[n], static_cast<uint32_t>(n));
                    }
                } else if (otherBasin == waiting) {
                    basin[n] = ownBasin;  // the cell is queued already
                } else {
                    const uint64_t pair =
                        uint64_t(std::min(ownBasin, otherBasin)) << 32 | uint32_t(std::max(ownBasin, otherBasin));
                    const Number height = std::max(level, heights[n]);
                    const auto [at, isNew] = saddleHeights.try_emplace(pair, height);
                    if (!isNew && height < at->second) at->second = height;
                }
            }
        }
        for (const auto& [pair, height] : saddleHeights)
            saddles.push_back({static_cast<int32_t>(pair >> 32), static_cast<int32_t>(pair & 0xFFFFFFFF),
                               static_cast<double>(height)});
    }
};

// The water level of each basin at which it overflows into basin 0, directly or through others; infinite if it never
// does.
std::vector<double> basinLevels(size_t basins, const std::vector<Saddle>& saddles);

}  // namespace vexa

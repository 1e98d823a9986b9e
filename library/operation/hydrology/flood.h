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

// `own` contains the cells to flood. `box`, which `heights` and `valid` cover, is larger by one cell on each side. Next
// to cells without data, water leaves the surface: such cells belong to basin 0. Other basins are numbered from 1;
// cells without data get -1. On return, `heights` contains the levels.
template<class Number> struct BlockFlood {
    int32_t basins = 1;
    std::vector<Saddle> saddles;

    void run(const Box& own, const Box& box, Number* heights, const BitMask& valid, int32_t* basin) {
        enum : int32_t { none = -1, unseen = -2, waiting = -3 };
        ptrdiff_t steps[8];
        for (size_t k = 0; k < 8; ++k) steps[k] = fmm::rowStep[k] * ptrdiff_t{box.width} + fmm::columnStep[k];
        const auto cells = static_cast<size_t>(box.cells());
        std::fill(basin, basin + cells, none);

        MonotoneQueue<Number, uint32_t> queue;
        for (int32_t row = own.row; row < own.endRow(); ++row)
            for (int32_t column = own.column; column < own.endColumn(); ++column) {
                const auto i = static_cast<size_t>(box.at(column, row));
                if (!valid.isValid(i)) continue;
                bool outlet = false;
                for (const ptrdiff_t step : steps) outlet |= !valid.isValid(i + static_cast<size_t>(step));
                const bool edge =
                    row == own.row || row == own.endRow() - 1 || column == own.column || column == own.endColumn() - 1;
                basin[i] = outlet ? 0 : edge ? waiting : unseen;
                if (outlet || edge) queue.add(heights[i], static_cast<uint32_t>(i));
            }

        std::unordered_map<uint64_t, Number> lowest;  // height of the saddle between two basins
        std::vector<uint32_t> pit;                    // cells below the water level, which needn't be queued
        while (!pit.empty() || !queue.empty()) {
            uint32_t i;
            if (pit.empty()) i = queue.take();
            else {
                i = pit.back();
                pit.pop_back();
            }
            if (basin[i] == waiting) basin[i] = basins++;
            const int32_t here = basin[i];
            const Number level = heights[i];
            for (const ptrdiff_t step : steps) {
                const size_t n = i + static_cast<size_t>(step);
                const int32_t there = basin[n];
                if (there == here || there == none) continue;
                if (there == unseen) {
                    basin[n] = here;
                    if (heights[n] <= level) {
                        heights[n] = level;
                        pit.push_back(static_cast<uint32_t>(n));
                    } else {
                        queue.add(heights[n], static_cast<uint32_t>(n));
                    }
                } else if (there == waiting) {
                    basin[n] = here;  // the cell is queued already
                } else {
                    const uint64_t pair = uint64_t(std::min(here, there)) << 32 | uint32_t(std::max(here, there));
                    const Number height = std::max(level, heights[n]);
                    const auto [at, isNew] = lowest.try_emplace(pair, height);
                    if (!isNew && height < at->second) at->second = height;
                }
            }
        }
        for (const auto& [pair, height] : lowest)
            saddles.push_back({static_cast<int32_t>(pair >> 32), static_cast<int32_t>(pair & 0xFFFFFFFF),
                               static_cast<double>(height)});
    }
};

// The water level of each basin at which it overflows into basin 0, directly or through others; infinite if it never
// does.
std::vector<double> basinLevels(size_t basins, const std::vector<Saddle>& saddles);

}  // namespace vexa

// The level to which water rises on a surface before it finds a way off it, block by block.
//
// A block floods itself from its edges inwards, as if water left it there. Each cell remembers through which part of the
// edge it drains; where two such basins touch, it costs the height of the saddle to go from one to the other. From the
// saddles of all blocks follows how high each basin really stands, and a cell's level is the higher of its own and that of
// its basin. Levels are heights of cells of the surface, never sums: the result is exact, however the raster is cut.
#pragma once

#include "operation/framework/edge_cells.h"
#include "operation/hydrology/monotone_queue.h"
#include "platform/raster_core/bit_mask.h"

#include <limits>
#include <unordered_map>

namespace vexa {

struct Saddle {
    int32_t a, b;  // basins
    double height;
};

// `box` is one cell larger on every side than `own`, the cells to flood; `heights` and `valid` cover it. A cell beside one
// without data lets water off the surface: its basin is 0. Others count from 1; cells without data have -1. `heights`
// become levels.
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

        std::unordered_map<uint64_t, Number> lowest;  // saddle between two basins
        std::vector<uint32_t> pit;                    // cells below the water: they needn't queue
        while (!pit.empty() || !queue.empty()) {
            uint32_t i;
            if (pit.empty()) i = queue.take();
            else i = pit.back(), pit.pop_back();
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
                    basin[n] = here;  // it is in the queue already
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

// How high water stands in each basin before it reaches basin 0; infinite where it never does.
std::vector<double> basinLevels(size_t basins, const std::vector<Saddle>& saddles);

}  // namespace vexa

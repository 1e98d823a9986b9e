// An integer for each cell of a raster, with random access. The raster may be larger than the main memory.
#pragma once

#include "distance_engine/frame/grid.h"
#include "platform/core/scratch_memory.h"

#include <cstdint>

namespace vexa {

class MappedCells {
public:
    explicit MappedCells(const fmm::Box& area)  // initialised with 0
        : area_(area),
          memory_(static_cast<size_t>(area.cells()) * sizeof(int32_t)),
          cells_(memory_.as<int32_t>().data()) {}

    int32_t& cellAt(int32_t column, int32_t row) const { return cells_[area_.at(column, row)]; }
    int32_t get(int32_t column, int32_t row) const { return area_.contains(column, row) ? cellAt(column, row) : 0; }

private:
    const fmm::Box area_;
    const ScratchMemory memory_;
    int32_t* const cells_;
};

}  // namespace vexa

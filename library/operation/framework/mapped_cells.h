// An integer for each cell of a raster, with random access. The cells are in a memory-mapped temporary file, so the
// raster may be larger than the main memory.
#pragma once

#include "distance_engine/frame/grid.h"

#include <cstdint>

namespace vexa {

class MappedCells {
public:
    explicit MappedCells(const fmm::Box& area);  // initialised with 0
    ~MappedCells();
    MappedCells(const MappedCells&) = delete;

    int32_t& at(int32_t column, int32_t row) const { return cells_[area_.at(column, row)]; }
    int32_t get(int32_t column, int32_t row) const { return area_.contains(column, row) ? at(column, row) : 0; }

private:
    fmm::Box area_;
    int32_t* cells_ = nullptr;
    size_t bytes_ = 0;
};

}  // namespace vexa

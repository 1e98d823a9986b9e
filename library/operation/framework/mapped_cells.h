// A number for every cell of a raster, for work that looks here and there. It lies in a file of its own, of which the
// system keeps in memory what is used; so it may be larger than that.
#pragma once

#include "distance_engine/frame/grid.h"

#include <cstdint>

namespace vexa {

class MappedCells {
public:
    explicit MappedCells(const fmm::Box& area);  // zeros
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

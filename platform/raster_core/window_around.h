// The smallest window that contains two others. Neither of them may be empty.
#pragma once

#include "platform/raster_core/grid_geometry.h"

#include <algorithm>

namespace vexa {

inline CellWindow windowAround(const CellWindow& a, const CellWindow& b) {
    const int64_t column = std::min(a.column, b.column), row = std::min(a.row, b.row);
    return {column, row, std::max(a.column + a.columns, b.column + b.columns) - column,
            std::max(a.row + a.rows, b.row + b.rows) - row};
}

}  // namespace vexa

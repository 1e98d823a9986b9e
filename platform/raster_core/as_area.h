// Whole cells as an area to read:
//
//     source.read(1, asArea(window), planes);
#pragma once

#include "platform/raster_core/pixel_source.h"

namespace vexa {

inline CellArea asArea(const CellWindow& cells) {
    return {static_cast<double>(cells.column), static_cast<double>(cells.row), static_cast<double>(cells.columns),
            static_cast<double>(cells.rows)};
}

}  // namespace vexa

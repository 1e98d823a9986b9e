// Colours that were adjusted at points on the ground: for each band of an image a gain, a polynomial trend, and what is
// left of the differences on a grid.
#pragma once

#include "color/corrected_value.h"
#include "platform/geometry/spatial_reference.h"
#include "platform/raster_core/grid_geometry.h"
#include "platform/raster_core/plane_view.h"

#include <vector>

namespace vexa {

struct ColorModel {
    static constexpr size_t numbers = 27;  // of each band, as they are stored
    enum Place {
        trend,
        hasGain,
        gain,
        offset,
        cellWidth,
        cellHeight,
        columns,
        rows,
        spacing,
        residualColumns = 10,
        residualRows,
        left,
        top,
        firstTerm = 16
    };

    std::vector<double> coefficients;  // band after band
    std::vector<float> residuals;      // band after band, row after row; none: the trend is all
    SpatialReference reference;        // in which it lies

    int32_t bands() const { return static_cast<int32_t>(coefficients.size() / numbers); }
    // `band` counts from 0.
    void apply(int32_t band, const GridGeometry& cells, const SpatialReference& map, const Plane& plane,
               const ValueRange& range, std::optional<double> noData) const;
};

}  // namespace vexa

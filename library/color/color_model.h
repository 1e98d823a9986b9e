// The correction of an image whose colours were adjusted at ground points: for each band a gain, a polynomial trend,
// and a grid with the residuals.
#pragma once

#include "color/corrected_value.h"
#include "platform/geometry/spatial_reference.h"
#include "platform/raster_core/grid_geometry.h"
#include "platform/raster_core/plane_view.h"

#include <vector>

namespace vexa {

struct ColorModel {
    static constexpr size_t numbers = 27;  // doubles stored for each band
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

    std::vector<double> coefficients;  // band by band
    std::vector<double> residuals;     // band by band, row by row; empty: only the trend applies
    SpatialReference reference;        // reference of the image's cells

    int32_t bands() const { return static_cast<int32_t>(coefficients.size() / numbers); }
    // `band` counts from 0.
    void apply(int32_t band, const GridGeometry& cells, const SpatialReference& map, const Plane& plane,
               const ValueRange& range, std::optional<double> noData) const;
};

}  // namespace vexa

// Local means and standard deviations of an image, on a coarse grid over it.
#pragma once

#include "platform/geometry/spatial_reference.h"
#include "platform/raster_core/grid_geometry.h"

#include <span>
#include <vector>

namespace vexa {

struct LocalSurface {
    GridGeometry grid;
    SpatialReference reference;
    int32_t bands = 0;
    std::vector<double> means, deviations;  // band by band; deviations may be empty, if they are unknown

    std::span<const double> of(const std::vector<double>& all, int32_t band) const {
        const auto count = static_cast<size_t>(grid.cellCount());
        return std::span(all).subspan(static_cast<size_t>(band) * count, count);
    }
};

}  // namespace vexa

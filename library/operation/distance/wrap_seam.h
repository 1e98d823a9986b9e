// Fills gaps at the seam of a raster that covers all longitudes. Its first or last column may have no data, because the
// edges almost meet or overlap. Such cells are interpolated from the nearest data on both sides, so that the seam is no
// barrier.
#pragma once

#include "distance_engine/frame/grid.h"
#include "platform/raster_core/plane_view.h"

#include <vector>

namespace vexa {

class WrapSeam {
public:
    // `west` and `east` are the first two and the last two columns over the raster's full height. `gap` is the distance
    // between its edges, in cells. `directions`: values are degrees, and are interpolated along the shorter arc.
    WrapSeam(const PlaneView<double>& west, const PlaneView<double>& east, double gap, bool directions);

    // `box` is the part of the raster that `cells` contains.
    void fill(const fmm::Box& box, const fmm::Box& raster, const PlaneView<double>& cells) const;

private:
    std::vector<double> firstColumn_,
        lastColumn_;  // by row; not-a-number without data; empty if the column has data itself
};

}  // namespace vexa

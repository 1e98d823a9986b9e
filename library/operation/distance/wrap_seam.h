// The first or the last column of a raster around the world may hold no data, where its edges nearly meet or overlap. That is
// no wall: its cells get what lies between the nearest ones on both sides.
#pragma once

#include "distance_engine/frame/grid.h"
#include "platform/raster_core/plane_view.h"

#include <vector>

namespace vexa {

class WrapSeam {
public:
    // The first two and the last two columns over the raster's whole height. `gap`: how far its edges are apart, in cells.
    // Directions, in degrees, have their middle on the shorter way from one to the other.
    WrapSeam(const PlaneView<double>& west, const PlaneView<double>& east, double gap, bool directions);

    // `box` is a part of the raster, `raster` all of it.
    void fill(const fmm::Box& box, const fmm::Box& raster, const PlaneView<double>& cells) const;

private:
    std::vector<double> first_, last_;  // by row, NaN where there's nothing; none when the column has data
};

}  // namespace vexa

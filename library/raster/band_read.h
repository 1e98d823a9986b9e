// How the pixels of a band come into a block: straight, at another cell size, or from another spatial reference or
// image space. Whatever the way, a pixel of the block shows what the band has where its centre lies.
#pragma once

#include <vexa/raster_dataset.h>

#include "platform/raster_core/grid_geometry.h"
#include "platform/raster_core/plane_view.h"
#include "platform/geometry/spatial_reference.h"

#include <optional>
#include <vector>

namespace vexa {

// The block in the map.
struct BlockPlace {
    GridGeometry grid;               // its cells are the block's pixels
    SpatialReference reference;      // unknown: that of the band
    IGeodataXform* xform = nullptr;  // from the band's own space to the map; null when that is the map already
    rstResamplingTypes method = ResampleNearest;
};

// Reads a block of several bands, one after the other. Where its pixels lie in the bands' space is worked out once
// for all bands that lie alike.
class BandReader {
public:
    explicit BandReader(BlockPlace place) : place_(std::move(place)) {}
    // `noData` marks holes beside those that the band knows itself.
    void read(IRasterBand* band, const Plane& target, std::optional<double> noData = {});

    struct Places {
        std::vector<Coord> points;  // of the pixels' centres, in the space of bands with this grid and reference
        Box2 box;                   // around them
        GridGeometry grid;
        SpatialReference reference;
    };

private:
    const Places& placesIn(const GridGeometry& grid, const SpatialReference& reference);

    const BlockPlace place_;
    Places places_;
};

}  // namespace vexa

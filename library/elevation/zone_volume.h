// The volume between a surface and a reference in one zone. The reference is a horizontal plane, or a triangulation of
// the heights along the zone's boundary.
#pragma once

#include "elevation/cut_fill.h"

#include <vexa/elevation.h>

namespace vexa {

struct ZoneVolume {
    double area = 0;  // of the zone
    CutFill differences;
    double minHeight = 0, maxHeight = 0,
           meanHeight = 0;  // of the heights along the zone's boundary; -9999 if there are none
};

struct VolumeOptions {
    double cellWidth = 0, cellHeight = 0;   // 0: the surface's own
    int32_t reference = VolumeLowestPlane;  // a vexaVolumeReference
    double height = 0;                      // height of the reference plane, if the caller defines it
    std::optional<Coord> corner;            // of the raster for the differences, whose cells are then used
};

// Receives the differences in blocks of rows, in order.
using TakeDifferences = std::function<void(const GridGeometry& grid, int32_t row, const Plane& differences)>;

// The zone is a polygon in the coordinates of the surface.
ZoneVolume volumeOf(const SourceBands& surface, const Shape& zone, const VolumeOptions& options,
                    const TakeDifferences& take = {});

}  // namespace vexa

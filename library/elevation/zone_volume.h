// The volume between a surface and a reference over one zone: a plane, or a net of triangles through the heights around
// the zone.
#pragma once

#include "elevation/cut_fill.h"

#include <vexa/elevation.h>

namespace vexa {

struct ZoneVolume {
    double area = 0;  // of the zone
    CutFill differences;
    double lowest = 0, highest = 0, mean = 0;  // of the heights around the zone; -9999 when there are none
};

struct VolumeOptions {
    double cellWidth = 0, cellHeight = 0;   // 0: the surface's own
    int32_t reference = VolumeLowestPlane;  // vexaVolumeReference
    double height = 0;                      // of the plane, where the reference is one at a given height
    StorageBlocks blocks;                   // of the file into which the differences go
};

// Where the differences of a part of a grid go, row after row.
using TakeDifferences = std::function<void(const GridGeometry& grid, int32_t row, const Plane& differences)>;

// The zone is a polygon in the coordinates of the surface.
ZoneVolume volumeOf(const SourceBands& surface, const Shape& zone, const VolumeOptions& options,
                    const TakeDifferences& take = {});

}  // namespace vexa

// Rasters that are written by the thousand on one map and held in memory as a whole, such as chips for a training. They
// appear whole, and cost as little as their bytes: nothing waits for the disk, and no folder is searched. For all others:
// RasterWriter.
#pragma once

#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/small_tiff.h"

namespace vexa {

struct SmallRaster {  // one number a pixel
    std::array<double, 6> transform;
    std::span<const Plane> planes;
    std::optional<double> noData = {};
    bool isThematic = false;  // its values are names of things
};

class SmallRasterWriter {
public:
    // The descriptions are those of all rasters but thematic ones.
    explicit SmallRasterWriter(const SpatialReference& reference, std::vector<Description> descriptions = {})
        : reference_(reference), descriptions_(std::move(descriptions)), tiffs_(reference, descriptions_) {}

    // A raster of this name is replaced. Pixels that are invalid stay so, but in PNG and JPEG files: a mask tells of them
    // unless a NoData value does. What only some bands lack is there, with the value that it has. MRF files that would lie
    // tilted in the map have no place there.
    void write(const std::string& path, const RasterFormat& format, const SmallRaster& raster) const;

private:
    const SpatialReference reference_;
    const std::vector<Description> descriptions_;
    const SmallTiffs tiffs_;
};

}  // namespace vexa

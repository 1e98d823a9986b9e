// Writes small rasters by the thousand, such as chips for training. They share a spatial reference, and are held in
// memory as a whole. Each appears under its name when it is complete. Nothing waits for the disk, and no folder is
// searched, so a file costs little more than its bytes. RasterWriter is for all other rasters.
#pragma once

#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/small_tiff.h"

namespace vexa {

struct SmallRaster {  // each pixel is a single real number
    std::array<double, 6> transform;
    std::span<const Plane> planes;
    std::optional<double> noData = {};
    bool isThematic = false;  // values are codes of classes
};

class SmallRasterWriter {
public:
    // `descriptions` are written to all rasters that aren't thematic.
    explicit SmallRasterWriter(const SpatialReference& reference, std::vector<Description> descriptions = {})
        : reference_(reference), descriptions_(std::move(descriptions)), tiffs_(reference, descriptions_) {}

    // Replaces an existing raster. Invalid pixels are marked by the NoData value, or else by a mask; PNG and JPEG files
    // have no mask. With one mask for all bands, a pixel that only some bands lack counts as valid. MRF files can't
    // hold a rotated geotransform, so they get none.
    void write(const std::string& path, const RasterFormat& format, const SmallRaster& raster) const;

private:
    const SpatialReference reference_;
    const std::vector<Description> descriptions_;
    const SmallTiffs tiffs_;
};

}  // namespace vexa

// Finds files that end before their last pixel, and products without the file of a band, because a download was stopped
// or a disk was full. Most formats raise an error when such a pixel is read. A few return zeros or grey, which can't be
// told from data: formats with plain pixels do so for ENVI files, for small parts of long rows, and from GDAL 3.7 on for
// rows of up to 64 pixels.
#pragma once

#include "platform/raster_store/gdal.h"

#include <optional>
#include <vector>

namespace vexa {

class CutFile {
public:
    // Empty for complete files, and for formats that raise errors themselves.
    static std::optional<CutFile> find(GDALDataset& dataset);

    bool holds(int64_t band, int64_t column, int64_t row) const;  // bands are counted from 1
    bool lacksFiles() const { return !areLost_.empty(); }

private:
    // All offsets are 0 if the place of the pixels is unknown: then holds() is false for each pixel.
    GDALDataset::RawBinaryLayout layout_;
    int64_t size_ = 0;
    std::vector<bool> areLost_;  // for each band of a product: true if it has no file; empty for other rasters
};

// For each band of a Sentinel-2 product: true for a quality band (clouds, classes and so on) whose file wasn't
// downloaded. Such a product counts as complete, and the pixels of these bands as NoData.
std::vector<bool> qualitiesWithoutFile(GDALDataset& product);

}  // namespace vexa

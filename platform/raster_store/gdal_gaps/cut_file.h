// Files that end before their last pixel, and products that lack the file of a band: somebody stopped a download, or a disk was
// full. Most formats say so when such a pixel is read; a few give zeros or grey, which nobody can tell from data.
#pragma once

#include "platform/raster_store/gdal.h"

#include <optional>
#include <vector>

namespace vexa {

class CutFile {
public:
    // None for whole files, and for formats that notice it themselves.
    static std::optional<CutFile> found(GDALDataset& dataset);

    bool holds(int64_t band, int64_t column, int64_t row) const;  // bands count from 1
    bool lacksFiles() const { return !lost_.empty(); }

private:
    GDALDataset::RawBinaryLayout layout_;  // with all offsets 0 when nobody knows where the pixels lie: none is held
    int64_t size_ = 0;
    std::vector<bool> lost_;  // of a product's bands: whether there is no file; empty for all else
};

// Of the bands of a Sentinel-2 product, the clouds, classes and the like that weren't downloaded. Few miss them: the product is
// whole all the same, and these are holes.
std::vector<bool> qualitiesWithoutFile(GDALDataset& product);

}  // namespace vexa

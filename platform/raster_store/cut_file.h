// Files that end before their last pixel: somebody stopped a download, or a disk was full. Most formats say so when such a
// pixel is read; a few give zeros or grey, which nobody can tell from data.
#pragma once

#include "platform/raster_store/gdal.h"

#include <optional>

namespace vexa {

class CutFile {
public:
    // None for whole files, and for formats that notice it themselves.
    static std::optional<CutFile> found(GDALDataset& dataset);

    bool holds(int64_t band, int64_t column, int64_t row) const;  // bands count from 1

private:
    GDALDataset::RawBinaryLayout layout_;  // with all offsets 0 when nobody knows where the pixels lie: none is held
    int64_t size_ = 0;
};

}  // namespace vexa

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

// Blocks of a TIFF file that reach beyond its end: it was cut, or its directory is damaged. GDAL would write there, and all
// that was lost in between would be valid zeros.
bool hasLostBlocks(GDALDataset& dataset);

// Strikes them out of the directory, before anybody writes to the file. They are then blocks that were never written: new ones
// go to the end of the file, and the others are holes. `dataset` is opened anew. Raises E_FAIL, and changes nothing, where the
// file can't tell holes. False when no block is lost.
bool makeHolesOfLostBlocks(DatasetHandle& dataset, const std::string& path);

}  // namespace vexa

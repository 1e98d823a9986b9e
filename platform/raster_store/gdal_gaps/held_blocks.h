// Blocks of a file that are about to be written in part, unpacked and kept until that is done. When GDAL's cache is full, another
// thread may be writing one of them just then. GDAL would write to what the file had before, and that thread's cells would be lost.
#pragma once

#include "platform/raster_core/grid_geometry.h"
#include "platform/raster_store/gdal.h"

#include <span>
#include <vector>

namespace vexa {

class HeldBlocks {
public:
    // Of all bands that are written together, as they may lie in the same blocks, or of a mask. Nothing of them may be flushed
    // meanwhile.
    HeldBlocks(std::span<GDALRasterBand* const> bands, const CellWindow& part, const GdalErrors& errors);
    ~HeldBlocks();
    HeldBlocks(const HeldBlocks&) = delete;

private:
    void drop();
    std::vector<GDALRasterBlock*> held_;
};

// All that wait in the cache. Raises what went wrong, also on other threads before: GDAL forgets it with that.
void writeWaitingBlocks(GDALRasterBand& band, const GdalErrors& errors);

// Of a part that has been written. The blocks that end in it are whole by then, as a rule, and go to the file when ours have no room left
// in GDAL's cache. True when that went well.
bool writeFinishedBlocks(std::span<GDALRasterBand* const> bands, const CellWindow& part);

}  // namespace vexa

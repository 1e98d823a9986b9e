// Keeps decompressed blocks in GDAL's cache while a part of each is written. If the cache is full, another thread may
// just be writing one of these blocks to the file. GDAL would then load the block's old state from the file, and the
// cells from that thread would be lost.
#pragma once

#include "platform/raster_core/grid_geometry.h"
#include "platform/raster_store/gdal.h"

#include <span>
#include <vector>

namespace vexa {

class HeldBlocks {
public:
    // `bands` are all bands that are written together, since they may share blocks, or a mask. They must not be flushed
    // while this object lives.
    HeldBlocks(std::span<GDALRasterBand* const> bands, const CellWindow& part, const GdalErrors& errors);
    ~HeldBlocks();
    HeldBlocks(const HeldBlocks&) = delete;

private:
    void drop();
    std::vector<GDALRasterBlock*> blocks_;
};

// Writes all changed blocks of a band that are in the cache. Raises any error, including earlier ones of other threads,
// which GDAL reports only once.
void writeWaitingBlocks(GDALRasterBand& band, const GdalErrors& errors);

// Call it after a part was written. If the cache is full, it writes the blocks that end within the part, since these
// are usually complete. False after an error.
bool writeFinishedBlocks(std::span<GDALRasterBand* const> bands, const CellWindow& part);

}  // namespace vexa

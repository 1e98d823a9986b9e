// Keeps changed blocks in GDAL's cache while a part of a raster is written. If the cache is full, another thread may take
// one out and still be writing it to the file. GDAL would then load the block's old state from the file, and the cells
// from that thread would be lost.
#pragma once

#include "platform/raster_core/grid_geometry.h"
#include "platform/raster_store/gdal.h"

#include <span>

namespace vexa {

// No thread makes room in the cache by writing changed blocks, of whatever file, while such an object lives. It doesn't
// matter how a format uses the cache, so this holds for all of them.
class HeldBlocks {
public:
    // Waits for threads that are writing blocks of this file. `bands` are those that get new cells, or a mask.
    HeldBlocks(std::span<GDALRasterBand* const> bands, const CellWindow& part, const GdalErrors& errors);

private:
    struct Hold {
        Hold() { GDALRasterBlock::EnterDisableDirtyBlockFlush(); }
        ~Hold() { GDALRasterBlock::LeaveDisableDirtyBlockFlush(); }
        Hold(const Hold&) = delete;
    };
    const Hold hold_;
};

// Writes all changed blocks of a band that are in the cache. Raises any error, including earlier ones of other threads,
// which GDAL reports only once.
void writeWaitingBlocks(GDALRasterBand& band, const GdalErrors& errors);

// Call it after a part was written. If the cache is half full, it writes the blocks that end within the part, since these
// are usually complete. False after an error.
bool writeFinishedBlocks(std::span<GDALRasterBand* const> bands, const CellWindow& part);

}  // namespace vexa

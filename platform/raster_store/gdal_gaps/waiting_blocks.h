// New cells wait here, in blocks that belong to their file, until GDAL gets whole blocks of them. That happens when all
// cells of a block are new, when the file is flushed or closed, and when all files have too many.
//
// GDAL would keep changed blocks in a cache that all threads share. Any thread may write them from there to make room, while
// another loads their old state from the file, adds a mask, or closes the file. So after each call here, that cache holds
// no changed block. Whoever reads a file that is being changed takes waiting blocks first (ShownBlock), or has them written.
//
// An open file belongs to one thread at a time, and so do its blocks. They also hold those of its mask.
#pragma once

#include "platform/raster_core/grid_geometry.h"
#include "platform/raster_store/gdal.h"

#include <memory>

namespace vexa {

class OwnedMutex;

// Writes the cells of one band, or of a mask of `file`.
void putCells(GDALDataset& file, GDALRasterBand& band, const CellWindow& part, const void* cells, GDALDataType type,
              const GdalErrors& errors);

// The cells of a block, new or not, as long as the object lives. `band` may be a mask of `file`.
class ShownBlock {
public:
    ShownBlock(GDALDataset& file, GDALRasterBand& band, int x, int y, const GdalErrors& errors);
    const uint8_t* cells() const { return cells_; }

private:
    struct DropLock {
        void operator()(GDALRasterBlock* block) const { block->DropLock(); }
    };
    std::unique_ptr<GDALRasterBlock, DropLock> ofGdal_;
    const uint8_t* cells_;
};

// Gives all blocks of a file to GDAL, for work that reads it by other ways. A block that can't be written goes on waiting.
bool writeWaitingBlocks(GDALDataset& file);                               // false after an error
void writeWaitingBlocks(GDALDataset& file, const GdalErrors& errors);     // raises it
void writeWaitingBlocks(GDALRasterBand& band, const GdalErrors& errors);  // those of one band that has its own blocks

// Other threads may write the file's blocks, to make room for their own, when they get this mutex.
void lendWaitingBlocks(GDALDataset& file, OwnedMutex& owner);
void forgetWaitingBlocks(GDALDataset& file);  // before it is closed
void dropWaitingBlocks();                     // after GDAL has closed all files by itself

// Call them before and after a fork. The child shows what its parent has changed, but doesn't write it to make room.
void holdWaitingBlocks();
void releaseWaitingBlocks(bool isInChild);

// True if GDAL has to get all bands of a block at once. It would lose cells of the others, or fill them with zeros.
bool shareBlocks(GDALDataset& file);

}  // namespace vexa

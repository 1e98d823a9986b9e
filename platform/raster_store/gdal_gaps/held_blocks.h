// Keeps the cells of earlier parts while a part of a raster is written. GDAL writes through a cache that all threads share.
// If it is full, any thread may take out a changed block, and still be writing it to the file while this thread loads its
// old state from there. GDAL waits for such threads before it reads a block, but not if it does so to write a part.
//
// So changed blocks of the part are held in the cache, and those that are on their way to the file are awaited. Other
// blocks, and other files, aren't touched: rasters that are saved at the same time would wait for each other. See
// block_writes.h and plain_cells.h for cells that need no cache.
#pragma once

#include "platform/raster_core/grid_geometry.h"
#include "platform/raster_store/gdal.h"

#include <memory>
#include <span>
#include <vector>

namespace vexa {

class HeldBlocks {
public:
    // `bands` are written together if they share blocks, and one by one otherwise. They must not be flushed while this
    // object lives.
    HeldBlocks(std::span<GDALRasterBand* const> bands, const CellWindow& part, const GdalErrors& errors);
    void write(const GdalErrors& errors);  // now, band by band
    // Makes GDAL write all bands of the blocks that a TIFF file lacks. If only some of them were changed, it would fill the
    // others with zeros, not with their NoData value.
    void completeNewOnes();

private:
    struct DropLock {
        void operator()(GDALRasterBlock* block) const { block->DropLock(); }
    };
    std::vector<std::unique_ptr<GDALRasterBlock, DropLock>> blocks_;
};

// True if blocks hold several bands, so that GDAL loads and writes these together.
bool shareBlocks(GDALDataset& file);
// True if these blocks are rows, and GDAL writes one band over others, or one row over another that it loads. No changed
// block may then be left when a part was written.
bool mixesRows(GDALDataset& file);

// True if a TIFF file has the block already. GDAL packs such blocks in threads, and if one is written twice, readers may wait
// only for the older cells, and get these. This question waits for them, so ask it before a block is changed. Changed ones
// that wait in the cache needn't be asked about again, which would take as long as writing a row.
bool isInFile(GDALRasterBand& band, int x, int y);

// GDAL's own lock of a file. An object gets it when no other thread is writing blocks of the file any more. Load no block while
// it lives, unless a KeptChanges does, too: to make room for it, GDAL may write one of another file, whose owner waits for this.
class FileTurn {
public:
    // GDAL asks each band of the file for threads that are about to write a block. Where nobody waits for these, they write it
    // after the turn.
    explicit FileTurn(GDALDataset& file, bool waits = true);
    ~FileTurn();
    FileTurn(const FileTurn&) = delete;

private:
    GDALDataset& file_;
    const bool isTaken_;
};

// No thread makes room in the cache by writing changed blocks, of whatever file, while such an object lives. All other saves
// become slower meanwhile, so it is only for places where GDAL would crash or wait forever.
class KeptChanges {
public:
    explicit KeptChanges(bool isNeeded);
    ~KeptChanges();
    KeptChanges(const KeptChanges&) = delete;

    static void forgetAll();  // call it in a forked process, which lacks the threads that have such objects

private:
    const bool isNeeded_;
    const int process_;
};

// Writes all changed blocks that are in the cache, and takes all blocks out. False after any error, including earlier ones
// of other threads, which GDAL reports only once. Where blocks hold several bands, GDAL's own FlushCache isn't safe.
bool flushBlocks(GDALDataset& file);
void writeWaitingBlocks(GDALDataset& file, const GdalErrors& errors);  // raises the error
void writeWaitingBlocks(GDALRasterBand& band, const GdalErrors& errors);

// Call it after a part was written. If the cache is half full, it writes the blocks that end within the part, since these
// are usually complete. False after an error.
bool writeFinishedBlocks(std::span<GDALRasterBand* const> bands, const CellWindow& part);

}  // namespace vexa

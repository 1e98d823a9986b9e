#include "platform/raster_store/gdal_gaps/held_blocks.h"

namespace vexa {
namespace {

// Waits until no other thread is writing blocks of the file, as GDAL does before it reads one.
void awaitOthers(GDALDataset& file) {
    struct Opened : GDALDataset {
        using GDALDataset::EnterReadWrite;
        using GDALDataset::LeaveReadWrite;
    };
    if ((file.*&Opened::EnterReadWrite)(GF_Read)) (file.*&Opened::LeaveReadWrite)();
}

bool holdsAllBlocks(GDALRasterBand& band, const CellWindow& part) {
    int width = 0, height = 0;
    band.GetBlockSize(&width, &height);
    for (int64_t y = part.row / height; y * height < part.row + part.rows; ++y)
        for (int64_t x = part.column / width; x * width < part.column + part.columns; ++x) {
            GDALRasterBlock* const block = band.TryGetLockedBlockRef(static_cast<int>(x), static_cast<int>(y));
            if (!block) return false;
            block->DropLock();
        }
    return true;
}

}  // namespace

HeldBlocks::HeldBlocks(std::span<GDALRasterBand* const> bands, const CellWindow& part, const GdalErrors& errors) {
    // A thread may just be choosing a block to take out. It holds the lock of the cache meanwhile, for which the end of
    // any block waits.
    { const GDALRasterBlock none(bands[0], 0, 0); }
    // GDAL doesn't wait for blocks of a mask inside of the file, which has no driver. Flushing the mask does.
    GDALDataset* const file = bands[0]->GetDataset();
    const bool isAwaited = file && file->GetDriver();
    if (isAwaited) awaitOthers(*file);
    const int64_t used = GDALGetCacheUsed64(), most = GDALGetCacheMax64();
    // Large parts would fill the cache with changed blocks. GDAL then looks through all of them for each further one.
    const int64_t partBytes = part.columns * part.rows * static_cast<int64_t>(bands.size()) *
                              GDALGetDataTypeSizeBytes(bands[0]->GetRasterDataType());
    const bool isLarge = partBytes > most / 32 && used > most / 2;
    for (GDALRasterBand* band : bands)
        // The cache only exceeds its limit when nearly all of its blocks are changed ones that were held before.
        if (used > most || isLarge || (!isAwaited && used > most / 4 && !holdsAllBlocks(*band, part)))
            writeWaitingBlocks(*band, errors);
}

void writeWaitingBlocks(GDALRasterBand& band, const GdalErrors& errors) {
    if (band.FlushCache(false) != CE_None) errors.raise("can't be written", STG_E_WRITEFAULT);
}

bool writeFinishedBlocks(std::span<GDALRasterBand* const> bands, const CellWindow& part) {
    // The other half is for rasters that are read meanwhile: GDAL would only take their blocks out of a full cache.
    if (GDALGetCacheUsed64() <= roomForBlocks() / 2) return true;
    bool isWritten = true;
    for (GDALRasterBand* band : bands) {
        int width = 0, height = 0;
        band->GetBlockSize(&width, &height);
        // The index after the last block that ends within the part.
        const auto end = [](int64_t to, int64_t size, int64_t all) {
            return to >= all ? (all + size - 1) / size : to / size;
        };
        const int64_t right = end(part.column + part.columns, width, band->GetXSize()),
                      below = end(part.row + part.rows, height, band->GetYSize());
        for (int64_t y = part.row / height; y < below; ++y)
            for (int64_t x = part.column / width; x < right; ++x) {
                const int column = static_cast<int>(x), row = static_cast<int>(y);
                // Some formats write past the cache. FlushBlock would return an error for blocks that aren't there.
                GDALRasterBlock* const block = band->TryGetLockedBlockRef(column, row);
                if (!block) continue;
                block->DropLock();
                isWritten &= band->FlushBlock(column, row) == CE_None;
            }
    }
    return isWritten;
}

}  // namespace vexa

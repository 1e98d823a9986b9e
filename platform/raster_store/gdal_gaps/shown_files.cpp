/*
 * Finds the size of the blocks that count when a raster is read. storedBlocks goes from a raster
 * to the last file that it lists, as long as mayShowFiles allows it and the blocks are 128 x 128,
 * and falls back to the raster's own blocks if that leads nowhere.
 */
#include "platform/raster_store/gdal_gaps/shown_files.h"

#include "platform/raster_store/raster_describe.h"
#include "platform/raster_store/slices/variable_path.h"

#include <cpl_string.h>

#include <algorithm>

namespace vexa {

bool mayShowFiles(GDALDataset& dataset) {
    GDALDriver* const driver = dataset.GetDriver();
    return driver && (EQUAL(driver->GetDescription(), "VRT") ||
                      !(driver->GetMetadataItem(GDAL_DCAP_CREATE) || driver->GetMetadataItem(GDAL_DCAP_CREATECOPY)));
}

StoredBlocks storedBlocks(GDALDataset& dataset) {
    constexpr int untold = 128, usualSide = 256, mostLayers = 8;  // virtual rasters may show others, or even themselves
    const auto blocksOf = [](GDALDataset& raster) {
        StoredBlocks blocks;
        raster.GetRasterBand(1)->GetBlockSize(&blocks.width, &blocks.height);
        blocks.arePacked = !compressionOf(raster).empty();
        return blocks;
    };
    const StoredBlocks own = blocksOf(dataset);
    StoredBlocks blocks = own;
    DatasetHandle shown;
    for (int layer = 0; layer < mostLayers && blocks.width == untold && blocks.height == untold; ++layer) {
        GDALDataset& raster = shown ? *shown : dataset;
        const CPLStringList files(mayShowFiles(raster) ? raster.GetFileList() : nullptr);
        // A list with a single entry holds just the raster itself, and a null list has size 0.
        if (files.size() < 2) return own;
        const char* const last = files[files.size() - 1];  // its own files come first
        const GdalErrors unheard(last);
        // The assignment closes the raster of the round before, so `raster` must not be used after
        // it.
        shown = openByContent(last, GDAL_OF_RASTER | GDAL_OF_READONLY);
        if (!shown || shown->GetRasterCount() == 0) return own;
        // Compressed blocks of 512 x 512 are returned, but for 256 x 256 or without compression
        // the answer is `own`.
        blocks = blocksOf(*shown);
    }
    // Sharing small blocks takes longer than to unpack them twice.
    return blocks.arePacked && std::max(blocks.width, blocks.height) > usualSide ? blocks : own;
}

}  // namespace vexa

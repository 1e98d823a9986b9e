/*
 * Writes a rectangle of cells into a raster band, block by block. Blocks that lie wholly within
 * the rectangle are converted to the band's type and handed to WriteBlock; blocks that are covered
 * in part, or already cached, go through RasterIO. The buffer holds the rows of the rectangle
 * without gaps, so both ways find their cells by the same arithmetic. After a failure, blocks
 * written earlier stay written.
 */
#include "platform/raster_store/gdal_gaps/whole_blocks.h"

#include <rawdataset.h>

#include <algorithm>
#include <vector>

namespace vexa {

bool writeWholeBlocks(GDALRasterBand& band, const CellWindow& part, void* cells, GDALDataType type) {
    int width = 0, height = 0;
    band.GetBlockSize(&width, &height);
    const CellWindow raster{0, 0, band.GetXSize(), band.GetYSize()};
    const int64_t from = GDALGetDataTypeSizeBytes(type), to = GDALGetDataTypeSizeBytes(band.GetRasterDataType());
    const auto cellsAt = [&](int64_t column, int64_t row) {
        return static_cast<uint8_t*>(cells) + ((row - part.row) * part.columns + column - part.column) * from;
    };
    const auto writeByCache = [&](const CellWindow& some) {
        return band.RasterIO(GF_Write, static_cast<int>(some.column), static_cast<int>(some.row),
                             static_cast<int>(some.columns), static_cast<int>(some.rows),
                             cellsAt(some.column, some.row), static_cast<int>(some.columns),
                             static_cast<int>(some.rows), type, from, from * part.columns, nullptr) == CE_None;
    };
    // The first block that begins within the part, in each direction.
    const int64_t left = (part.column + width - 1) / width, above = (part.row + height - 1) / height;
    // The last block may reach beyond the raster, so its end is cut to the raster's. With blocks
    // of 10 and a part from 5 to 17, the first block that begins inside is block 1, which ends at
    // 20, so nothing is covered whole and the cache takes it all.
    const auto ends = [](int64_t block, int64_t size, int64_t end, int64_t all) {
        return std::min((block + 1) * size, all) <= end;
    };
    const int64_t right = part.column + part.columns, below = part.row + part.rows;
    if (!ends(left, width, right, raster.columns) || !ends(above, height, below, raster.rows) ||
        dynamic_cast<RawRasterBand*>(&band))
        return writeByCache(part);

    std::vector<uint8_t> pixels(static_cast<size_t>(to * width * height));
    for (int64_t y = part.row / height; y * height < below; ++y)
        for (int64_t x = part.column / width; x * width < right; ++x) {
            const CellWindow block = CellWindow{x * width, y * height, width, height}.intersection(raster),
                             some = block.intersection(part);
            GDALRasterBlock* const old = band.TryGetLockedBlockRef(static_cast<int>(x), static_cast<int>(y));
            if (old) old->DropLock();
            // A cached copy could later be written over the new cells, so such a block is changed
            // in the cache.
            if (old || some != block) {
                if (!writeByCache(some)) return false;
                continue;
            }
            // Rows are a full block width apart, even where the raster ends within the block.
            for (int64_t row = 0; row < some.rows; ++row)
                GDALCopyWords64(cellsAt(some.column, some.row + row), type, static_cast<int>(from),
                                pixels.data() + row * width * to, band.GetRasterDataType(), static_cast<int>(to),
                                some.columns);
            if (band.WriteBlock(static_cast<int>(x), static_cast<int>(y), pixels.data()) != CE_None) return false;
        }
    return true;
}

}  // namespace vexa

/*
 * Makes written pixels that hold the no-data value invalid by changing the file's mask. A first
 * pass lists the mask blocks that have a valid pixel, a second reads just those in tiles and notes
 * which would lose pixels, and a third reads the noted tiles again and writes their masks. One
 * exclusive lock of the file covers all three.
 */
#include "raster/late_nodata.h"

#include "platform/raster_core/as_area.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/owned_mask.h"
#include "platform/raster_core/read_tiles.h"
#include "platform/raster_store/formats.h"
#include "platform/raster_store/gdal.h"

#include <algorithm>

namespace vexa {
namespace {

constexpr int32_t tileWidth = 1024, tileHeight = 256;

// The blocks of the mask that have valid pixels. A new raster has none, however large it is.
std::vector<CellWindow> writtenBlocks(const RasterSource& file, int32_t band) {
    std::vector<CellWindow> written;
    file.use([&](GDALDataset& dataset) {
        const GdalErrors errors(file.path());
        GDALRasterBand& mask = *dataset.GetRasterBand(band)->GetMaskBand();
        int blockWidth = 0, blockHeight = 0;
        mask.GetBlockSize(&blockWidth, &blockHeight);
        for (int row = 0; row < mask.GetYSize(); row += blockHeight)
            for (int column = 0; column < mask.GetXSize(); column += blockWidth) {
                // Edge blocks are cut to the mask: with 2500 columns and blocks of 1024, the third
                // starts at 2048 and is 452 wide.
                const int width = std::min(blockWidth, mask.GetXSize() - column),
                          height = std::min(blockHeight, mask.GetYSize() - row);
                // Only a status of exactly "empty" skips the reading. Drivers that can't tell
                // report data, so their blocks are tested below.
                if (mask.GetDataCoverageStatus(column, row, width, height, 0, nullptr) ==
                    GDAL_DATA_COVERAGE_STATUS_EMPTY)
                    continue;
                const int x = column / blockWidth, y = row / blockHeight;
                GDALRasterBlock* const block = mask.GetLockedBlockRef(x, y);
                if (!block) errors.raise("can't be read", STG_E_READFAULT);
                const std::span values(static_cast<const uint8_t*>(block->GetDataRef()),
                                       static_cast<size_t>(block->GetBlockSize()));
                if (std::ranges::any_of(values, [](uint8_t value) { return value != 0; }))
                    written.push_back({column, row, width, height});
                block->DropLock();
                mask.FlushBlock(x, y);  // thousands of them would fill GDAL's cache in vain
            }
    });
    return written;
}

}  // namespace

void maskWrittenNoData(RasterSource& file, int32_t band) {
    const auto info = file.info();
    const bool hasOwnMask = hasMaskForEachBand(info->driver);
    // Bands count from 1. Band 3 with its own mask is handled alone; with a shared mask, the span
    // has all bands.
    const int32_t firstBand = hasOwnMask ? band : 1;
    const auto bands =
        std::span(info->bands).subspan(static_cast<size_t>(firstBand - 1), hasOwnMask ? 1 : info->bands.size());
    const std::optional<double> noData = bands[0].noData;
    // While only two of three bands under a shared mask have the value, the call ends here and
    // changes nothing.
    if (!noData || !std::ranges::all_of(bands, [&](const BandInfo& one) {
            return one.validity == BandInfo::Validity::byMask && sameNoData(one.noData, noData);
        }))
        return;
    // Returns whether that makes pixels invalid.
    const auto maskValues = [&](std::span<const Plane> planes) {
        // Counts pixels valid in at least one plane, before and after. With 0 for no data, a pixel
        // of 0, 0, 7 still counts by its third band, while 0, 0, 0 drops out.
        const size_t validCount = validInAny(planes).countValid();
        for (const Plane& plane : planes) maskNoData(plane, *noData);
        return validInAny(planes).countValid() < validCount;
    };
    const auto alone = file.exclusiveLock();
    std::vector<CellWindow> written = writtenBlocks(file, firstBand), changed;
    if (written.empty()) return;
    readTiles(
        file, tileWidth, tileHeight,
        [&](const CellWindow& tile, std::span<const Plane> planes) {
            if (maskValues(planes)) changed.push_back(tile);
        },
        {.firstBand = firstBand, .count = static_cast<int32_t>(bands.size()), .filledWindows = std::move(written)});
    // The walk only noted these tiles, so each is read and masked anew before its mask is written.
    for (const CellWindow& tile : changed) {
        const OwnedPlanes planes(static_cast<int32_t>(tile.columns), static_cast<int32_t>(tile.rows), bands);
        file.read(firstBand, asArea(tile), planes);
        maskValues(planes);
        file.writeMask(firstBand, static_cast<int32_t>(tile.column), static_cast<int32_t>(tile.row), planes);
    }
    if (!changed.empty()) file.flush();
}

}  // namespace vexa

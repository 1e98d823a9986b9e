/*
 * Turns the provisional holes of a new raster into lasting ones. The record from createdRaster()
 * carries the state between calls: hasOpenHoles lets markByNoData() and makeOpaque() act on the
 * raster until closeHoles() clears it, and lacksBlocks tells completeBlocks() that work is left
 * before closing. markByNoData() goes through the file tile by tile under one exclusive lock, and
 * either writes the value into the holes and deletes the mask, or adds holes to the mask and keeps
 * it.
 */
#include "platform/raster_store/holes/new_raster.h"

#include "platform/core/file.h"
#include "platform/raster_core/as_area.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/owned_mask.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_core/owned_planes.h"
#include "platform/raster_core/read_tiles.h"
#include "platform/raster_store/created_rasters.h"
#include "platform/raster_store/formats.h"
#include "platform/raster_store/gdal_gaps/block_writes.h"
#include "platform/raster_store/gdal_gaps/tiff_pyramids.h"
#include "platform/raster_store/waiting_edits.h"
#include "platform/raster_store/window_write.h"
#include "platform/raster_store/written_file.h"

#include <algorithm>
#include <filesystem>

namespace vexa {
namespace {

// A value can only replace the mask if it is read back exactly, which lossy compression can't
// promise. NBITS is a limit too: with 12 bits in a 16-bit type the highest pixel is 4095, so a
// NoData value of 65535 fits the type but not the file.
bool keepsMask(const RasterSource& file) {
    const auto info = file.info();
    const bool isLossy = info->driver == "GTiff" && info->compression.find("JPEG") != std::string::npos,
               isNarrow = info->type() >= PT_U8 && file.metadata("IMAGE_STRUCTURE", 1).contains("NBITS"),
               hasPages = !file.metadata("SUBDATASETS").empty();  // GDAL would take the mask of another one
    return isPhoto(info->bands.size(), info->type()) || isLossy || isNarrow || hasPages ||
           hasMaskForEachBand(info->driver);
}

void closeHoles(const RasterSource& file) {
    std::optional<CreatedRaster> own = createdRaster(file.path());
    if (!own) return;
    own->hasOpenHoles = false;
    noteCreated(file.path(), *own);
}

// True if a TIFF file has no blocks there. They are read as the value.
bool isUnwritten(const RasterSource& file, const CellWindow& part) {
    // Drivers that don't implement the query report data, not EMPTY, so their tiles count as
    // written.
    bool hasBlocks = false;
    file.use([&](GDALDataset& dataset) {
        for (GDALRasterBand* band : dataset.GetBands())
            hasBlocks =
                hasBlocks || band->GetDataCoverageStatus(static_cast<int>(part.column), static_cast<int>(part.row),
                                                         static_cast<int>(part.columns), static_cast<int>(part.rows), 0,
                                                         nullptr) != GDAL_DATA_COVERAGE_STATUS_EMPTY;
    });
    return !hasBlocks;
}

}  // namespace

bool isPhoto(size_t bands, rstPixelType type) { return bands > 2 && type <= PT_U8; }

bool hasOpenHoles(const RasterSource& file) {
    const std::optional<CreatedRaster> own = createdRaster(file.path());
    return own && own->hasOpenHoles;
}

void markByNoData(RasterSource& file, std::optional<double> oldValue) {
    const auto info = file.info();
    const BandInfo& first = info->bands[0];
    const std::optional<double> value = first.noData;
    const bool hasMask = first.validity == BandInfo::Validity::byMask, staysMasked = hasMask && keepsMask(file);
    if (!usableNoData(value, info->type()) || !std::ranges::all_of(info->bands, [&](const BandInfo& band) {
            return band.validity == first.validity && sameNoData(band.noData, value);
        }))
        return;
    // A mask without holes tells nothing, whoever made it.
    if (!hasOpenHoles(file) && (!hasMask || hasMaskForEachBand(info->driver) || hasHoles(file, 1))) return;
    // Formats without masks had a value that marked the cells which nobody has written.
    const std::optional<double>& newHoles = staysMasked ? value : oldValue;
    // A mask that is to be replaced already names the holes. If it stays, the new value adds some.
    // Without a mask the old value names them: if it was 0 and the new one is -9999, pixels of 0
    // are masked in the loop and then written as -9999.
    const bool hasNewHoles = newHoles && (staysMasked || !hasMask);
    const std::vector<std::optional<double>> values(info->bands.size(), value);
    const auto alone = file.exclusiveLock();
    forEachTile(info->columns, info->rows, 2048, 512, [&](int32_t x, int32_t y, int32_t width, int32_t height) {
        if (isUnwritten(file, {x, y, width, height})) return;
        const OwnedPlanes planes(width, height, info->bands);
        file.read(1, asArea({x, y, width, height}), planes);
        for (const Plane& plane : planes)
            if (hasNewHoles) maskNoData(plane, *newHoles);
        if (std::ranges::all_of(planes, [](const Plane& plane) { return plane.mask.allValid(); })) return;
        file.changePixels([&](GDALDataset& dataset, const GdalErrors& errors) {
            if (staysMasked) writeMask(dataset, 1, x, y, planes, errors);
            else writePlanes(dataset, 1, x, y, planes, errors, values);
        });
    });
    // closeHoles() isn't reached here, so a new raster stays open, and a later change of its value
    // goes through the loop again.
    if (staysMasked) return file.flush();
    // Only now do the holes have the value in their pixels. If the mask went earlier, those that
    // it alone marks would be lost.
    file.whileAtRest([&] {
        const WaitingEdits edits(file.path());
        if (info->driver == "GTiff") dropTiffMask(file.path());
        removeFile(file.path() + ".msk");
    });
    closeHoles(file);
    file.refresh();
}

void makeOpaque(RasterSource& file, int32_t firstBand, int32_t column, int32_t row, std::span<const Plane> planes) {
    const auto info = file.info();
    const auto last = static_cast<int32_t>(info->bands.size());
    if (!info->bands.back().isAlpha || !hasOpenHoles(file)) return;
    // With four bands, `last` is 4: planes for bands 1 to 3 give 1 + 3 = 4 and go on, but a fourth
    // plane gives 5 and includes the opacity.
    if (firstBand + std::ssize(planes) > last) return closeHoles(file);  // the host writes it itself
    // The present opacity is read first because the whole rectangle is written back: cells without
    // a valid pixel in any plane must keep theirs.
    const OwnedPlane opacity(planes[0].width, planes[0].height, info->bands.back().type);
    file.read(last, asArea({column, row, planes[0].width, planes[0].height}), opacity.plane());
    const OwnedMask written = validInAny(planes);
    visitPlane(opacity.plane(), [&](auto view) {
        using Pixel = std::decay_t<decltype(view.pixels[0])>;
        for (size_t i = 0; i < written.size(); ++i)
            if (written.isValid(i)) view.pixels[i] = static_cast<Pixel>(rangeOf(opacity.plane().type).maximum);
    });
    file.changePixels([&](GDALDataset& dataset, const GdalErrors& errors) {
        writePlanes(dataset, last, column, row, {&opacity.plane(), 1}, errors);
    });
}

void completeBlocks(GDALDataset& file, const std::string& path) {
    std::optional<CreatedRaster> own = createdRaster(path);
    if (!own || !own->lacksBlocks) return;
    writeAllBlocks(file);
    // Counts pixels without compression: 10000 x 10000 cells in three 8-bit bands need 300,000,000
    // bytes. If the query for free space fails, `available` is the largest possible number, so the
    // blocks are written anyway.
    uint64_t bytes = 0;
    for (GDALRasterBand* const band : file.GetBands())
        bytes += static_cast<uint64_t>(file.GetRasterXSize()) * static_cast<uint64_t>(file.GetRasterYSize()) *
                 static_cast<uint64_t>(GDALGetDataTypeSizeBytes(band->GetRasterDataType()));
    std::error_code untold;
    if (std::filesystem::space(path, untold).available < bytes) return;  // what the host wrote is worth more
    own->lacksBlocks = !writeMissingBlocks(file);
    noteCreated(path, *own);
}

}  // namespace vexa

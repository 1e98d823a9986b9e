/*
 * Turns a raster whose mask says that no pixel is valid into one that marks its holes by NoData
 * values. It first checks that the format, the file and the bands allow it, then that the mask is
 * 0 throughout. After that it fills the bands with their values, and removes the mask only once
 * the bands are written and closed. Both the check and the filling go through the raster in strips
 * and leave alone what already holds the value.
 */
#include "platform/raster_store/blank_raster.h"

#include "platform/core/file.h"
#include "platform/core/path.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/formats.h"
#include "platform/raster_store/gdal_gaps/tiff_pyramids.h"
#include "platform/raster_store/handle_pool.h"
#include "platform/raster_store/path_tests.h"
#include "platform/raster_store/written_file.h"

#include <algorithm>
#include <unistd.h>

namespace vexa {
namespace {

// work(part, write) for parts of whole blocks that hold more than this value, until one says that it is enough.
template<class Work>
bool forEachOther(GDALRasterBand& band, rstPixelType type, double value, const GdalErrors& errors, Work&& work) {
    const int32_t columns = band.GetXSize(), all = band.GetYSize();
    int width = 0, height = 0;
    band.GetBlockSize(&width, &height);
    // About 4 million pixels at a time, but at least one row of blocks: 1024 columns with blocks
    // 256 high give 4096 / 256 = 16 rows of blocks, so 4096 rows.
    const auto rows =
        static_cast<int32_t>(std::min<int64_t>(std::max((1 << 22) / columns / height, 1) * int64_t{height}, all));
    for (int32_t y = 0; y < all; y += rows) {
        const int32_t count = std::min(rows, all - y);
        // What was never written takes no place on the disk, and is 0.
        if (value == 0 && band.GetDataCoverageStatus(0, y, columns, count, GDAL_DATA_COVERAGE_STATUS_DATA) ==
                              GDAL_DATA_COVERAGE_STATUS_EMPTY)
            continue;
        const OwnedPlane own(columns, count, type);
        const Plane& part = own.plane();
        const auto transfer = [&](GDALRWFlag way) {
            if (band.RasterIO(way, 0, y, columns, count, part.pixels, columns, count, gdalTypeOf(type), 0, 0,
                              nullptr) != CE_None)
                errors.raise(way == GF_Read ? "can't be read" : "can't be written",
                             way == GF_Read ? STG_E_READFAULT : STG_E_WRITEFAULT);
        };
        transfer(GF_Read);
        // All pixels count as valid until maskNoData takes out those that equal the value; what is
        // left differs from it.
        part.valid.setAll();
        maskNoData(part, value);
        if (part.valid.countValid() > 0 && !work(part, [&] { transfer(GF_Write); })) return false;
    }
    return true;
}

}  // namespace

bool tellHolesByValues(const RasterInfo& info) {
    const auto format = findFormat(info.driver);
    // Lossy compression could change the values a little, and a changed NoData value no longer
    // marks a hole.
    const bool mayTell = (info.compression.empty() || isLossless(info.compression)) &&
                         std::ranges::all_of(info.bands, [](const BandInfo& band) {
                             return band.validity == BandInfo::Validity::byMask && usableNoData(band.noData, band.type);
                         });
    if (!mayTell || !format || !format->isWritable() || !format->canEdit || isWholeName(info.path) ||
        IsSubDataset(info.path) || showsOtherFiles(info.path) || ::access(info.path.c_str(), W_OK) != 0)
        return false;
    const GdalErrors errors(info.path);
    {
        const DatasetHandle dataset = openRasterFile(info.path);
        // One mask must serve all bands, as only that of band 1 is looked at. The work returns
        // false for the first part with a mask value other than 0, which ends the search.
        GDALRasterBand& first = *dataset->GetRasterBand(1);
        if (first.GetMaskFlags() != GMF_PER_DATASET ||
            !forEachOther(*first.GetMaskBand(), PT_U8, 0, errors, [](auto&&...) { return false; }))
            return false;
    }
    // The mask goes last: whoever is stopped before that leaves holes.
    DatasetHandle dataset = openRasterFile(info.path, FileUse::change);
    for (int32_t i = 1; const BandInfo& band : info.bands)
        forEachOther(*dataset->GetRasterBand(i++), band.type, *band.noData, errors,
                     [&](const Plane& part, auto&& write) { return fillPlane(part, *band.noData), write(), true; });
    closeChecked(std::move(dataset), errors);
    // The mask is either inside of the TIFF or in a file next to the raster.
    if (!dropTiffMask(info.path)) removeFile(info.path + ".msk");
    return true;
}

}  // namespace vexa

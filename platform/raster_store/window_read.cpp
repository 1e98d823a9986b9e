#include "platform/raster_store/window_read.h"

#include "platform/raster_core/cell_source.h"
#include "platform/raster_core/convert.h"
#include "platform/raster_core/mask_bytes.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/owned_plane.h"

#include <cmath>

namespace vexa {
namespace {

// The pixels that an area touches, along one direction.
std::pair<int64_t, int64_t> touched(double start, double length, int size) {
    const auto from = static_cast<int64_t>(std::clamp(std::floor(start + 1e-9), 0.0, size - 1.0)),
               to = std::clamp<int64_t>(static_cast<int64_t>(std::ceil(start + length - 1e-9)), from + 1, size);
    return {from, to - from};
}

void transfer(GDALRasterBand& band, const CellWindow& from, void* pixels, int32_t width, int32_t height,
              GDALDataType type, GDALRasterIOExtraArg* how, const GdalErrors& errors) {
    if (band.RasterIO(GF_Read, static_cast<int>(from.column), static_cast<int>(from.row),
                      static_cast<int>(from.columns), static_cast<int>(from.rows), pixels, width, height, type, 0, 0,
                      how) != CE_None)
        errors.raise("can't be read", STG_E_READFAULT);
}

// Pixels as GDAL picks them, and the validity of the pixel at each cell's centre.
void readByGdal(GDALRasterBand& band, const BandInfo& info, const CellWindow& from, const Plane& target,
                GDALRasterIOExtraArg how, const GdalErrors& errors) {
    transfer(band, from, target.pixels, target.width, target.height, gdalTypeOf(info.type), &how, errors);
    target.valid.setAll();
    if (info.validity == BandInfo::Validity::all) return;
    if (info.validity == BandInfo::Validity::byNoData) return maskNoData(target, *info.noData);
    std::vector<uint8_t> mask(target.size());
    transfer(*band.GetMaskBand(), from, mask.data(), target.width, target.height, GDT_Byte, &how, errors);
    bytesToMask(mask.data(), mask.size(), target.valid);
}

// The coarsest pyramid level that isn't coarser than the cells; a little more is allowed where one pixel
// is picked anyway.
GDALRasterBand& levelFor(GDALRasterBand& band, double step, Resampling resampling) {
    GDALRasterBand* best = &band;
    const double most = step * (resampling == Resampling::nearest ? 1.2 : 1.0001);
    for (int i = 0; step > 1 && i < band.GetOverviewCount(); ++i) {
        GDALRasterBand* level = band.GetOverview(i);
        if (level && static_cast<double>(band.GetXSize()) / level->GetXSize() <= most &&
            level->GetXSize() < best->GetXSize())
            best = level;
    }
    return *best;
}

}  // namespace

void readWindow(GDALRasterBand& whole, const BandInfo& info, const CellArea& area, const Plane& target,
                Resampling resampling, const GdalErrors& errors) {
    GDALRasterBand& band =
        levelFor(whole, std::min(area.columns / target.width, area.rows / target.height), resampling);
    const double byX = static_cast<double>(band.GetXSize()) / whole.GetXSize(),
                 byY = static_cast<double>(band.GetYSize()) / whole.GetYSize();
    const CellArea there{area.column * byX, area.row * byY, area.columns * byX, area.rows * byY};
    const double stepX = there.columns / target.width, stepY = there.rows / target.height;

    GDALRasterIOExtraArg how;
    INIT_RASTERIO_EXTRA_ARG(how);
    if (resampling == Resampling::majority && std::max(stepX, stepY) <= 1 + 1e-9) resampling = Resampling::nearest;
    // GDAL only picks pixels: it mixes no more than lies inside of the window that it is asked for, which leaves seams
    // between neighbouring windows.
    if (resampling != Resampling::nearest || (std::abs(stepX - 1) < 1e-9 && std::abs(stepY - 1) < 1e-9))
        return sampleCells(band.GetXSize(), band.GetYSize(), there, {&target, 1}, resampling,
                           [&](const CellWindow& from, std::span<const Plane> cells) {
                               readByGdal(band, info, from, cells[0], how, errors);
                           });

    const auto [left, width] = touched(there.column, there.columns, band.GetXSize());
    const auto [top, height] = touched(there.row, there.rows, band.GetYSize());
    how.bFloatingPointWindowValidity = TRUE;
    how.dfXOff = there.column;
    how.dfYOff = there.row;
    how.dfXSize = there.columns;
    how.dfYSize = there.rows;
    readByGdal(band, info, {left, top, width, height}, target, how, errors);
}

namespace {

// All pixels are valid in it.
void makeMask(GDALDataset& dataset, GDALRasterBand& band, const GdalErrors& errors) {
    const InternalMasks internal;
    if (dataset.CreateMaskBand(GMF_PER_DATASET) != CE_None || band.GetMaskFlags() & GMF_ALL_VALID ||
        band.GetMaskBand()->Fill(255) != CE_None)
        errors.raise("can't keep which pixels hold no data");
}

}  // namespace

bool writePlanes(GDALDataset& dataset, int32_t first, int32_t column, int32_t row, std::span<const Plane> planes,
                 const GdalErrors& errors, std::span<const std::optional<double>> noDataOfBands) {
    const auto put = [&](GDALRasterBand& to, const Plane& size, void* data, GDALDataType type) {
        if (to.RasterIO(GF_Write, column, row, size.width, size.height, data, size.width, size.height, type, 0, 0,
                        nullptr) != CE_None)
            errors.raise("can't be written", STG_E_WRITEFAULT);
    };
    const auto putMask = [&](GDALRasterBand& to, const Plane& size, const BitMask& valid) {
        std::vector<uint8_t> mask(size.size());
        maskToBytes(valid, 0, mask.size(), mask.data());
        put(to, size, mask.data(), GDT_Byte);
    };
    const GDALDriver* driver = dataset.GetDriver();
    const bool validByWriting = driver && EQUAL(driver->GetDescription(), "CRF");
    GDALRasterBand* shared = nullptr;  // the mask of all bands
    bool madeMask = false;
    for (size_t i = 0; i < planes.size(); ++i) {
        const Plane& source = planes[i];
        GDALRasterBand& band = *dataset.GetRasterBand(first + static_cast<int32_t>(i));
        const rstPixelType type = pixelTypeOf(band);
        const bool isAlpha = band.GetColorInterpretation() == GCI_AlphaBand;  // its 0 is what tells of holes
        int hasNoData = FALSE;
        double noData = band.GetNoDataValue(&hasNoData);
        const bool laterNoData = i < noDataOfBands.size() && noDataOfBands[i];
        if (laterNoData) hasNoData = TRUE, noData = *noDataOfBands[i];
        const bool allValid = source.valid.allValid();

        Plane pixels = source;
        std::optional<OwnedPlane> own;
        if (source.type != type || !allValid || type < PT_U8) {
            own.emplace(source.width, source.height, type);
            pixels = own->plane();
            convertPlane(source, pixels);
        }
        if (!allValid && (isAlpha || !(hasNoData && fillInvalid(pixels, noData)))) fillInvalid(pixels, 0);
        put(band, pixels, pixels.pixels, gdalTypeOf(type));

        if (isAlpha || laterNoData) continue;
        if (!allValid && band.GetMaskFlags() & GMF_ALL_VALID) {
            makeMask(dataset, band, errors);
            madeMask = true;
        }
        const int flags = band.GetMaskFlags();
        if (flags & (GMF_ALL_VALID | GMF_NODATA | GMF_ALPHA)) continue;
        if (validByWriting && allValid) continue;
        if (flags & GMF_PER_DATASET) shared = band.GetMaskBand();
        else putMask(*band.GetMaskBand(), source, source.valid);
    }
    if (!shared) return madeMask;
    std::vector<uint8_t> bits(BitMask::bytesFor(planes[0].size()), 0);
    const BitMask anyValid(bits.data(), planes[0].size());
    for (const Plane& plane : planes) anyValid.add(plane.valid);
    putMask(*shared, planes[0], anyValid);
    return madeMask;
}

}  // namespace vexa

#include "platform/raster_store/window_read.h"

#include "platform/raster_core/convert.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_core/sample_plane.h"
#include "platform/raster_core/mask_bytes.h"

#include <cmath>

namespace vexa {
namespace {

// Cells of a plane along one direction, and where they lie in the raster.
struct Axis {
    double start, step;  // of the first cell's edge, and from cell to cell
    int32_t count;

    void scale(double by) {
        start *= by;
        step *= by;
    }
    bool isCellForCell() const { return std::abs(step - 1) < 1e-9; }
    double length() const { return step * count; }
    Axis part(int32_t from, int32_t cells) const {
        Axis part = *this;
        part.start += from * step;
        part.count = cells;
        return part;
    }
};

struct Window {
    int x, y, width, height;
};

// The pixels that the cells touch.
std::pair<int, int> touched(const Axis& axis, int size, int margin = 0) {
    const int from = std::clamp(static_cast<int>(std::floor(axis.start + 1e-9)) - margin, 0, size - 1);
    const int to = std::clamp(static_cast<int>(std::ceil(axis.start + axis.length() - 1e-9)) + margin, from + 1, size);
    return {from, to - from};
}

void transfer(GDALRasterBand& band, const Window& from, void* pixels, int32_t width, int32_t height, GDALDataType type,
              GDALRasterIOExtraArg* how, const GdalErrors& errors) {
    if (band.RasterIO(GF_Read, from.x, from.y, from.width, from.height, pixels, width, height, type, 0, 0, how) !=
        CE_None)
        errors.raise("can't be read", STG_E_READFAULT);
}

// Pixels as GDAL picks or mixes them, and the validity of the pixel at each cell's centre.
void readByGdal(GDALRasterBand& band, const BandInfo& info, const Window& from, const Plane& target,
                GDALRasterIOExtraArg how, const GdalErrors& errors) {
    transfer(band, from, target.pixels, target.width, target.height, gdalTypeOf(info.type), &how, errors);
    target.valid.setAll();
    if (info.validity == BandInfo::Validity::all) return;
    const bool nearest = std::exchange(how.eResampleAlg, GRIORA_NearestNeighbour) == GRIORA_NearestNeighbour;
    if (info.validity == BandInfo::Validity::byNoData && nearest) return maskNoData(target, *info.noData);
    if (info.validity == BandInfo::Validity::byNoData) {
        const OwnedPlane picked(target.width, target.height, info.type);
        transfer(band, from, picked.plane().pixels, target.width, target.height, gdalTypeOf(info.type), &how, errors);
        picked.plane().valid.setAll();
        maskNoData(picked.plane(), *info.noData);
        std::memcpy(target.valid.data(), picked.plane().valid.data(), BitMask::bytesFor(target.size()));
        return;
    }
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

void readMixed(GDALRasterBand& band, const BandInfo& info, const Axis& x, const Axis& y, const Plane& target,
               Resampling resampling, const GdalErrors& errors) {
    GDALRasterIOExtraArg how;
    INIT_RASTERIO_EXTRA_ARG(how);
    // Much coarser cells take in many pixels each: a few of them at a time.
    const auto cellsAtOnce = [](const Axis& axis) {
        return std::max(1, static_cast<int32_t>(4096 / std::max(axis.step, 0.1)));
    };
    const int margin = static_cast<int>(std::ceil(2 * std::max({x.step, y.step, 1.0})));
    const auto readPart = [&](int32_t column, int32_t row, int32_t columns, int32_t rows) {
        const Axis partX = x.part(column, columns), partY = y.part(row, rows);
        const auto [left, width] = touched(partX, band.GetXSize(), margin);
        const auto [top, height] = touched(partY, band.GetYSize(), margin);
        const OwnedPlane pixels(width, height, info.type);
        readByGdal(band, info, {left, top, width, height}, pixels.plane(), how, errors);
        const SampleAxis sampleX{partX.start - left, x.step}, sampleY{partY.start - top, y.step};
        if (columns == target.width && rows == target.height)
            return samplePlane(pixels.plane(), sampleX, sampleY, target, resampling);
        const OwnedPlane part(columns, rows, info.type);
        samplePlane(pixels.plane(), sampleX, sampleY, part.plane(), resampling);
        copyPart(part.plane(), 0, 0, target, column, row, columns, rows);
    };
    forEachTile(target.width, target.height, cellsAtOnce(x), cellsAtOnce(y), readPart);
}

}  // namespace

void readWindow(GDALRasterBand& whole, const BandInfo& info, const CellArea& area, const Plane& target,
                Resampling resampling, const GdalErrors& errors) {
    Axis x{area.column, area.columns / target.width, target.width},
        y{area.row, area.rows / target.height, target.height};
    GDALRasterBand& band = levelFor(whole, std::min(x.step, y.step), resampling);
    x.scale(static_cast<double>(band.GetXSize()) / whole.GetXSize());
    y.scale(static_cast<double>(band.GetYSize()) / whole.GetYSize());

    GDALRasterIOExtraArg how;
    INIT_RASTERIO_EXTRA_ARG(how);
    const bool fine = x.step <= 1 + 1e-9 && y.step <= 1 + 1e-9;
    if (resampling == Resampling::majority && fine) resampling = Resampling::nearest;
    const bool onCells =
        std::abs(x.start - std::round(x.start)) < 1e-9 && std::abs(y.start - std::round(y.start)) < 1e-9;
    if (x.isCellForCell() && y.isCellForCell() && (onCells || resampling == Resampling::nearest)) {
        const auto pixelAt = [](double start) { return static_cast<int>(std::floor(start + 0.5 + 1e-9)); };
        return readByGdal(band, info, {pixelAt(x.start), pixelAt(y.start), target.width, target.height}, target, how,
                          errors);
    }

    // GDAL mixes only what lies inside of the window that it is asked for, which leaves seams
    // between neighbouring windows.
    if (resampling != Resampling::nearest) return readMixed(band, info, x, y, target, resampling, errors);

    const auto [left, width] = touched(x, band.GetXSize());
    const auto [top, height] = touched(y, band.GetYSize());
    how.bFloatingPointWindowValidity = TRUE;
    how.dfXOff = x.start;
    how.dfYOff = y.start;
    how.dfXSize = x.length();
    how.dfYSize = y.length();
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

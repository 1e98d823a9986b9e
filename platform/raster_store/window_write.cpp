#include "platform/raster_store/window_write.h"

#include "platform/raster_core/convert.h"
#include "platform/raster_core/mask_bytes.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/owned_mask.h"
#include "platform/raster_core/owned_planes.h"
#include "platform/raster_store/formats.h"
#include "platform/raster_store/gdal_gaps/block_writes.h"
#include "platform/raster_store/gdal_gaps/held_blocks.h"
#include "platform/raster_store/gdal_gaps/picture_tiles.h"
#include "platform/raster_store/gdal_gaps/plain_cells.h"
#include "platform/raster_store/raster_describe.h"
#include "platform/raster_store/written_file.h"

#include <algorithm>

namespace vexa {
namespace {

// Makes GDAL write the header again: once pixels were written, libtiff can't add a mask to a file before. GDAL only does
// so if the header has changed, so there is another NoData value for a moment.
void renewHeader(GDALDataset& dataset, GDALRasterBand& band, const GdalErrors& errors) {
    if (!isTiff(dataset)) return;
    writeWaitingBlocks(dataset, errors);
    const std::optional<double> noData = noDataOf(band);
    changeHeader(dataset, [&] {
        band.SetNoDataValue(noData == 0 ? 1 : 0);
        noData ? band.SetNoDataValue(*noData) : band.DeleteNoDataValue();
    });
    dataset.FlushCache(false);
}

// Creates a mask in which all pixels are valid.
void makeMask(GDALDataset& dataset, GDALRasterBand& band, const GdalErrors& errors) {
    const InternalMasks internal;
    // Writes all waiting blocks first. Otherwise another thread could write one, to make room in the cache, while the
    // header is extended.
    writeWaitingBlocks(dataset, errors);
    // The mask of a further page of a TIFF file would be read for the first page.
    const bool isPage = STARTS_WITH(dataset.GetDescription(), "GTIFF_DIR:");
    if (isPage || dataset.CreateMaskBand(GMF_PER_DATASET) != CE_None || band.GetMaskFlags() & GMF_ALL_VALID ||
        !fillMask(*band.GetMaskBand()))
        errors.raise("can't keep which pixels hold no data");
}

void putMask(GDALDataset& dataset, GDALRasterBand& maskBand, const CellWindow& part, const BitMask& valid,
             const GdalErrors& errors) {
    std::vector<uint8_t> mask(static_cast<size_t>(part.columns * part.rows));
    maskToBytes(valid, 0, mask.size(), mask.data());
    if (!writeMaskCells(dataset, maskBand, part, mask.data())) errors.raise("can't be written", STG_E_WRITEFAULT);
}

// How many rows of a part are written at once, up to the end of a block. Where blocks have hundreds of bands, these take
// much memory.
int32_t rowsAtOnce(GDALDataset& dataset, int32_t row, int32_t columns) {
    GDALRasterBand& band = *dataset.GetRasterBand(1);
    if (!shareBlocks(dataset)) return band.GetYSize();
    int width = 0, height = 0;
    band.GetBlockSize(&width, &height);
    const int64_t rowBytes = int64_t{std::max(std::min(width, band.GetXSize()), columns)} *
                             GDALGetDataTypeSizeBytes(band.GetRasterDataType()) * dataset.GetRasterCount(),
                  blocks = std::max<int64_t>(GDALGetCacheMax64() / 16 / (rowBytes * height), 1);
    return static_cast<int32_t>(std::min<int64_t>((row / height + blocks) * height, band.GetYSize()) - row);
}

// How many bands have their blocks held at once, if they share none. Each time, GDAL asks all bands of the file for blocks that
// other threads are writing.
size_t bandsAtOnce(GDALRasterBand& band, const CellWindow& part) {
    int width = 0, height = 0;
    band.GetBlockSize(&width, &height);
    const int64_t bytes =
        (part.columns + width) * (part.rows + height) * GDALGetDataTypeSizeBytes(band.GetRasterDataType());
    return static_cast<size_t>(std::max<int64_t>(GDALGetCacheMax64() / 16 / bytes, 1));
}

// Writes blocks that are complete after this part, so that they don't stay in the cache.
void writeCompleteBlocks(GDALDataset& dataset, std::vector<GDALRasterBand*> bands, const CellWindow& part,
                         const GdalErrors& errors) {
    // Hosts may write band by band. Blocks with all bands are complete after the last one.
    if (holdsBandsTogether(dataset)) {
        const bool isLast = bands.back()->GetBand() == dataset.GetRasterCount();
        bands.clear();
        if (isLast)
            for (GDALRasterBand* band : dataset.GetBands()) bands.push_back(band);
    }
    if (!writeFinishedBlocks(bands, part)) errors.raise("can't be written", STG_E_WRITEFAULT);
}

}  // namespace

void writeMask(GDALDataset& dataset, int32_t firstBand, int32_t column, int32_t row, std::span<const Plane> planes,
               const GdalErrors& errors) {
    const CellWindow part{column, row, planes[0].width, planes[0].height};
    GDALRasterBand& first = *dataset.GetRasterBand(1);
    // After a NoData value was removed, GDAL still uses it until there is a mask.
    if (first.GetMaskFlags() & (GMF_ALL_VALID | GMF_NODATA)) makeMask(dataset, first, errors);
    if (first.GetMaskFlags() & GMF_PER_DATASET)
        return putMask(dataset, *first.GetMaskBand(), part, validInAny(planes), errors);
    for (size_t i = 0; i < planes.size(); ++i)
        putMask(dataset, *dataset.GetRasterBand(firstBand + static_cast<int>(i))->GetMaskBand(), part, planes[i].mask,
                errors);
}

bool writePlanes(GDALDataset& dataset, int32_t firstBand, int32_t column, int32_t row, std::span<const Plane> planes,
                 const GdalErrors& errors, std::span<const std::optional<double>> noDataOfBands,
                 std::optional<double> inHoles) {
    if (planes.empty()) return false;
    const int32_t width = planes[0].width, height = planes[0].height, most = rowsAtOnce(dataset, row, width);
    if (most < height) {
        bool madeMask = false;
        for (int32_t y = 0, rows = 0; y < height; y += rows) {
            rows = std::min(rowsAtOnce(dataset, row + y, width), height - y);
            const OwnedPlanes some(width, rows, planes);
            for (size_t i = 0; i < planes.size(); ++i) copyPart(planes[i], 0, y, some[i], 0, 0, width, rows);
            madeMask |= writePlanes(dataset, firstBand, column, row + y, some, errors, noDataOfBands, inHoles);
        }
        return madeMask;
    }
    const CellWindow part{column, row, width, height};
    std::vector<GDALRasterBand*> bands;
    for (size_t i = 0; i < planes.size(); ++i)
        bands.push_back(dataset.GetRasterBand(firstBand + static_cast<int32_t>(i)));
    std::optional<PlainCells> plainCells;
    if (PlainCells::areIn(dataset) && PlainCells::areFaster(dataset, part)) plainCells.emplace(bands, part, errors);
    const bool share = !plainCells && shareBlocks(dataset);
    const auto put = [&](GDALRasterBand& to, void* cells, GDALDataType type) {
        if (plainCells) return plainCells->put(to, cells, type);
        const bool isWritten = share ? to.RasterIO(GF_Write, column, row, width, height, cells, width, height, type, 0,
                                                   0, nullptr) == CE_None
                                     : writeCells(to, part, cells, type);
        if (!isWritten) errors.raise("can't be written", STG_E_WRITEFAULT);
    };
    const bool validByWriting = hasMaskForEachBand(dataset.GetDriverName());
    // GDAL reads the header again when it is first asked for a mask. That must happen before pixels are written:
    // another thread might write some of them at the same time to make room in the cache, and would find tiles without
    // a size.
    if (isTiff(dataset)) dataset.GetRasterBand(1)->GetMaskFlags();
    std::optional<HeldBlocks> held;
    size_t heldEnd = 0;  // after the last band whose blocks are held
    const auto holdFrom = [&](size_t first) {
        held.reset();
        if (plainCells) return;
        heldEnd = share ? bands.size() : std::min(first + bandsAtOnce(*bands[first], part), bands.size());
        held.emplace(share ? std::span(bands) : std::span(bands).subspan(first, heldEnd - first), part, errors);
        if (share && isTiff(dataset)) held->completeNewOnes();
    };
    holdFrom(0);
    std::optional<WholeTiles> tiles(std::in_place, dataset, part, errors);
    GDALRasterBand* sharedMask = nullptr;  // the mask for all bands
    bool madeMask = false;
    const OwnedMask anyValid(planes[0].size(), false);
    for (size_t i = 0; i < planes.size(); ++i) {
        const Plane& source = planes[i];
        GDALRasterBand& band = *bands[i];
        const rstPixelType type = pixelTypeOf(band);
        const bool isAlpha = band.GetColorInterpretation() == GCI_AlphaBand;  // an alpha band marks invalid pixels by 0
        const bool laterNoData = i < noDataOfBands.size() && noDataOfBands[i];
        const std::optional<double> noData = laterNoData ? noDataOfBands[i] : usableNoData(noDataOf(band), type);
        const bool isFilled = inHoles && noData.value_or(*inHoles) == inHoles && source.type == type && !isAlpha;

        Plane pixels = source;
        std::optional<OwnedPlane> own;
        if (source.type != type || type < PT_U8 || !(isFilled || source.mask.allValid())) {
            own.emplace(source.width, source.height, type);
            pixels = own->plane();
            convertPlane(source, pixels);
        }
        const bool allValid = pixels.mask.allValid();
        if (!isAlpha) anyValid.add(pixels.mask);  // opacity itself is valid everywhere
        if (!allValid && !isFilled && (isAlpha || !(noData && fillInvalid(pixels, *noData)))) fillInvalid(pixels, 0);
        // The mask is created before the pixels are written: if the format has none, this raises, and the file stays as
        // it was.
        const int oldFlags = band.GetMaskFlags();
        const bool marksNone =
            !isNoDataUnseen(noData, type, oldFlags) && (oldFlags & GMF_ALL_VALID || (oldFlags & GMF_NODATA && !noData));
        if (!allValid && !isAlpha && !laterNoData && marksNone) {
            held.reset();
            renewHeader(dataset, band, errors);
            makeMask(dataset, band, errors);
            madeMask = true;
            holdFrom(i);
        } else if (i == heldEnd) holdFrom(i);
        put(band, pixels.pixels, gdalTypeOf(type));

        if (isAlpha || laterNoData) continue;
        const int flags = band.GetMaskFlags();
        if (flags & (GMF_ALL_VALID | GMF_NODATA | GMF_ALPHA)) continue;
        if (validByWriting && allValid) continue;
        if (flags & GMF_PER_DATASET) sharedMask = band.GetMaskBand();
        else putMask(dataset, *band.GetMaskBand(), part, pixels.mask, errors);
    }
    if (held && mixesRows(dataset)) held->write(errors);
    held.reset();
    tiles.reset();
    if (sharedMask) putMask(dataset, *sharedMask, part, anyValid, errors);
    writeCompleteBlocks(dataset, std::move(bands), part, errors);
    return madeMask;
}

}  // namespace vexa

// Writes other rasters into a dataset. If they lie inside of it, only that part of the file changes; else the file is
// made anew in a grid that holds both. Either way the changes go into a copy, which takes the dataset's place when it
// is whole.
#include <vexa/mosaic_raster.h>
#include <vexa/packings.h>
#include <vexa/table.h>

#include "dataset/empty_raster.h"
#include "dataset/raster_dataset.h"
#include "platform/com/activation.h"
#include "platform/core/file.h"
#include "platform/core/progress.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/raster_grid.h"
#include "platform/raster_core/read_tiles.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/descriptions.h"
#include "platform/raster_store/raster_input.h"
#include "platform/raster_store/turns.h"
#include "platform/raster_store/value_scale.h"
#include "platform/tables/objects.h"
#include "raster/band_place.h"
#include "raster/pixel_change.h"
#include "raster/value_table.h"

namespace vexa {
namespace {

constexpr int32_t tileSize = 1024;

// A new mosaic, with the mosaic rule of the source if that is a mosaic itself.
Ref<IRaster> newMosaic(IRaster* source) {
    const auto mosaic = create<IRaster>(classes::MosaicRaster);
    if (const auto from = queryAs<IMosaicRaster>(source)) {
        const auto to = mosaic.query<IMosaicRaster>();
        rstMosaicOperatorType type = MosaicFirst;
        Ref<IMosaicOperator> custom;
        check(from->get_MosaicOperatorType(&type));
        check(from->get_MosaicOperator(custom.out()));
        check(type == MosaicCustom ? to->putref_MosaicOperator(custom.get()) : to->put_MosaicOperatorType(type));
    }
    if (const auto from = queryAs<IMosaicRasterImpl>(source)) {
        const auto targetMosaic = mosaic.query<IMosaicRasterImpl>();
        double width = 0;
        int32_t unit = 1;
        check(from->get_BlendWidth(&width));
        check(from->get_BlendWidthUnit(&unit));
        check(targetMosaic->put_BlendWidthUnit(unit));
        check(targetMosaic->put_BlendWidth(width));
    }
    return mosaic;
}

// A grid over the area, aligned to the dataset's cells. An empty dataset may have no cell size or no origin yet; then
// those of the source apply.
GridGeometry cellsOver(Box2 area, const GridGeometry& ownGrid, const GridGeometry& source, bool isEmpty) {
    const bool hasCells = !isEmpty || !empty_raster::hasCellSize(ownGrid.cellWidth, ownGrid.cellHeight);
    const double width = hasCells ? ownGrid.cellWidth : source.cellWidth,
                 height = hasCells ? ownGrid.cellHeight : source.cellHeight;
    if (!isEmpty || !empty_raster::hasOrigin(ownGrid.left, ownGrid.top)) {
        area.xMin = ownGrid.left + std::floor((area.xMin - ownGrid.left) / width + 0.5) * width;
        area.yMax = ownGrid.top - std::floor((ownGrid.top - area.yMax) / height + 0.5) * height;
    }
    GridGeometry cells = GridGeometry::fitted(area, width, height);
    cells.columns = std::max(cells.columns, 1);
    cells.rows = std::max(cells.rows, 1);
    return cells;
}

// Thrown when the dataset's grid was changed while this thread waited for its turn to write.
struct OtherCells {};

void checkCells(const RasterSource& file, const RasterInfo& expected) {
    if (file.info()->grid() != expected.grid()) throw OtherCells();
}

// Whether the dataset takes the source's stored integers together with their scale. Only an empty dataset of integers
// without a scale does; all others get the scaled values.
bool keepsStoredIntegers(const RasterSource& file, const SourceBands& pixels) {
    const auto info = file.info();
    return info->columns == 1 && info->rows == 1 && isInteger(info->type()) &&
           typeHolding(info->type(), pixels.source->shape()->type()) == info->type() &&
           std::ranges::none_of(descriptionsOf(file), &Description::hasScale);
}

}  // namespace

HRESULT RasterDataset::Mosaic(IRaster* source, double) {
    if (!source) return E_INVALIDARG;
    return guarded([&] {
        const auto info = file()->info();
        if (static_cast<size_t>(pixelsOf(source).count) != bandList()->size())
            fail(E_INVALIDARG, "A raster of another number of bands can't be written into this dataset.");
        for (size_t band = 1; band <= info->bands.size(); ++band) {
            const Ref<RasterBand> own = ownBand(static_cast<int32_t>(band));
            if (!own || bandList()->size() != info->bands.size())
                fail(E_FAIL, "The dataset has other bands than its file.");
            if (own->awaitsCommit()) fail(E_FAIL, ownPath() + " has edits that aren't committed yet.");
        }
        fireEvent("MOSAIC_BEGIN");
        try {
            for (int turns = 10; !writeMosaic(source); --turns)
                if (turns == 0) fail(STG_E_ACCESSDENIED, ownPath() + " is being written by somebody else.");
        } catch (...) {
            fireEvent("MOSAIC_FAILED");
            throw;
        }
        fireEvent("MOSAIC_SUCCEEDED");
        // Tells listeners that the name now stands for another file than the one they know.
        fireEvent("DELETE", Variant(ownPath()));
        fireEvent("RENAME_BEGIN");
        fireEvent("RENAME_SUCCEEDED");
    });
}

bool RasterDataset::writeMosaic(IRaster* source) {
    openDataset_->exchange(openFile(ownPath()));  // the current file, whoever has changed it
    const std::shared_ptr<RasterSource> file = this->file();
    const auto info = file->info();
    const bool isEmpty = info->columns == 1 && info->rows == 1;
    const Ref<IRaster> mosaic = newMosaic(source);
    const auto members = mosaic.query<IRasterCollection>();
    const auto properties = mosaic.query<IRasterProps>();
    const SourceBands pixels = pixelsOf(source),
                      stored = keepsStoredIntegers(*file, pixels) ? pixels : storedAs(pixels, *file);
    check(members->Append(stored.source == pixels.source ? source : rasterOver(stored.source).get()));

    Ref<IRaster> fullRaster;
    Ref<ISpatialReference> reference;
    check(CreateFullRaster(fullRaster.out()));
    const auto rasterProps = fullRaster.query<IRasterProps>();
    check(rasterProps->get_SpatialReference(reference.out()));
    // Some formats give an empty raster a local reference of their own, from which nothing can be projected. It is
    // ignored.
    const SpatialReference system = systemOf(reference.get());
    const bool isNoPlace = isEmpty && system.kind() == SpatialReference::Kind::local;
    if (system.isKnown() && !isNoPlace) check(properties->put_SpatialReference(reference.get()));
    check(properties->put_PixelType(info->type()));

    const GridGeometry ownGrid = gridOf(rasterProps.get()), sourceGrid = gridOf(mosaic.get());
    const Box2 sourceExtent = sourceGrid.extent();
    Box2 area = sourceExtent;
    Variant noData;
    if (!isEmpty) {
        check(members->Append(fullRaster.get()));
        check(rasterProps->get_NoDataValue(noData.out()));
        area.add(ownGrid.extent());
    }
    const GridGeometry grid = cellsOver(area, ownGrid, sourceGrid, isEmpty);
    const bool isInside = !isEmpty && !xform() && !extent_ && grid.columns == info->columns && grid.rows == info->rows;
    try {
        if (isInside) changePart(mosaic, grid, grid.window(sourceExtent).intersection({0, 0, grid.columns, grid.rows}));
        else {
            if (!noData.empty()) check(properties->put_NoDataValue(noData));
            setGrid(mosaic.get(), grid);
            remakeFrom(mosaic, isEmpty);
        }
    } catch (const OtherCells&) {
        return false;
    }
    openDataset_->exchange(openFile(ownPath()));  // bands that callers hold go on with the new file
    extent_.reset();
    return true;
}

void RasterDataset::changePart(const Ref<IRaster>& mosaic, const GridGeometry& grid, const CellWindow& part) {
    if (part.isEmpty()) return;
    const std::shared_ptr<RasterSource> file = this->file();
    const auto info = file->info();
    const Box2 place = grid.extentOf(part);
    setGrid(mosaic.get(), {place.xMin, place.yMax, grid.cellWidth, grid.cellHeight, static_cast<int32_t>(part.columns),
                           static_cast<int32_t>(part.rows)});
    const SourceBands pixels = pixelsOf(mosaic.get());
    RasterStatusHelper status;
    status.FireStart(part.columns * part.rows, "Saving the raster...");
    const Resampling pyramids = info->bands[0].hasColors ? Resampling::nearest : Resampling::bilinear;
    changePixels(file, pyramids, [&](RasterSource& copy) {
        checkCells(copy, *info);
        readTiles(*pixels.source, tileSize, tileSize, [&](const CellWindow& tile, std::span<const Plane> planes) {
            for (size_t i = 0; i < planes.size(); ++i)
                if (const auto& noData = info->bands.at(i).noData) stepAside(planes[i], *noData);
            copy.write(1, static_cast<int32_t>(part.column + tile.column), static_cast<int32_t>(part.row + tile.row),
                       planes);
            status.FireSteps(tile.columns * tile.rows);
        });
    });
}

// Rewrites the file in the mosaic's grid, and keeps the dataset's colours, attribute table, properties and description.
void RasterDataset::remakeFrom(const Ref<IRaster>& mosaic, bool isEmpty) {
    const std::shared_ptr<RasterSource> file = this->file();
    const auto info = file->info();
    const auto raster2 = mosaic.query<IRaster2>();
    Ref<IRasterColormap> colors;
    Ref<ITable> table;
    if (bandList()->size() == 1) {
        check(bandAt(0)->get_Colormap(colors.out()));
        if (const auto stored = storedValueTable(file, 1))
            table = newTable(*stored);  // its counts aren't needed any more
        if (colors) check(raster2->putref_Colormap(colors.get()));
        if (table) check(raster2->putref_AttributeTable(table.get()));
    }
    const auto storage = create<IRasterStorageDef>(classes::RasterStorageDef);
    if (isLossless(info->compression)) check(storage->put_CompressionType(Bstr(info->compression)));
    check(storage->put_PyramidLevel(static_cast<int32_t>(info->bands[0].pyramids.size())));
    check(storage->put_PyramidResampleType(info->bands[0].hasColors ? ResampleNearest : ResampleBilinear));

    const auto turn = file->turn();
    file->flush();
    remakeRasterFiles(ownPath(), [&](const std::string& newPath) {
        checkCells(*RasterSource::open(ownPath()), *info);
        Ref<IRasterDataset> saved;
        check(mosaic.query<ISaveAsImpl>()->SaveAsRasterDatasetEx(Bstr(newPath), nullptr, Bstr(info->format),
                                                                 storage.get(), nullptr, saved.out()));
        // Deletes the colormap that came with the added raster: it would colour the dataset's own pixels, too.
        if (!isEmpty && !colors && RasterSource::open(newPath)->info()->bands[0].hasColors)
            check(saved.query<IRasterDatasetEdit2>()->DeleteColormap());
        std::vector<Description> descriptions = descriptionsOf(*file);
        if (isEmpty) {
            const std::vector<Description> got = descriptionsOf(*RasterSource::open(newPath));
            for (size_t band = 1; band < std::min(descriptions.size(), got.size()); ++band)
                if (!descriptions[band].hasScale()) {
                    descriptions[band].scale = got[band].scale;
                    descriptions[band].offset = got[band].offset;
                }
        }
        writeDescriptions(descriptions, newPath);
        if (fileExists(ownPath() + ".xml")) copyFile(ownPath() + ".xml", newPath + ".xml");
    });
}

}  // namespace vexa

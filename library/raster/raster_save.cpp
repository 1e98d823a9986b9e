// Saves rasters as new datasets. A plain view of one dataset is copied as a file, with all that belongs to it;
// everything else is read block by block, as callers see it.

#include "pixel/resampling_method.h"
#include "platform/com/activation.h"
#include "platform/core/path.h"
#include "platform/core/progress.h"
#include "platform/core/still_wanted.h"
#include "platform/function_rasters/palette_colors.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/read_tiles.h"
#include "platform/raster_store/computed_raster.h"
#include "platform/raster_store/created_rasters.h"
#include "platform/raster_store/derived_data.h"
#include "platform/raster_store/file_change.h"
#include "platform/raster_store/raster_input.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/save_raster.h"
#include "platform/raster_store/written_file.h"
#include "platform/tables/objects.h"
#include "raster/band_place.h"
#include "raster/basic_raster.h"
#include "raster/key_properties.h"
#include "raster/raster_band.h"
#include "raster/storage_options.h"
#include "raster/value_table.h"
#include "xform/file_place.h"

#include <vexa/dataset_edit.h>
#include <vexa/globe_raster.h>

#include <cpl_string.h>
#include <gdal_priv.h>

#include <algorithm>
#include <cmath>
#include <optional>

namespace vexa {
namespace {

constexpr int32_t tileSize = 1024;

}  // namespace

std::vector<std::string> optionsOf(IRasterStorageDef* storage, const RasterFormat& format) {
    const bool tiff = format.driver == "GTiff", cog = format.driver == "COG";
    if (!storage) return {};
    Bstr creationOptions, compression;
    check(storage->get_CreationOptions(creationOptions.out()));
    std::vector<std::string> options = splitList(creationOptions.str(), " ");
    check(storage->get_CompressionType(compression.out()));
    const std::string name = compression.str();
    if (format.driver == "HFA" && !name.empty())  // the format has only one kind of compression
        options.push_back(std::string("COMPRESSED=") + (equalNoCase(name, "NONE") ? "NO" : "YES"));
    int32_t quality = 0, width = 0, height = 0;
    VARIANT_BOOL isTiled = VARIANT_TRUE;
    check(storage->get_CompressionQuality(&quality));
    // Every storage definition has a quality, so one among the format's own options counts more.
    // GDAL refuses less than 10.
    if (format.driver == "JPEG") options.insert(options.begin(), "QUALITY=" + std::to_string(std::max(quality, 10)));
    if (!tiff && !cog) return options;
    check(storage->get_Tiled(&isTiled));
    check(storage->get_TileWidth(&width));
    check(storage->get_TileHeight(&height));
    if (!name.empty() && name != "RLE") options.push_back("COMPRESS=" + name);  // RLE belongs to another format
    if (name == "JPEG" && quality > 0)
        options.push_back((tiff ? "JPEG_QUALITY=" : "QUALITY=") + std::to_string(quality));
    if (tiff && !isTiled) options.push_back("TILED=NO");
    if (tiff && isTiled && width > 0 && height > 0) {
        options.push_back("BLOCKXSIZE=" + std::to_string(width));
        options.push_back("BLOCKYSIZE=" + std::to_string(height));
    }
    if (!cog) return options;
    if (width > 0) options.push_back("BLOCKSIZE=" + std::to_string(width));
    // A storage definition says the nearest pixel unless somebody chose a method. The pixels decide then.
    rstResamplingTypes method = ResampleNearest;
    check(storage->get_PyramidResampleType(&method));
    if (method != ResampleNearest)
        options.insert(options.begin(), std::string("OVERVIEW_RESAMPLING=") +
                                            pyramidMethod(resamplingMethod(method, ResampleBilinear).sampling));
    return options;
}

namespace {

void buildPyramids(RasterSource& source, IRasterStorageDef* storage) {
    int32_t levels = 0;
    rstResamplingTypes method = ResampleNearest;
    if (!storage || !source.info()->bands[0].pyramids.empty()) return;  // some formats write pyramids of their own
    check(storage->get_PyramidLevel(&levels));
    check(storage->get_PyramidResampleType(&method));
    if (levels != 0) source.buildPyramids(resamplingMethod(method, ResampleBilinear).sampling, levels);
}

// Whether the first band's values come from its file unchanged by any filter.
bool keepsValues(const PixelSource& pixels) {
    Origin origin = pixels.originOf(1);
    while (origin.source && origin.keptProperties == Kept::values) origin = origin.source->originOf(origin.band);
    return origin.keptProperties == Kept::values;
}

// Whether the grid shows the whole image, up to one cell at its edges.
bool isWhole(const GridGeometry& shown, const GridGeometry& image) {
    const auto near = [&](const Box2& box) { return box.grown(shown.cellWidth, shown.cellHeight); };
    return near(shown.extent()).holds(image.extent()) && near(image.extent()).holds(shown.extent());
}

// Copies the XMP metadata of a photo, which holds facts that the EXIF lacks, such as the flying height.
void copyXmp(const RasterSource& photo, const RasterSource& copy) {
    constexpr auto domain = "xml:XMP";
    CPLStringList notes;
    photo.use([&](GDALDataset& dataset) { notes = CSLDuplicate(dataset.GetMetadata(domain)); });
    if (notes.empty()) return;
    try {
        changeFile(copy.path(),
                   {.make = [&](GDALDataset& dataset) { return dataset.SetMetadata(notes.List(), domain); },
                    .isThere = [&](GDALDataset& dataset) { return dataset.GetMetadata(domain) != nullptr; }});
    } catch (const Failure& failure) {  // the pixels are worth more than the metadata
        if (failure.code() != E_NOTIMPL) throw;
    }
}

// Whether the format or its compression can't keep a palette: colour indices would come back changed.
bool isForPictures(const RasterFormat& format, IRasterStorageDef* storage) {
    return format.driver == "JPEG" || format.driver == "WEBP" ||
           changesPixels(format, creationOptions(format, PT_U8, {1, 1, 1}, optionsOf(storage, format)));
}

// The grid in which a raster is saved. Rasters of the whole globe are fitted to the globe's grid.
GridGeometry savedGrid(const GridGeometry& rasterGrid, const SpatialReference& reference) {
    const Ref<ISpatialReference> system = newReference(reference);
    const Ref<IEnvelope> extent = newEnvelope(rasterGrid.extent(), system.get());
    int32_t columns = rasterGrid.columns, rows = rasterGrid.rows;
    const auto globe = create<IGlobeRasterDef>(classes::GlobeRasterDef);
    const bool isGlobe = check(globe->AdjustExtent(system.get(), extent.get(), &columns, &rows)) == S_OK;
    return isGlobe ? GridGeometry::divided(boxOf(extent.get()), columns, rows) : rasterGrid;
}

}  // namespace

// The file that this raster shows unchanged, and the window of its cells. All bands must be there in their order, cell
// for cell, without filter or resampling. Null otherwise.
std::pair<std::shared_ptr<RasterSource>, CellWindow> BasicRaster::plainSource() const {
    std::shared_ptr<RasterSource> source;
    for (size_t i = 0; i < bands_.size(); ++i) {
        const Ref<RasterBand> band = implementation<RasterBand>(bands_[i].get());
        if (!band || band->number() != static_cast<int32_t>(i + 1) || (source && band->file() != source) ||
            !band->isAsStored())
            return {};
        source = band->file();
    }
    if (savedGrid(grid(), place_.reference) != grid()) return {};
    if (!source || filter_ || settings_.noData) return {};
    const auto info = source->info();
    if (bandTransforms_[0].wholeXform) {
        // An image with a transform can be copied only as a whole and in its own place: the copy keeps its cells and
        // the transform.
        const RasterPlace partsPlace = placeOf(parts_, {});
        const double near = 1e-6 * grid().cellWidth;
        const bool same = !settings_.xform && partsPlace.columns == place_.columns && partsPlace.rows == place_.rows &&
                          partsPlace.extent.grown(near, near).holds(place_.extent) &&
                          place_.extent.grown(near, near).holds(partsPlace.extent) &&
                          info->bands.size() == bands_.size() &&
                          partsPlace.reference.isKnown() == place_.reference.isKnown() &&
                          !moves(partsPlace.reference, place_.reference);
        if (!same) return {};
        return {source, {0, 0, info->columns, info->rows}};
    }
    // Computed datasets are read as pixels, as they are resampled by this raster's method.
    if (info->driver == computedRasterDriver) return {};
    const GridGeometry fileGrid = info->grid(), shownGrid = grid();
    const Coord corner = fileGrid.cellsAt({shownGrid.left, shownGrid.top});
    const CellWindow fileWindow{0, 0, fileGrid.columns, fileGrid.rows},
        part{std::llround(corner.x), std::llround(corner.y), shownGrid.columns, shownGrid.rows};
    const bool sameCells = std::abs(corner.x - static_cast<double>(part.column)) < 1e-6 &&
                           std::abs(corner.y - static_cast<double>(part.row)) < 1e-6 &&
                           std::abs(fileGrid.cellWidth / shownGrid.cellWidth - 1) < 1e-9 &&
                           std::abs(fileGrid.cellHeight / shownGrid.cellHeight - 1) < 1e-9;
    const bool isPlain = sameCells && part.intersection(fileWindow) == part && info->bands.size() == bands_.size() &&
                         info->gridReference().sameAs(place_.reference);
    if (!isPlain) return {};
    return {source, part};
}

HRESULT BasicRaster::SaveAsRasterDatasetEx(BSTR name, IWorkspace* workspace, BSTR format, IRasterStorageDef* storage,
                                           IPropertySet*, IRasterDataset** dataset) {
    return whenEvaluated(dataset, [&] {
        if (bands_.empty()) fail(E_FAIL, "The raster has no bands to save.");
        std::vector<std::shared_ptr<RasterSource>> files;
        for (const auto& band : bands_)
            if (const Ref<RasterBand> own = implementation<RasterBand>(band.get());
                own && (files.empty() || own->file() != files.back())) {
                files.push_back(own->file());
                files.back()->use([](GDALDataset&) {});  // notices here if another file has taken its place
            }
        const WithPresentExtent presentExtent(*this);
        std::string path = bstrToUtf8(name);
        if (path.empty()) fail(E_INVALIDARG, "The name to save the raster under is missing.");
        const std::string formatName = bstrToUtf8(format);
        const auto byExtension = formatName.empty() ? formatOfPath(path) : std::nullopt;
        const RasterFormat chosenFormat =
            byExtension ? *byExtension : formatNamed(formatName.empty() ? "TIFF" : formatName);
        if (formatName.empty() && extensionOf(path).empty()) path = withExtension(path, chosenFormat.extension);
        std::string nameThere = path;
        Ref<IWorkspace> place(workspace);
        if (place) {
            Bstr folder;
            check(place->get_PathName(folder.out()));
            path = joinPath(folder.str(), path);
        } else {
            nameThere = splitPath(path).name;
            check(create<IWorkspaceFactory>(classes::RasterWorkspaceFactory)
                      ->OpenFromFile(Bstr(splitPath(path).folder), 0, place.out()));
        }

        const Ref<IRaster> self(static_cast<IRaster*>(this));
        const bool areOfBand = !filter_ || keepsValues(*view(grid()));
        const Colors codes =
            isForPictures(chosenFormat, storage) && bands_.size() == 1 && areOfBand ? colorsOf(self) : Colors();
        RasterStatusHelper status;
        const Progress progress = [&](double done) {
            status.FirePosition(static_cast<int64_t>(done * 1000));
            return true;
        };
        std::shared_ptr<RasterSource> savedFile;
        bool sameCells = false;
        const auto [source, part] = plainSource();
        const GridGeometry cells = source ? source->info()->grid() : grid();
        if (source) {
            CopyOptions options;
            // In image coordinates the copy keeps the file's own georeference.
            const bool isInImage = settings_.xform && !*settings_.xform;
            if (!isInImage) options.place = placeToWrite(*source->info(), bandTransforms_[0].wholeXform.get());
            sameCells = part == CellWindow{0, 0, source->info()->columns, source->info()->rows};
            if (!sameCells) options.part = part;
            options.type = type();
            options.options = optionsOf(storage, chosenFormat);
            options.progress = progress;
            status.FireStart(1000, "Saving the raster...");
            if (settings_.colormap && canHaveColors()) options.colors = colorsOf(settings_.colormap.get());
            if (!codes.empty()) {
                if (!options.place) options.place = FilePlace::of(*source);
                options.colors.reset();
                options.type.reset();
            }
            const auto shown = codes.empty() ? source : RasterSource::open(nameOf(inColors(source, codes)));
            savedFile = saveRaster(*shown, path, chosenFormat, options);
        } else if (!codes.empty()) {
            const auto shown = RasterSource::open(nameOf(inColors(pixelsOf(self.get()).source, codes)));
            status.FireStart(1000, "Saving the raster...");
            savedFile = saveRaster(*shown, path, chosenFormat,
                                   {.options = optionsOf(storage, chosenFormat), .progress = progress});
        } else {
            savedFile = saveBlocks(path, chosenFormat, optionsOf(storage, chosenFormat), status);
        }
        status.Reset();  // pyramids report their own progress
        buildPyramids(*savedFile, storage);
        const auto rasters = place.query<IRasterWorkspace>();
        if (!rasters) fail(E_FAIL, "The workspace holds no rasters.");
        Ref<IRasterDataset> savedDataset;
        check(rasters->OpenRasterDataset(Bstr(nameThere), savedDataset.out()));
        if (const auto placed = savedDataset.query<IGeoDatasetSchemaEdit2>();
            placed && source && bandTransforms_[0].wholeXform) {
            Bstr file;
            check(savedDataset.query<IRasterDataset2>()->get_CompleteName(file.out()));
            const auto info = RasterSource::open(file.str())->info();
            if (const auto untold = transformForCompanion(*info, bandTransforms_[0].wholeXform.get(), cells))
                check(placed->AlterGeodataXform(untold.get()));
        }
        // A filter changes the values, so the band's own table doesn't fit them.
        Ref<ITable> table = table_;
        if (areOfBand) check(get_AttributeTable(table.out()));
        const auto file = fileBehind(savedDataset);  // its format may have no integer pixels
        if (const auto edit = savedDataset.query<IRasterDatasetEdit2>();
            edit && table && bands_.size() == 1 && codes.empty() && isInteger(type()) && file &&
            isInteger(file->info()->type()) && fieldIndex(table.get(), "Value") >= 0) {
            // If only a part of the raster is saved, the counts of the whole are of no use for it. So a table whose
            // values haven't been counted yet is copied without waiting for that.
            const Ref<RasterBand> own = table_ || sameCells ? nullptr : implementation<RasterBand>(bands_[0].get());
            const std::optional<Table> uncounted = own ? storedValueTable(own->file(), own->number()) : std::nullopt;
            Table rows = copyInMemory(uncounted ? newTable(*uncounted).get() : table.get());
            if (table_ || !sameCells) dropCounts(rows);  // they may have been counted over another area
            check(edit->AlterAttributeTable(newTable(rows).get()));
            // Counts the values now, as other programs would find a table without counts.
            if (const auto counted = openValueTable(file, 1)) counted->count();
        }
        if (const auto* properties = dynamic_cast<const KeyProperties*>(this))
            properties->writeTo(savedDataset, static_cast<int32_t>(savedFile->info()->bands.size()));
        // Only plain TIFFs, as files of other formats would be copied for each change.
        if (chosenFormat.driver == "GTiff") noteCreated(savedFile->path(), {.hasOpenHoles = false});
        check(give(dataset, savedDataset));
        const auto damagedFile = std::ranges::find_if(files, &RasterSource::isDamaged);
        if (damagedFile == files.end()) return S_OK;
        setErrorText(S_FALSE, (*damagedFile)->path() + " is damaged. The copy has what is left of it.");
        return S_FALSE;
    });
}

std::shared_ptr<RasterSource> BasicRaster::saveBlocks(const std::string& path, const RasterFormat& format,
                                                      std::vector<std::string> options, RasterStatusHelper& status) {
    GridGeometry target = savedGrid(grid(), place_.reference);
    // Raster folders of the format GRID have square cells only; the shorter side and the upper left corner are kept.
    if (format.name == "GRID" && !target.hasSquareCells()) target = target.withSquareCells();

    NewRaster shape;
    shape.columns = target.columns;
    shape.rows = target.rows;
    shape.bands = static_cast<int32_t>(bands_.size());
    shape.type =
        filter_ ? std::max<rstPixelType>(type(), PT_U8) : type();  // pixels of a few bits can't hold a filter's results
    shape.transform = transformOf(target);
    shape.reference = place_.reference;
    shape.options = std::move(options);
    Variant noData;
    check(get_NoDataValue(noData.out()));
    shape.noDataMayGo = true;  // filters and interpolation may give valid pixels any value
    // Keeps only NoData values that the pixel type can hold; a mask marks the NoData pixels of other bands.
    for (int32_t i = 0; i < shape.bands; ++i) {
        std::optional<double>& value = shape.noDataOfBands.emplace_back(noDataOf(noData, i));
        if (value && !(std::isnan(*value) ? !isInteger(type()) : rangeOf(type()).holds(*value))) value.reset();
    }
    if (std::ranges::all_of(shape.noDataOfBands,
                            [&](const auto& value) { return sameNoData(value, shape.noDataOfBands[0]); }))
        shape.noData = shape.noDataOfBands[0];
    const Ref<RasterBand> firstBand = implementation<RasterBand>(bands_[0].get());
    std::shared_ptr<const RasterSource> photo;
    bool isPart = false;
    if (firstBand && !bandTransforms_[0].wholeXform && !place_.reference.isKnown()) {
        const auto info = firstBand->file()->info();
        if (info->isTilted()) {
            shape.transform = info->transformOf(target);
            shape.reference = info->reference;
        }
        // A whole photo with larger pixels gets no georeference either: other programs read the camera's position from
        // the EXIF only where there is none. Scans and drawings lie in pixel coordinates and keep their cell size.
        else if (!info->transform && info->groundPoints.empty() && isWhole(target, info->grid()) &&
                 firstBand->file()->metadata().contains("EXIF_GPSLatitude")) {
            shape.transform.reset();
            photo = firstBand->file();
        } else isPart = !info->transform && info->groundPoints.empty();
    }
    const OpenPixels pixels = view(target);
    shape.descriptions = descriptionsOf(*pixels);
    if (isPart && dropPlaceOfPhoto(shape.descriptions)) shape.transform.reset();  // its pixels have no place in a map
    // A band that is shown several times, each time as another colour, has no role of its own.
    const bool isRepeated = shape.bands > 1 && std::ranges::count(bands_, bands_[0]) == shape.bands;
    for (int32_t band = 1; band <= shape.bands && !isRepeated; ++band)
        shape.colorRoles.push_back(colorRoleOf(*pixels, band));
    if (settings_.colormap && canHaveColors()) shape.colors = colorsOf(settings_.colormap.get());
    else if (bands_.size() == 1) shape.colors = colorsOf(*pixels, 1);
    if (bands_.size() == 1 && isInteger(type()) && shape.descriptions.size() > 1)
        shape.classNames = shape.descriptions[1].classNames;

    RasterWriter writer(path, format, shape);
    status.FireStart(static_cast<int64_t>(Tiles(target, tileSize, tileSize).size()), "Saving the raster...");
    // A tile of coarse cells may take minutes to read, so the host is asked meanwhile whether to go on. Many draw the map
    // then, which would wait for a read on this thread.
    std::optional<StillWanted> asking;
    if (!pixels->isSerial() && !StillWanted::ofThisThread()) asking.emplace([&] { status.FireSteps(0); });
    pixels->readAll(tileSize, [&](const CellWindow& tile, std::span<const Plane> planes) {
        writer.write(static_cast<int32_t>(tile.column), static_cast<int32_t>(tile.row), planes);
        status.FireSteps();
    });
    asking.reset();
    return writer.finish([&](const RasterSource& made) {
        if (photo) copyXmp(*photo, made);
    });
}

}  // namespace vexa

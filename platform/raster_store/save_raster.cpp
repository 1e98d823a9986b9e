#include "platform/raster_store/save_raster.h"

#include "platform/core/file.h"
#include "platform/core/trace.h"
#include "platform/core/usable_memory.h"
#include "platform/raster_store/aux_file.h"
#include "platform/raster_core/mask_bytes.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_core/read_tiles.h"
#include "platform/raster_store/computed_raster.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/gdal_gaps/copied_file.h"
#include "platform/raster_store/gdal_gaps/locked_copy.h"
#include "platform/raster_store/gdal_gaps/lost_writes.h"
#include "platform/raster_store/gdal_gaps/series_source.h"
#include "platform/raster_store/key_properties.h"
#include "platform/raster_store/raster_describe.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/save_folder.h"
#include "platform/raster_store/slices/band_slices.h"
#include "platform/raster_store/window_write.h"
#include "platform/raster_store/written_file.h"

#include <gdal_utils.h>

#include <algorithm>
#include <exception>

namespace vexa {
namespace {

CellWindow partOf(const RasterInfo& info, const CopyOptions& options) {
    const CellWindow all{0, 0, info.columns, info.rows}, part = options.part.value_or(all);
    if (part.isEmpty() || part.intersection(all) != part) fail(E_INVALIDARG, info.path + " has no such part.");
    return part;
}

FilePlace placeOf(const RasterSource& source, const RasterFormat& format, const CellWindow& part,
                  const CopyOptions& options) {
    return (options.place ? *options.place : FilePlace::of(source))
        .ofPart(part)
        .inFormat(format, static_cast<double>(part.columns), static_cast<double>(part.rows));
}

bool tellsPlaceOfPhoto(std::string_view item) { return item.starts_with("EXIF_GPS"); }
bool losesPlace(const RasterInfo& info, const CellWindow& part) {
    return part != CellWindow{0, 0, info.columns, info.rows} && !info.transform && info.groundPoints.empty();
}
std::vector<Description> descriptionsIn(const RasterSource& source, const CellWindow& part) {
    std::vector<Description> all = descriptionsOf(source);
    if (losesPlace(*source.info(), part)) dropPlaceOfPhoto(all);
    return all;
}

bool sameInAll(const RasterInfo& info) {
    return std::ranges::all_of(info.bands, [&](const BandInfo& band) {
        return band.isAlpha || sameNoData(band.noData, info.bands[0].noData);
    });
}

NewRaster shapeOfCopy(const RasterSource& source, const RasterFormat& format, const CopyOptions& options,
                      bool withColors) {
    const std::shared_ptr<const RasterInfo> info = source.info();
    const CellWindow part = partOf(*info, options);
    const bool hasMask = std::ranges::any_of(
        info->bands, [](const BandInfo& band) { return band.validity == BandInfo::Validity::byMask; });
    const rstPixelType type = options.type.value_or(info->type());
    const bool canHaveColors = withColors && type <= PT_U16 && type != PT_S8;
    std::vector<std::optional<double>> noData;  // a value may be NoData in one band, and valid in another
    std::vector<int32_t> roles;
    for (const BandInfo& band : info->bands) {
        noData.push_back(band.isAlpha ? std::nullopt : band.noData);
        roles.push_back(band.colorRole);
    }
    const FilePlace place = placeOf(source, format, part, options);
    return {.columns = static_cast<int32_t>(part.columns),
            .rows = static_cast<int32_t>(part.rows),
            .bands = static_cast<int32_t>(info->bands.size()),
            .type = type,
            .transform = place.transform,
            .reference = place.reference,
            .groundPoints = place.groundPoints,
            .coefficients = place.coefficients,
            .noData = noData[0],
            .noDataMayGo = true,
            .hasHoles = hasMask,
            .noDataOfBands = sameInAll(*info) ? std::vector<std::optional<double>>() : noData,
            .colorRoles = roles,
            .colors = !canHaveColors   ? Colors()
                      : options.colors ? *options.colors
                                       : source.colors(1),
            .classNames = isInteger(type) ? source.classNames(1) : std::vector<std::string>(),
            .descriptions = descriptionsIn(source, part),
            .options = options.options};
}

// Copies block by block through the system's own planes, which keep the NoData value and mask of each band.
std::shared_ptr<RasterSource> copyBlocks(const RasterSource& source, const std::string& path,
                                         const RasterFormat& format, const CopyOptions& options,
                                         bool withColors = true) {
    const std::shared_ptr<const RasterInfo> info = source.info();
    const NewRaster shape = shapeOfCopy(source, format, options, withColors);
    const int32_t columns = shape.columns, rows = shape.rows;
    RasterWriter writer(path, format, shape, options.replace);
    double doneCells = 0;
    constexpr int32_t tileWidth = 2048;
    int32_t tileHeight = 512;
    const auto tiles = [&] { return ((columns - 1) / tileWidth + 1) * ((rows - 1) / tileHeight + 1); };
    // Sources that compute their pixels get smaller tiles, so that all cores have work.
    while (source.isCostly() && tileHeight > 32 && tiles() < 16) tileHeight /= 2;
    readTiles(source, tileWidth, tileHeight,
              [&](const CellWindow& tile, std::span<const Plane> planes) {
                  writer.write(static_cast<int32_t>(tile.column), static_cast<int32_t>(tile.row), planes);
                  doneCells += static_cast<double>(tile.columns) * static_cast<double>(tile.rows);
                  if (options.progress && !options.progress(doneCells / (static_cast<double>(columns) * rows)))
                      fail(E_CANCELLED, "Cancelled.");
              },
              {.readsAhead = true,
               .part = partOf(*info, options),
               .type = shape.type});  // may be narrower than the file's type
    const bool samePixels =
        holdsAll(shape.type, info->type()) && !options.part &&
        !changesPixels(format,
                       creationOptions(format, shape.type, {columns, rows, info->bands.size()}, options.options));
    return writer.finish([&](RasterSource& made) {
        std::vector<StatisticsOfBand> known;
        for (int32_t band = 1; band <= shape.bands && samePixels; ++band)
            if (const auto& statistics = info->bands[static_cast<size_t>(band - 1)].statistics)
                known.push_back({band, *statistics, std::nullopt});
        if (!known.empty()) keepStatistics(made, known);
    });
}

int report(double fraction, const char*, void* progress) { return (*static_cast<const Progress*>(progress))(fraction); }

// Reads the last pixel of each band, which raises an error if the file is truncated or a band's file is missing. GDAL's
// own copying would accept whatever such formats return for missing pixels.
void checkEnd(const RasterSource& source, const RasterInfo& info, const CellWindow& part) {
    if (info.isInOneStrip) return;  // reaching the last row takes as long as the copy, and GDAL raises errors itself
    const CellArea end{static_cast<double>(part.column + part.columns - 1),
                       static_cast<double>(part.row + part.rows - 1), 1, 1};
    for (size_t band = 0; band < info.bands.size(); ++band)
        source.read(static_cast<int32_t>(band + 1), end, OwnedPlane(1, 1, info.bands[band].type).plane());
}

// Tells whether the copy must mark invalid pixels in a band.
bool needsHoles(const RasterSource& source, const RasterInfo& info, const CellWindow& part, size_t band) {
    const BandInfo::Validity validity = info.bands[band].validity;
    // Masks without invalid pixels, and NoData values outside of the type's range, mark nothing. Opacity is copied as a
    // band.
    if (validity != BandInfo::Validity::byMask || info.bands.back().isAlpha)
        return validity == BandInfo::Validity::byNoData && usableNoData(info.bands[band].noData, info.bands[band].type);
    return hasHoles(source, static_cast<int32_t>(band + 1), part);
}

// Tells whether the mask has any invalid pixel in this part.
bool hasUsedMask(const RasterSource& source, const CellWindow& part) {
    bool isUsed = false;
    source.use([&](GDALDataset& dataset) {
        const GdalErrors errors(source.path());
        std::vector<uint8_t> mask;
        for (GDALRasterBand* band : dataset.GetBands()) {
            forEachTile(static_cast<int32_t>(part.columns), static_cast<int32_t>(part.rows), 2048, 512,
                        [&](int32_t x, int32_t y, int32_t width, int32_t height) {
                            if (isUsed) return;
                            mask.resize(static_cast<size_t>(width) * static_cast<size_t>(height));
                            if (band->GetMaskBand()->RasterIO(
                                    GF_Read, static_cast<int>(part.column) + x, static_cast<int>(part.row) + y, width,
                                    height, mask.data(), width, height, GDT_Byte, 0, 0, nullptr) != CE_None)
                                errors.raise("can't be read", STG_E_READFAULT);
                            isUsed = std::ranges::find(mask, 0) != mask.end();
                        });
            if (isUsed || band->GetMaskFlags() & GMF_PER_DATASET) return;
        }
    });
    return isUsed;
}

// IMAGINE files have colours in their attribute tables, by value. GDAL copies the rows of other tables as they are.
// Without colours that is right, and it tells which column holds the names.
bool needsOtherRows(const RasterSource& source, const RasterFormat& format) {
    const std::shared_ptr<const RasterInfo> info = source.info();
    if (format.driver != "HFA" || info->driver == "HFA") return false;
    for (size_t i = 0; i < info->bands.size(); ++i)
        if (info->bands[i].hasTable &&
            (info->bands[i].hasColors ||
             std::ranges::any_of(source.table(static_cast<int32_t>(i + 1)),
                                 [](const AttributeColumn& column) { return equalNoCase(column.name, "Red"); })))
            return true;
    return false;
}

CPLStringList translateArguments(const RasterInfo& info, const RasterFormat& format, rstPixelType type,
                                 const CPLStringList& creation, bool dropsMask, bool dropsTables) {
    CPLStringList arguments;
    const auto add = [&](std::initializer_list<std::string> words) {
        for (const std::string& word : words) arguments.AddString(word.c_str());
    };
    add({"-of", format.driver});
    if (dropsMask) add({"-mask", "none"});
    const bool hasOneNoData = format.driver != "HFA" && format.driver != "MRF";
    if (!sameInAll(info) && hasOneNoData) add({"-a_nodata", "none"});
    // Without a table, GDAL would write an empty one.
    if (std::ranges::none_of(info.bands, &BandInfo::hasTable) || dropsTables) add({"-norat"});
    // GDAL uses this type for all bands. For wide types it is always set: without it, GDAL would compute a transfer
    // function with 4 billion values for TIFF files that have primary chromaticities.
    if (type != info.bands[0].type || bitsPerPixel(type) >= 32) add({"-ot", GDALGetDataTypeName(gdalTypeOf(type))});
    for (int i = 0; i < creation.size(); ++i) add({"-co", creation[i]});
    return arguments;
}

// A virtual raster of this part, with the georeference, type and descriptions that the copy shall have.
DatasetHandle viewWithMetadata(GDALDataset& dataset, const CellWindow& part, rstPixelType type, const FilePlace& place,
                               const std::vector<Description>& descriptions, const GdalErrors& errors) {
    CPLStringList arguments;
    // A dummy ground control point keeps GDAL from copying the geotransform, which couldn't be removed later. The point
    // itself is removed by place.writeTo().
    for (const char* word : {"-of", "VRT", "-gcp", "0", "0", "0", "0", "-srcwin"}) arguments.AddString(word);
    for (const int64_t number : {part.column, part.row, part.columns, part.rows})
        arguments.AddString(std::to_string(number).c_str());
    if (gdalTypeOf(type) != dataset.GetRasterBand(1)->GetRasterDataType())
        for (const char* word : {"-ot", GDALGetDataTypeName(gdalTypeOf(type))}) arguments.AddString(word);
    const std::unique_ptr<GDALTranslateOptions, void (*)(GDALTranslateOptions*)> how(
        GDALTranslateOptionsNew(arguments.List(), nullptr), GDALTranslateOptionsFree);
    DatasetHandle view(GDALDataset::FromHandle(GDALTranslate("", GDALDataset::ToHandle(&dataset), how.get(), nullptr)));
    if (!view) errors.raise("can't be written");
    // GDAL reads the bands of a raster without a name one by one, and small block by small block, if it shows it in
    // another virtual raster. It never writes files of this name.
    view->SetDescription("<VRTDataset>");
    place.writeTo(*view);
    if (!place.reference.isKnown()) view->SetSpatialRef(nullptr);
    writeDescriptionsTo(descriptions, *view);  // GDAL drops some when it cuts out parts or converts types
    // GDAL would replace a NoData value outside of the type's range by the nearest valid value, which pixels may have.
    // So such a value is removed.
    for (int band = 1; band <= view->GetRasterCount(); ++band) {
        const std::optional<double> value = noDataOf(*dataset.GetRasterBand(band));
        if (value && !usableNoData(value, type)) view->GetRasterBand(band)->DeleteNoDataValue();
    }
    return view;
}

void forget(GDALMajorObject& object, auto&& isOutdated) {
    CPLStringList kept;
    for (CSLConstList item = object.GetMetadata(); item && *item; ++item)
        if (!isOutdated(std::string_view(*item))) kept.AddString(*item);
    object.SetMetadata(kept.List());
}
// Removes the statistics of a view, because its copy gets other pixels.
void forgetStatistics(GDALDataset& view) {
    for (GDALRasterBand* band : view.GetBands())
        forget(*band, [](std::string_view item) { return item.starts_with("STATISTICS_"); });
}

// The input of a copy that GDAL makes, with the copy's georeference and compression.
struct Translation {
    const RasterSource& source;
    const RasterFormat& format;
    const CopyOptions& options;
    const rstPixelType type;
    const std::shared_ptr<const RasterInfo> info = source.info();
    const CellWindow part = partOf(*info, options);
    const FilePlace place = placeOf(source, format, part, options);
    const FilePlace placeInHeader = place.inHeader(format);
    const std::vector<Description> descriptions = descriptionsIn(source, part);
    const CPLStringList creation = creationOptions(
        format, type, {part.columns, part.rows, info->bands.size(), !info->bands.back().isAlpha}, options.options);
    // In these cases the source's statistics don't fit the pixels of the copy.
    const bool dropsStatistics = changesPixels(format, creation) || isAuxOutdated(source.path());
    const bool needsView = dropsStatistics || hasUnusableNoData() || type != info->type() || options.part ||
                           options.place || placeInHeader.transform != FilePlace::of(source).ofPart(part).transform ||
                           !(placeInHeader.reference == info->reference);

    const bool dropsTables = needsOtherRows(source, format);

    bool hasUnusableNoData() const {
        return std::ranges::any_of(
            info->bands, [&](const BandInfo& band) { return band.noData && !usableNoData(band.noData, type); });
    }
    WantedFile expectedFile() const {
        WantedFile result{.columns = static_cast<int32_t>(part.columns),
                          .rows = static_cast<int32_t>(part.rows),
                          .type = type,
                          .transform = place.transform,
                          .reference = place.reference};
        for (const BandInfo& band : info->bands)
            result.noData.push_back(band.isAlpha ? std::nullopt : usableNoData(band.noData, type));
        result.hasPlainBands = !info->bands.back().isAlpha;
        if (info->bands[0].hasColors) result.colors = source.colors(1);
        result.classNames = source.classNames(1);
        result.descriptions = descriptions;
        return result;
    }
};

// The records in the header of a NITF file, such as the place and view of its sensor (SENSRB). GDAL drops them when it
// changes anything. They hold for the whole image; coefficients (RPC) are written anew, and callers may give others.
void addHeaderRecords(CPLStringList& creation, GDALDataset& dataset, const Translation& job) {
    if (job.format.driver != "NITF" || job.part != CellWindow{0, 0, job.info->columns, job.info->rows}) return;
    // GDAL writes some 100,000 bytes, with its own records, and fails if there are more.
    constexpr size_t maxSize = 90'000;
    size_t size = 0;
    CPLStringList records;
    for (CSLConstList record = dataset.GetMetadata("TRE"); record && *record; ++record) {
        const std::string option = "TRE=" + std::string(*record), name = option.substr(0, option.find('=', 4) + 1);
        if (name.starts_with("TRE=RPC00") || creation.PartialFindString(name.c_str()) >= 0) continue;
        records.AddString(option.c_str());
        size += option.size();
    }
    for (int i = 0; i < records.size() && size <= maxSize; ++i) creation.AddString(records[i]);
}

// GDAL copies rows with all of their bands, as many as a quarter of its cache holds. It gets the size of a whole row of tiles
// here in two cases: if the target has its bands one after the other, GDAL would have to write all tiles of all bands several
// times, and read them again. And tiles that need more than a quarter would be written unfinished by threads that need room,
// which GDAL doesn't expect. Empty if that doesn't matter, or would take too much memory.
std::string rowsAtOnce(const Translation& job, GDALDataset& dataset) {
    const int64_t height = atoi(job.creation.FetchNameValueDef("BLOCKYSIZE", "256")),
                  bytes = job.part.columns * height * static_cast<int64_t>(job.info->bands.size()) *
                          GDALGetDataTypeSizeBytes(gdalTypeOf(job.type));
    const bool separatesBands =
                   EQUAL(job.creation.FetchNameValueDef("INTERLEAVE", ""), "BAND") && holdsBandsTogether(dataset),
               needsMore = job.format.driver == "GTiff" && bytes > GDALGetCacheMax64() / 4;
    return (separatesBands || needsMore) && bytes <= usableMemory() / 8 ? std::to_string(bytes) : "";
}

// `draft` becomes the file at `path` when it is complete.
void writeByGdal(const Translation& job, GDALDataset& dataset, const LockedCopy& turn, const std::string& draft,
                 const std::string& path, bool dropsMask) {
    const GdalErrors errors(path);
    const InternalMasks masks;
    const CopySettings settings;
    const std::string atOnce = rowsAtOnce(job, dataset);
    const ThreadOption rows("GDAL_SWATH_SIZE", atOnce.empty() ? nullptr : atOnce.c_str());
    CPLStringList creation = job.creation;
    addHeaderRecords(creation, dataset, job);
    choosePyramids(job.format, job.type, dataset, creation);
    const std::unique_ptr<GDALTranslateOptions, void (*)(GDALTranslateOptions*)> how(
        GDALTranslateOptionsNew(
            translateArguments(*job.info, job.format, job.type, creation, dropsMask, job.dropsTables).List(), nullptr),
        GDALTranslateOptionsFree);
    std::exception_ptr exception;  // exceptions don't pass through GDAL, which would never close the file
    CopiedFile made(draft);
    const Progress progress = [&](double done) {
        try {
            turn.makeRoom();
            if (!made.writeBlocks(done)) {
                checkLostWrites(draft, path);  // raises the reason, if it is known
                errors.raise("can't be written", STG_E_WRITEFAULT);
            }
            if (!exception && job.options.progress && !job.options.progress(done)) fail(E_CANCELLED, "Cancelled.");
        } catch (...) {
            exception = std::current_exception();
        }
        return !exception;
    };
    GDALTranslateOptionsSetProgress(how.get(), &report, const_cast<Progress*>(&progress));
    const bool isPlacedBeside = job.placeInHeader.reference.isKnown() && !ownReferenceOf(dataset).isKnown();
    const DatasetHandle view =
        job.needsView || isPlacedBeside
            ? viewWithMetadata(dataset, job.part, job.type, job.placeInHeader, job.descriptions, errors)
            : nullptr;
    if (job.dropsStatistics) forgetStatistics(*view);
    if (losesPlace(*job.info, job.part)) forget(*view, tellsPlaceOfPhoto);
    // Before each row that it reads of a raster that may be changed, as virtual ones are, GDAL looks through all bands for
    // blocks that other threads are writing. For long series that takes minutes. Here nobody else writes any. The source may
    // be shared, so its lock is made first.
    const bool isAlone = needsTurn(job.format.driver);
    if (isAlone) FileTurn known(dataset);
    const ThreadOption unlocked("GDAL_ENABLE_READ_WRITE_MUTEX", isAlone ? "NO" : nullptr);
    GDALDataset& shown = view ? *view : dataset;
    const DatasetHandle series = SeriesSource::whereNeeded(job.format.driver, shown, [&] { return !exception; });
    int wrongUse = FALSE;
    DatasetHandle copy(GDALDataset::FromHandle(
        GDALTranslate(draft.c_str(), GDALDataset::ToHandle(series ? series.get() : &shown), how.get(), &wrongUse)));
    if (errors.hasDamage()) job.source.noteDamage();
    if (exception) std::rethrow_exception(exception);
    if (!copy) checkLostWrites(draft, path);  // some formats report no reason
    if (!copy) errors.raise(("can't be written from " + job.source.path()).c_str());
    closeChecked(std::move(copy), errors);
    renewAux(draft);  // GDAL may close a raster long after its companion, which would then count as that of another
    // GDAL decompresses JPEG 2000 in other threads and ignores their errors, so they are checked here.
    if (job.info->driver == "JP2OpenJPEG" && errors.anyElsewhere()) errors.raise("can't be written");
}

// Gives the mask of a raster to its finished copy, which is a TIFF file. If GDAL did so, it would leave changed blocks of the
// mask in its cache. Other threads write some of them to make room, and would disturb the thread that is packing the others.
void copyMask(const Translation& job, GDALDataset& from, const std::string& draft, const std::string& path) {
    const GdalErrors errors(path);
    DatasetHandle file(GDALDataset::Open(draft.c_str(), GDAL_OF_RASTER | GDAL_OF_UPDATE));
    const InternalMasks inside;
    if (!file || file->CreateMaskBand(GMF_PER_DATASET) != CE_None) errors.raise("can't be written", STG_E_WRITEFAULT);
    const auto columns = static_cast<int32_t>(job.part.columns), rows = static_cast<int32_t>(job.part.rows);
    // Blocks may be rows, and are packed again for each part of them.
    const int32_t rowsAtOnce = std::clamp((32 << 20) / columns / 16 * 16, 16, 512);
    forEachTile(columns, rows, columns, rowsAtOnce, [&](int32_t x, int32_t y, int32_t width, int32_t height) {
        if (job.options.progress && !job.options.progress(1)) fail(E_CANCELLED, "Cancelled.");
        const OwnedPlane plane(width, height, PT_U8);
        const Plane& valid = plane.plane();
        if (from.GetRasterBand(1)->GetMaskBand()->RasterIO(
                GF_Read, static_cast<int>(job.part.column) + x, static_cast<int>(job.part.row) + y, width, height,
                valid.pixels, width, height, GDT_Byte, 0, 0, nullptr) != CE_None)
            errors.raise("can't be written", STG_E_READFAULT);
        bytesToMask(static_cast<const uint8_t*>(valid.pixels), valid.size(), valid.mask);
        writeMask(*file, 1, x, y, {&valid, 1}, errors);
    });
    closeChecked(std::move(file), errors);
    renewAux(draft);
}

// Lets GDAL copy the raster, which keeps metadata that only GDAL knows.
std::shared_ptr<RasterSource> translate(const RasterSource& source, const std::string& path, const RasterFormat& format,
                                        rstPixelType type, const CopyOptions& options, bool dropsMask) {
    try {
        checkEnd(source, *source.info(), partOf(*source.info(), options));
    } catch (const Failure& failure) {
        fail(failure.code(), path + " can't be written from " + source.path() + ": " + failure.text());
    }
    const Translation job{source, format, options, type};
    checkPacking(format, type, {job.part.columns, job.part.rows, job.info->bands.size()}, job.creation);
    SaveFolder save(path);
    // Formats that are only written from a finished raster read it row by row, so compressed blocks must stay in the
    // cache until their last row. All others read each block once, or once per band through a view.
    const bool isByBlocks = format.canCreate || format.driver == "COG";
    // GDAL alone can copy pyramids with their masks.
    const bool addsMask = format.driver == "GTiff" && !dropsMask && !job.info->bands.back().isAlpha &&
                          job.info->bands[0].validity == BandInfo::Validity::byMask &&
                          !job.creation.FetchBool("COPY_SRC_OVERVIEWS", false);
    // Changes that aren't flushed are read under a lock. A host that shows them beside the progress would wait for the copy.
    source.flush();
    // The turn comes before the source, which another copy may want to read to show its progress.
    const LockedCopy turn(format.driver, job.part.columns * job.part.rows * GDALGetDataTypeSizeBytes(gdalTypeOf(type)),
                          std::ssize(job.info->bands));
    source.use(
        [&](GDALDataset& dataset) {
            try {
                writeByGdal(job, dataset, turn, save.path(), path, dropsMask || addsMask);
            } catch (...) {
                save.freeRoom();
                throw;
            }
            if (addsMask) copyMask(job, dataset, save.path(), path);
        },
        isByBlocks && (!job.needsView || job.info->bands.size() == 1));
    checkWritten(path, save.path(), job.expectedFile(),
                 [&](size_t band) { return needsHoles(source, *job.info, job.part, band); });
    save.publish(options.replace);
    return RasterSource::open(path);
}

std::shared_ptr<RasterSource> savePixels(const RasterSource& source, const std::string& path,
                                         const RasterFormat& format, const CopyOptions& options) {
    checkHoldsPixels(path);
    const std::shared_ptr<const RasterInfo> info = source.info();
    const rstPixelType wanted = options.type.value_or(info->type()), type = storedType(format, wanted);
    // GDAL's own copying doesn't support a mask for each band, keeps statistics and colours that no longer fit, and
    // takes signed bytes for unsigned ones.
    const bool special = info->bands[0].hasColors || info->type() == PT_S8;
    const bool changes = !holdsAll(wanted, info->type()) || (type != info->type() && special) ||
                         (format.driver == "GPKG" && info->bands[0].hasColors);
    // GDAL's own copying to netCDF needs dimensions and a place. Other rasters are copied block by block, with all bands
    // at once, which takes much memory for long series.
    const auto hasDimensions = [&] {
        bool areWritable = false;
        source.use([&](GDALDataset& dataset) { areWritable = areDimensionsWritable(dataset); });
        return areWritable;
    };
    const bool isPlaced = info->reference.isKnown() || info->transform;
    const bool needsDimensions =
        format.driver == "netCDF" && (info->driver != "netCDF" || !isPlaced || !hasDimensions());
    // SAGA grids need a value for no data, and GeoPackages have only one for signed integers.
    const std::optional<double>& noData = info->bands[0].noData;
    const bool needsNoData = (format.driver == "SAGA" && !usableNoData(noData, type)) ||
                             (format.driver == "GPKG" && type == PT_S16 && noData && *noData != INT16_MIN);
    const bool needsMask =
        !info->bands.back().isAlpha && info->bands[0].validity == BandInfo::Validity::byNoData &&
        blursNoData(format,
                    creationOptions(format, type, {info->columns, info->rows, info->bands.size()}, options.options));
    if (needsNoData || needsMask || hasMaskForEachBand(format.driver) || hasMaskForEachBand(info->driver) ||
        info->driver == computedRasterDriver || changes || needsDimensions || options.colors)
        return copyBlocks(source, path, format, options);
    // GDAL would write the mask to a file beside the raster, even an empty mask, and even if other programs look for a
    // NoData value instead.
    const bool isInside = format.driver == "GTiff" || format.driver == "COG",
               hasMask = info->bands[0].validity == BandInfo::Validity::byMask && !info->bands.back().isAlpha,
               keepsMask = hasMask && (isInside || hasUsedMask(source, partOf(*info, options)));
    if (keepsMask && format.hasNoData) return copyBlocks(source, path, format, options);
    if (!options.replace && fileExists(path)) fail(E_FAIL, path + " exists.");
    try {
        return translate(source, path, format, type, options, hasMask && !keepsMask);
    } catch (const Failure& failure) {
        // If GDAL fails on a palette that the format can't hold, or loses the mask, the raster is copied block by
        // block.
        const bool known = info->bands[0].hasColors || info->bands[0].validity == BandInfo::Validity::byMask;
        if (!known || failure.code() != E_FAIL) throw;
        const auto saved = copyBlocks(source, path, format, options, false);
        keepColors(*saved, source.colors(1));
        return saved;
    }
}

// Copies key properties, histograms and tables, which GDAL's copying drops.
void copyProperties(const RasterSource& source, RasterSource& target, const CopyOptions& options) {
    copyKeyProperties(source.path(), target.path());
    const std::shared_ptr<const RasterInfo> info = source.info(), made = target.info();
    std::vector<StatisticsOfBand> statistics;
    for (size_t i = 0; i < info->bands.size() && !options.part; ++i)
        if (made->bands[i].statistics && !made->bands[i].hasHistogram && info->bands[i].hasHistogram) {
            const auto number = static_cast<int32_t>(i + 1);
            statistics.push_back({number, *made->bands[i].statistics, source.histogram(number)});
        }
    if (!statistics.empty()) target.setStatistics(statistics);
    if (!options.part && needsOtherRows(source, formatNamed(made->format)))
        for (size_t i = 0; i < info->bands.size(); ++i)
            if (const auto number = static_cast<int32_t>(i + 1); info->bands[i].hasTable)
                target.setTable(number, source.table(number));
}

}  // namespace

bool dropPlaceOfPhoto(std::vector<Description>& all) {
    const auto isOutdated = [](const auto& item) { return tellsPlaceOfPhoto(item.first); };
    return !all.empty() && std::erase_if(all[0].items, isOutdated) > 0;
}

std::shared_ptr<RasterSource> saveRaster(const RasterSource& source, const std::string& path,
                                         const RasterFormat& format, const CopyOptions& options) {
    std::shared_ptr<RasterSource> result = savePixels(source, pathIn(format, path), format, options);
    try {
        copyProperties(source, *result, options);
    } catch (const Failure& failure) {  // key properties that the format can't hold don't make the copy fail
        if (failure.code() != E_NOTIMPL) throw;
        if (traces(1)) writeTrace("raster_store.save", failure.text());
    }
    return result;
}

}  // namespace vexa

#include "platform/raster_store/save_raster.h"

#include <vexa/raster_dataset.h>

#include "platform/core/file.h"
#include "platform/core/trace.h"
#include "platform/raster_store/aux_file.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_core/read_tiles.h"
#include "platform/raster_store/computed_raster.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/gdal_gaps/lost_writes.h"
#include "platform/raster_store/key_properties.h"
#include "platform/raster_store/path_tests.h"
#include "platform/raster_store/raster_describe.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/save_folder.h"
#include "platform/raster_store/window_read.h"
#include "platform/raster_store/written_file.h"

#include <gdal_utils.h>

#include <algorithm>
#include <exception>

namespace vexa {
namespace {

CellWindow partOf(const RasterInfo& info, const CopyOptions& options) {
    const CellWindow all{0, 0, info.columns, info.rows}, part = options.part.value_or(all);
    if (part.isEmpty() || part.common(all) != part) fail(E_INVALIDARG, info.path + " has no such part.");
    return part;
}

FilePlace placeOf(const RasterSource& source, const RasterFormat& format, const CellWindow& part,
                  const CopyOptions& options) {
    return (options.place ? *options.place : FilePlace::of(source))
        .ofPart(part)
        .in(format, static_cast<double>(part.columns), static_cast<double>(part.rows));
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

// Block by block through our own planes, which keep what each band says of its pixels.
std::shared_ptr<RasterSource> copyBlocks(const RasterSource& source, const std::string& path,
                                         const RasterFormat& format, const CopyOptions& options,
                                         bool withColors = true) {
    const std::shared_ptr<const RasterInfo> info = source.info();
    const auto bands = static_cast<int32_t>(info->bands.size());
    const CellWindow part = partOf(*info, options);
    const auto columns = static_cast<int32_t>(part.columns), rows = static_cast<int32_t>(part.rows);
    const bool hasMask = std::ranges::any_of(
        info->bands, [](const BandInfo& band) { return band.validity == BandInfo::Validity::byMask; });
    const rstPixelType type = options.type.value_or(info->type());
    const bool canHaveColors = withColors && type <= PT_U16 && type != PT_S8;
    std::vector<std::optional<double>> noData;  // one band's value may be data in another
    std::vector<int32_t> roles;
    for (const BandInfo& band : info->bands) {
        noData.push_back(band.isAlpha ? std::nullopt : band.noData);
        roles.push_back(band.colorRole);
    }
    const FilePlace place = placeOf(source, format, part, options);
    RasterWriter writer(path, format,
                        {.columns = columns,
                         .rows = rows,
                         .bands = bands,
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
                         .options = options.options},
                        options.replace);
    double done = 0;
    constexpr int32_t tileWidth = 2048;
    int32_t tileHeight = 512;
    const auto tiles = [&] { return ((columns - 1) / tileWidth + 1) * ((rows - 1) / tileHeight + 1); };
    while (source.isCostly() && tileHeight > 32 && tiles() < 16) tileHeight /= 2;  // work for all cores
    readTiles(source, tileWidth, tileHeight,
              [&](const CellWindow& tile, std::span<const Plane> planes) {
                  writer.write(static_cast<int32_t>(tile.column), static_cast<int32_t>(tile.row), planes);
                  done += static_cast<double>(tile.columns) * static_cast<double>(tile.rows);
                  if (options.progress && !options.progress(done / (static_cast<double>(columns) * rows)))
                      fail(E_CANCELLED, "Cancelled.");
              },
              {.ahead = true, .part = part, .type = type});  // the file's own may hold more than is wanted
    const bool samePixels =
        holdsAll(type, info->type()) && !options.part &&
        !changesPixels(format, creationOptions(format, type, {columns, rows, info->bands.size()}, options.options));
    return writer.finish([&](RasterSource& made) {
        std::vector<StatisticsOfBand> known;
        for (int32_t band = 1; band <= bands && samePixels; ++band)
            if (const auto& statistics = info->bands[static_cast<size_t>(band - 1)].statistics)
                known.push_back({band, *statistics, std::nullopt});
        if (!known.empty()) keepStatistics(made, known);
    });
}

int report(double done, const char*, void* progress) { return (*static_cast<const Progress*>(progress))(done); }

// GDAL takes what some formats give for the lost end of a cut file, or for a band that has lost its own; our own reading raises an
// error there.
void checkEnd(const RasterSource& source, const RasterInfo& info, const CellWindow& part) {
    const CellArea end{static_cast<double>(part.column + part.columns - 1),
                       static_cast<double>(part.row + part.rows - 1), 1, 1};
    for (size_t band = 0; band < info.bands.size(); ++band)
        source.read(static_cast<int32_t>(band + 1), end, OwnedPlane(1, 1, info.bands[band].type).plane());
}

// Whether the copy must tell of holes in a band.
bool needsHoles(const RasterSource& source, const RasterInfo& info, const CellWindow& part, size_t band) {
    const BandInfo::Validity validity = info.bands[band].validity;
    // A mask may mark nothing, and so does a value that no pixel can have; opacity is copied as a band.
    if (validity != BandInfo::Validity::byMask || info.bands.back().isAlpha)
        return validity == BandInfo::Validity::byNoData && usableNoData(info.bands[band].noData, info.bands[band].type);
    return hasHoles(source, static_cast<int32_t>(band + 1), part);
}

// A mask may lie over all bands and mark nothing.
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

CPLStringList translateArguments(const RasterInfo& info, const RasterFormat& format, rstPixelType type,
                                 const CPLStringList& creation, bool dropsMask) {
    CPLStringList arguments;
    const auto add = [&](std::initializer_list<std::string> words) {
        for (const std::string& word : words) arguments.AddString(word.c_str());
    };
    add({"-of", format.driver});
    if (dropsMask) add({"-mask", "none"});
    const bool hasOneNoData = format.driver != "HFA" && format.driver != "MRF";
    if (!sameInAll(info) && hasOneNoData) add({"-a_nodata", "none"});
    if (std::ranges::none_of(info.bands, &BandInfo::hasTable)) add({"-norat"});  // or an empty one comes along
    // Which GDAL takes for all. Of TIFF files that tell their primary colours it would compute a transfer function for each of
    // 4 billion values, unless it has the pixels' type to look after.
    if (type != info.bands[0].type || bitsPerPixel(type) >= 32) add({"-ot", GDALGetDataTypeName(gdalTypeOf(type))});
    for (int i = 0; i < creation.size(); ++i) add({"-co", creation[i]});
    return arguments;
}

// This part of the raster, which says of itself what its copy shall say.
DatasetHandle retold(GDALDataset& dataset, const CellWindow& part, rstPixelType type, const FilePlace& place,
                     const std::vector<Description>& descriptions, const GdalErrors& errors) {
    CPLStringList arguments;
    // The point, which goes again, keeps six numbers from coming along that nobody could take away.
    for (const char* word : {"-of", "VRT", "-gcp", "0", "0", "0", "0", "-srcwin"}) arguments.AddString(word);
    for (const int64_t number : {part.column, part.row, part.columns, part.rows})
        arguments.AddString(std::to_string(number).c_str());
    if (gdalTypeOf(type) != dataset.GetRasterBand(1)->GetRasterDataType())
        for (const char* word : {"-ot", GDALGetDataTypeName(gdalTypeOf(type))}) arguments.AddString(word);
    const std::unique_ptr<GDALTranslateOptions, void (*)(GDALTranslateOptions*)> how(
        GDALTranslateOptionsNew(arguments.List(), nullptr), GDALTranslateOptionsFree);
    DatasetHandle view(GDALDataset::FromHandle(GDALTranslate("", GDALDataset::ToHandle(&dataset), how.get(), nullptr)));
    if (!view) errors.raise("can't be written");
    place.tell(*view);
    if (!place.reference.isKnown()) view->SetSpatialRef(nullptr);
    tellDescriptions(descriptions, *view);  // of parts and other types GDAL forgets some
    // One that no pixel can have marks none. GDAL makes the nearest one of it, which marks some.
    for (int band = 1; band <= view->GetRasterCount(); ++band) {
        int has = FALSE;
        const double value = dataset.GetRasterBand(band)->GetNoDataValue(&has);
        if (has && !usableNoData(value, type)) view->GetRasterBand(band)->DeleteNoDataValue();
    }
    return view;
}

void forget(GDALMajorObject& object, auto&& isOutdated) {
    CPLStringList kept;
    for (char** item = object.GetMetadata(); item && *item; ++item)
        if (!isOutdated(std::string_view(*item))) kept.AddString(*item);
    object.SetMetadata(kept.List());
}
// Those of a view, as they are of other pixels than its copy gets.
void forgetStatistics(GDALDataset& view) {
    for (GDALRasterBand* band : view.GetBands())
        forget(*band, [](std::string_view item) { return item.starts_with("STATISTICS_"); });
}

// By GDAL's own copying, which takes along what only it knows of.
std::shared_ptr<RasterSource> translate(const RasterSource& source, const std::string& path, const RasterFormat& format,
                                        rstPixelType type, const CopyOptions& options, bool dropsMask) {
    const std::shared_ptr<const RasterInfo> info = source.info();
    const CellWindow part = partOf(*info, options);
    try {
        checkEnd(source, *info, part);
    } catch (const Failure& failure) {
        fail(failure.code(), path + " can't be written from " + source.path() + ": " + failure.text());
    }
    const FilePlace place = placeOf(source, format, part, options);
    const FilePlace told = place.inHeader(format);
    const CPLStringList creation = creationOptions(
        format, type, {part.columns, part.rows, info->bands.size(), !info->bands.back().isAlpha}, options.options);
    checkPacking(format, type, {part.columns, part.rows, info->bands.size()}, creation);
    const bool areOfOthers = changesPixels(format, creation) || isAuxOutdated(source.path());  // the statistics
    const bool hasIdleNoData = std::ranges::any_of(
        info->bands, [&](const BandInfo& band) { return band.noData && !usableNoData(band.noData, type); });
    const bool isRetold = areOfOthers || hasIdleNoData || type != info->type() || options.part || options.place ||
                          told.transform != FilePlace::of(source).ofPart(part).transform ||
                          !(told.reference == info->reference);
    const auto descriptions = descriptionsIn(source, part);
    SaveFolder save(path);
    const auto write = [&](GDALDataset& dataset) {
        const GdalErrors errors(path);
        const InternalMasks masks;
        const PackingThreads threads;
        const std::unique_ptr<GDALTranslateOptions, void (*)(GDALTranslateOptions*)> how(
            GDALTranslateOptionsNew(translateArguments(*info, format, type, creation, dropsMask).List(), nullptr),
            GDALTranslateOptionsFree);
        std::exception_ptr stopped;  // nothing is raised through GDAL: it would never close the file
        const Progress progress = [&](double done) {
            try {
                if (!stopped && options.progress && !options.progress(done)) fail(E_CANCELLED, "Cancelled.");
            } catch (...) {
                stopped = std::current_exception();
            }
            return !stopped;
        };
        GDALTranslateOptionsSetProgress(how.get(), &report, const_cast<Progress*>(&progress));
        const bool isPlacedBeside = told.reference.isKnown() && !ownReferenceOf(dataset).isKnown();
        const DatasetHandle view =
            isRetold || isPlacedBeside ? retold(dataset, part, type, told, descriptions, errors) : nullptr;
        if (areOfOthers) forgetStatistics(*view);
        if (losesPlace(*info, part)) forget(*view, tellsPlaceOfPhoto);
        int wrongUse = FALSE;
        DatasetHandle copy(GDALDataset::FromHandle(GDALTranslate(
            save.path().c_str(), GDALDataset::ToHandle(view ? view.get() : &dataset), how.get(), &wrongUse)));
        if (stopped) std::rethrow_exception(stopped);
        if (!copy) checkLostWrites(save.path(), path);  // some formats give no reason
        if (!copy) errors.raise(("can't be written from " + source.path()).c_str());
        closeChecked(std::move(copy), errors);
        // This format is unpacked in other threads, whose failures GDAL passes over.
        if (info->driver == "JP2OpenJPEG" && errors.anyElsewhere()) errors.raise("can't be written");
    };
    // Formats that are only made of a finished raster take it row by row, so that packed blocks are kept until the last row has its
    // part. All others read each block once; through a view band by band.
    const bool isByBlocks = format.canCreate || format.driver == "COG";
    source.use(write, isByBlocks && (!isRetold || info->bands.size() == 1));
    WantedFile wanted{.columns = static_cast<int32_t>(part.columns),
                      .rows = static_cast<int32_t>(part.rows),
                      .type = type,
                      .transform = place.transform,
                      .reference = place.reference};
    for (const BandInfo& band : info->bands)
        wanted.noData.push_back(band.isAlpha ? std::nullopt : usableNoData(band.noData, type));
    wanted.hasPlainBands = !info->bands.back().isAlpha;
    if (info->bands[0].hasColors) wanted.colors = source.colors(1);
    wanted.classNames = source.classNames(1);
    wanted.descriptions = descriptions;
    checkWritten(path, save.path(), wanted, [&](size_t band) { return needsHoles(source, *info, part, band); });
    save.publish(options.replace);
    return RasterSource::open(path);
}

std::shared_ptr<RasterSource> savePixels(const RasterSource& source, const std::string& path,
                                         const RasterFormat& format, const CopyOptions& options) {
    checkHoldsPixels(path);
    const std::shared_ptr<const RasterInfo> info = source.info();
    const rstPixelType wanted = options.type.value_or(info->type()), type = storedType(format, wanted);
    // GDAL's own copying knows nothing of a mask for each band, takes statistics and colours along that no longer fit,
    // and signed bytes for unsigned ones.
    const bool special = info->bands[0].hasColors || info->type() == PT_S8;
    const bool changes = !holdsAll(wanted, info->type()) || (type != info->type() && special) ||
                         (format.driver == "GPKG" && info->bands[0].hasColors);
    // The dimensions of a netCDF file only come along by GDAL's copying; other rasters don't get any by that.
    const bool needsDimensions = format.driver == "netCDF" && info->driver != "netCDF";
    const bool needsNoData = format.driver == "SAGA" && !usableNoData(info->bands[0].noData, type);
    if (needsNoData || hasMaskForEachBand(format.driver) || hasMaskForEachBand(info->driver) ||
        info->driver == computedRasterDriver || changes || needsDimensions || options.colors)
        return copyBlocks(source, path, format, options);
    // It would put a mask beside the file, also one that marks nothing, and where others look for a value.
    const bool isInside = format.driver == "GTiff" || format.driver == "COG",
               hasMask = info->bands[0].validity == BandInfo::Validity::byMask && !info->bands.back().isAlpha,
               keepsMask = hasMask && (isInside || hasUsedMask(source, partOf(*info, options)));
    if (keepsMask && format.hasNoData) return copyBlocks(source, path, format, options);
    if (!options.replace && fileExists(path)) fail(E_FAIL, path + " exists.");
    try {
        return translate(source, path, format, type, options, hasMask && !keepsMask);
    } catch (const Failure& failure) {
        // A colour table that the format can't hold stops GDAL, and it forgets some masks.
        const bool known = info->bands[0].hasColors || info->bands[0].validity == BandInfo::Validity::byMask;
        if (!known || failure.code() != E_FAIL) throw;
        const auto saved = copyBlocks(source, path, format, options, false);
        keepColors(*saved, source.colors(1));
        return saved;
    }
}

// What GDAL's copying leaves behind.
void takeAlong(const RasterSource& source, RasterSource& saved, const CopyOptions& options) {
    copyKeyProperties(source.path(), saved.path());
    const std::shared_ptr<const RasterInfo> info = source.info(), made = saved.info();
    std::vector<StatisticsOfBand> known;
    for (size_t i = 0; i < info->bands.size() && !options.part; ++i)
        if (made->bands[i].statistics && !made->bands[i].hasHistogram && info->bands[i].hasHistogram) {
            const auto number = static_cast<int32_t>(i + 1);
            known.push_back({number, *made->bands[i].statistics, source.histogram(number)});
        }
    if (!known.empty()) saved.setStatistics(known);
}

}  // namespace

bool dropPlaceOfPhoto(std::vector<Description>& all) {
    const auto isOutdated = [](const auto& item) { return tellsPlaceOfPhoto(item.first); };
    return !all.empty() && std::erase_if(all[0].items, isOutdated) > 0;
}

std::shared_ptr<RasterSource> saveRaster(const RasterSource& source, const std::string& path,
                                         const RasterFormat& format, const CopyOptions& options) {
    std::shared_ptr<RasterSource> saved = savePixels(source, pathIn(format, path), format, options);
    try {
        takeAlong(source, *saved, options);
    } catch (const Failure& failure) {  // the pixels are worth more
        if (failure.code() != E_NOTIMPL) throw;
        if (traces(1)) writeTrace("raster_store.save", failure.text());
    }
    return saved;
}

}  // namespace vexa

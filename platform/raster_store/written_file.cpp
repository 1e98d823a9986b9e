#include "platform/raster_core/as_area.h"
#include "platform/raster_store/written_file.h"

#include <vexa/raster_dataset.h>

#include "platform/com/text.h"
#include "platform/core/draft.h"
#include "platform/core/progress.h"
#include "platform/core/scratch.h"
#include "platform/core/still_wanted.h"
#include "platform/core/trace.h"
#include "platform/geometry/projection.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/codes.h"
#include "platform/raster_store/georeference/file_place.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/gdal_gaps/plain_header.h"
#include "platform/raster_store/gdal_gaps/lost_writes.h"
#include "platform/raster_store/path_tests.h"

#include <algorithm>

namespace vexa {
namespace {

std::string numbersOf(rstPixelType type) {
    const std::string bits = std::to_string(bitsPerPixel(type)) + "-bit ";
    if (isComplex(type)) return bits + "complex numbers";
    if (!isInteger(type)) return bits + "floating-point numbers";
    return (rangeOf(type).minimum < 0 ? "signed " : "unsigned ") + bits + "integers";
}

// Tells whether the reference in the file puts the raster in another place, by more than half a cell. Formats may
// describe a reference in their own terms, forget its unit, or replace an ellipsoid by a sphere. Datums aren't
// compared, because few formats can name them.
bool isDisplaced(const RasterInfo& info, const WantedFile& expectedFile) {
    const SpatialReference &fileReference = info.reference, &expectedReference = expectedFile.reference;
    if (!fileReference.isKnown() || fileReference.isProjected() != expectedReference.isProjected() ||
        fileReference.isGeographic() != expectedReference.isGeographic())
        return true;
    if (expectedReference.isGeographic())
        return fileReference.degreesPerUnit() != expectedReference.degreesPerUnit() ||
               std::abs(fileReference.primeMeridian() - expectedReference.primeMeridian()) > 1e-6;
    if (std::abs(fileReference.unitFactor() / expectedReference.unitFactor() - 1) > 1e-5) return true;
    if (!expectedReference.isProjected() || !expectedFile.transform) return false;
    const auto& t = *expectedFile.transform;
    std::vector<Coord> corners;
    for (const double column : {0, expectedFile.columns})
        for (const double row : {0, expectedFile.rows})
            corners.push_back({t[0] + column * t[1] + row * t[2], t[3] + column * t[4] + row * t[5]});
    std::vector<Coord> others = corners;
    // GRIB files are an exception: all programs take their positions for those of WGS 84. Before 3.10.3, GDAL misread the
    // scale of most projections in them, so that they aren't kept at all.
    const bool isOnGlobe = info.driver == "GRIB" && GDAL_VERSION_NUM >= GDAL_COMPUTE_VERSION(3, 10, 3);
    const SpatialReference globe = SpatialReference::fromCode(4326);
    Projection(fileReference, isOnGlobe ? globe : fileReference.geographic()).apply(others);
    Projection(expectedReference, isOnGlobe ? globe : expectedReference.geographic())
        .apply(others, nullptr, TransformReverse);
    const double half = 0.5 * std::min(std::hypot(t[1], t[4]), std::hypot(t[2], t[5]));
    for (size_t i = 0; i < corners.size(); ++i)
        if (const double off = std::hypot(corners[i].x - others[i].x, corners[i].y - others[i].y); off > half)
            return true;
    return false;
}

// Adds what the format can't hold to the companion of the draft. Raises E_NOTIMPL if a companion isn't read for this
// format.
void addToCompanion(RasterSource& draft, const WantedFile& expectedFile) {
    const std::shared_ptr<const RasterInfo> info = draft.info();
    const bool isPlaced =
        !expectedFile.transform || (info->transform && areSamePlace(*expectedFile.transform, *info->transform,
                                                                    expectedFile.columns, expectedFile.rows));
    if (!isPlaced) try {
            draft.setTransform(*expectedFile.transform);
        } catch (const Failure& failure) {
            if (failure.code() != E_NOTIMPL) throw;
            fail(E_NOTIMPL, "its place, as its cells don't lie upright in the map.");
        }
    if (expectedFile.reference.isKnown() && !info->reference.sameAs(expectedFile.reference)) try {
            draft.setReference(expectedFile.reference);
        } catch (const Failure& failure) {
            if (failure.code() != E_NOTIMPL) throw;
            if (isDisplaced(*info, expectedFile))
                fail(E_NOTIMPL, "its reference, " + expectedFile.reference.name() + ".");
        }
    for (size_t i = 0; i < expectedFile.noData.size(); ++i)
        if (const auto& value = expectedFile.noData[i];
            !info->bands[i].isAlpha && !sameNoData(value, info->bands[i].noData))
            try {
                draft.setNoData(static_cast<int32_t>(i + 1), value);
            } catch (const Failure& failure) {
                if (failure.code() != E_NOTIMPL) throw;
                const std::optional<double>& told = info->bands[i].noData;
                // In NITF files with one bit a pixel, 2 stands for no data, which no pixel can be.
                if (!value && !usableNoData(told, info->bands[i].type)) continue;
                // GDAL reports the only transparent colour of a palette as NoData value. That was so in the source as
                // well.
                if (value || !told || !(*told >= 0 && *told < expectedFile.colors.size()) ||
                    expectedFile.colors[static_cast<size_t>(*told)].alpha != 0)
                    fail(E_NOTIMPL, "the value that stands for no data.");
            }
    // Palettes of 256 colours are often padded with the last one. Files may leave out this padding, so fewer colours
    // are no loss then.
    const size_t colors = expectedFile.colors.size();
    if (colors > 0 && (!info->bands[0].hasColors || (colors < 256 && draft.colors(1).size() < colors)))
        keepColors(draft, expectedFile.colors);
}

// Reads all pixels of a format whose writes aren't watched (watchWrites). Pixels that didn't get into the file raise an
// error.
void readWhole(const RasterSource& source, const RasterInfo& info) {
    const int32_t rows = std::max(1, (1 << 20) / info.columns);  // whole rows, which these formats store
    RasterStatusHelper status;
    forEachTile(info.columns, info.rows, info.columns, rows, [&](int32_t x, int32_t y, int32_t width, int32_t height) {
        status.FireSteps(0);
        checkWanted();
        const CellArea area = asArea({x, y, width, height});
        for (size_t band = 0; band < info.bands.size(); ++band)
            source.read(static_cast<int32_t>(band + 1), area, OwnedPlane(width, height, info.bands[band].type).plane());
    });
}

}  // namespace

void checkHoldsPixels(const std::string& path) {
    if (datasetClass(path) != classes::RasterDataset)
        fail(E_INVALIDARG, "Pixels can't be saved as " + path + ": the name stands for what is made of other rasters.");
}

rstPixelType storedType(const RasterFormat& format, rstPixelType type) {
    if (!format.isWritable()) fail(E_NOTIMPL, "Rasters can't be written in the format \"" + format.name + "\".");
    if (const auto stored = storableType(format, type)) return *stored;
    std::string others;
    std::vector<std::pair<rstPixelType, const char*>> types{{PT_F32, "f32"}, {PT_S32, "s32"}, {PT_U32, "u32"},
                                                            {PT_S16, "s16"}, {PT_U16, "u16"}, {PT_U8, "u8"}};
    // Large codes lose their last digits in floating-point numbers.
    if (isInteger(type)) std::rotate(types.begin(), types.begin() + 1, types.begin() + 3);
    for (const auto& [widest, name] : types)
        if (others.empty() && storableType(format, widest) == widest)
            others = ": the widest are " + numbersOf(widest) + " (" + name + ")";
    fail(E_INVALID_PIXEL_TYPE,
         "The format \"" + format.name + "\" has no pixels that hold " + numbersOf(type) + others + ".");
}

bool holdsAll(rstPixelType type, rstPixelType values) { return typeHolding(type, values) == type; }

namespace {

// Blocks have about 65,536 pixels, and are never much larger than the raster. Small or narrow rasters are stored in
// strips, since tiles would mostly contain padding. More than 16 bands are stored one after the other, because GDAL
// would otherwise go through all bands to read one. Strips have at most 1024 rows: with a single strip of more than
// 2000 rows, GDAL can neither add a mask nor change pixels.
std::vector<std::string> layoutOptions(const FileSize& size) {
    constexpr int64_t pixels = 1 << 16, usualSize = 256, mostRows = 1024;
    const auto sixteens = [](int64_t cells) { return std::to_string((cells + 15) / 16 * 16); };
    std::vector<std::string> options{"TILED=YES"};
    if (size.columns * size.rows <= pixels)
        options = {"TILED=NO", "BLOCKYSIZE=" + std::to_string(std::min<int64_t>(size.rows, mostRows))};
    else if (size.columns < usualSize)
        options = {"TILED=NO", "BLOCKYSIZE=" + sixteens(std::min(pixels / size.columns, mostRows))};
    else if (size.rows < usualSize)
        options.insert(options.end(), {"BLOCKXSIZE=" + sixteens(pixels / std::max<int64_t>(size.rows, 16)),
                                       "BLOCKYSIZE=" + sixteens(size.rows)});
    if (size.bands > 16) options.push_back("INTERLEAVE=BAND");
    return options;
}

// GDAL takes the last of two or four bands for opacity, unless it is told otherwise.
bool mayHaveOpacity(const FileSize& size) { return size.bands == 2 || size.bands == 4; }

void correctPackage(CPLStringList& options, rstPixelType type, const FileSize& size) {
    if (type > PT_U8 && isInteger(type)) options.SetNameValue("TILE_FORMAT", nullptr);  // is only for pictures
    // Tiles packed as JPEG have no opacity. With this option, those that aren't opaque are packed as PNG.
    if (mayHaveOpacity(size) && EQUAL(options.FetchNameValueDef("TILE_FORMAT", ""), "JPEG"))
        options.SetNameValue("TILE_FORMAT", "PNG_JPEG");
    // GDAL halves the size of the raster until it fits into one tile. It rounds down, so that the last columns or rows
    // would have no tile at some sizes, such as 513. A larger tile holds them.
    const char* const side = options.FetchNameValueDef("BLOCKSIZE", "256");
    const int64_t width = atoi(options.FetchNameValueDef("BLOCKXSIZE", side)),
                  height = atoi(options.FetchNameValueDef("BLOCKYSIZE", side));
    if (width < 1 || height < 1 || options.FetchNameValue("TILING_SCHEME")) return;
    int halvings = 0;
    while (size.columns >> halvings > width || size.rows >> halvings > height) ++halvings;
    if (width << halvings < size.columns) options.SetNameValue("BLOCKXSIZE", std::to_string(width + 1).c_str());
    if (height << halvings < size.rows) options.SetNameValue("BLOCKYSIZE", std::to_string(height + 1).c_str());
}

// GDAL writes the pages of an MRF with the bands that are in its cache, and loses the others. So if pages with all bands
// are too large for the cache, each band gets its own.
void separateLargePages(CPLStringList& options, rstPixelType type, const FileSize& size) {
    const char* const side = options.FetchNameValueDef("BLOCKSIZE", "512");
    const int64_t pixels = int64_t{atoi(options.FetchNameValueDef("BLOCKXSIZE", side))} *
                           atoi(options.FetchNameValueDef("BLOCKYSIZE", side));
    if (pixels * bytesPerPixel(type) * static_cast<int64_t>(size.bands) > GDALGetCacheMax64() / 4)
        options.SetNameValue("INTERLEAVE", "BAND");
}

}  // namespace

CPLStringList creationOptions(const RasterFormat& format, rstPixelType type, const FileSize& size,
                              const std::vector<std::string>& more) {
    CPLStringList options;
    const auto add = [&](const std::string& option) {
        const size_t equals = option.find('=');
        if (equals == std::string::npos) fail(E_INVALIDARG, "\"" + option + "\" is no option: it has no value.");
        options.SetNameValue(option.substr(0, equals).c_str(), option.c_str() + equals + 1);
    };
    if (format.driver == "GTiff")
        for (const std::string& option : layoutOptions(size)) add(option);
    if (type < PT_U8) add("NBITS=" + std::to_string(bitsPerPixel(type)));
    if (type == PT_S8 && marksSignedBytes) add("PIXELTYPE=SIGNEDBYTE");
    if (format.driver == "MRF" && size.hasPlainBands && mayHaveOpacity(size)) add("PHOTOMETRIC=MULTISPECTRAL");
    for (const std::string& option : format.options) add(option);
    if (format.driver == "GRIB" && !isInteger(type)) {  // the other encodings round them
        options.SetNameValue("DATA_ENCODING", "IEEE_FLOATING_POINT");
        options.SetNameValue("NBITS", nullptr);
    }
    if (format.driver == "GPKG" && type > PT_U8) options.SetNameValue("TILE_FORMAT", nullptr);  // rounds heights
    for (const std::string& option : more) add(option);
    // If the caller asks for tiles where strips are the default, the height of strips doesn't apply.
    const bool saysHeight = std::ranges::any_of(
        more, [](const std::string& option) { return equalNoCase(option.substr(0, 11), "BLOCKYSIZE="); });
    if (format.driver == "GTiff" && options.FetchBool("TILED", false) && !saysHeight &&
        layoutOptions(size).front() == "TILED=NO")
        options.SetNameValue("BLOCKYSIZE", nullptr);
    if (format.driver == "GPKG") correctPackage(options, type, size);
    if (format.driver == "MRF") separateLargePages(options, type, size);
    return options;
}

void choosePyramids(const RasterFormat& format, rstPixelType type, GDALDataset& pixels, CPLStringList& options) {
    if (format.driver != "COG") return;
    constexpr auto method = "OVERVIEW_RESAMPLING";
    const char* const chosen = options.FetchNameValue(method);
    if (!chosen && !options.FetchNameValue("RESAMPLING")) {
        const bool mixes = isReal(type) && type != PT_S8 &&  // GDAL 3.6 doesn't average signed bytes
                           (!isInteger(type) || pixels.GetRasterCount() > 2 || !holdsCodes(pixels));
        options.SetNameValue(method, mixes ? "AVERAGE" : "NEAREST");
    } else if (chosen && !isInteger(type) && EQUAL(chosen, "CUBIC")) options.SetNameValue(method, "AVERAGE");
}

const char* pyramidMethod(Resampling resampling) {
    switch (resampling) {
        case Resampling::nearest: return "NEAREST";
        case Resampling::bilinear: return "AVERAGE";
        case Resampling::cubic: return "CUBIC";
        case Resampling::majority: return "MODE";
    }
    return "NEAREST";
}

// Compresses a few rows as a test, and raises the error of the compression.
void checkPacking(const RasterFormat& format, rstPixelType type, const FileSize& size, const CPLStringList& options) {
    const char* const packing = options.FetchNameValue("COMPRESS");
    const bool isCog = format.driver == "COG";
    const auto isIt = [&](std::string_view one) { return equalNoCase(packing, one); };
    if (!packing || (format.driver != "GTiff" && !isCog) || isIt("NONE") || std::ranges::any_of(losslessPackings, isIt))
        return;
    constexpr int rows = 16;
    CPLStringList packingOptions;
    for (const char* name : {"COMPRESS", "NBITS", "TILED", "BLOCKXSIZE", "INTERLEAVE", "PHOTOMETRIC", "PIXELTYPE"})
        if (const char* value = options.FetchNameValue(name)) packingOptions.SetNameValue(name, value);
    packingOptions.SetNameValue("BLOCKYSIZE", std::to_string(rows).c_str());
    const auto columns = static_cast<int>(isCog || packingOptions.FetchBool("TILED", false) ? rows : size.columns);
    const std::string name = "The packing " + std::string(packing), path = "/vsimem/" + GetUniqueName("packing_");
    const GdalErrors errors(name);
    const PackingThreads none(false);
    DatasetHandle trial(GetGDALDriverManager()->GetDriverByName("GTiff")->Create(
        path.c_str(), columns, rows, static_cast<int>(size.bands), gdalTypeOf(type), packingOptions.List()));
    if (!trial) return;  // creating the file will raise the reason
    for (GDALRasterBand* band : trial->GetBands()) band->Fill(1);
    trial.reset();
    VSIUnlink(path.c_str());
    if (errors.hasError()) errors.raise("can't hold these pixels", E_INVALIDARG);
}

bool changesPixels(const RasterFormat& format, const CPLStringList& options) {
    if (format.driver == "GPKG") {
        const std::string tiles = options.FetchNameValueDef("TILE_FORMAT", "PNG");
        return !EQUAL(tiles.c_str(), "PNG") && !EQUAL(tiles.c_str(), "TIFF");
    }
    const std::string packing = options.FetchNameValueDef("COMPRESS", format.driver.c_str());
    if (EQUAL(packing.c_str(), "WEBP"))
        return !options.FetchBool("LOSSLESS", options.FetchBool("WEBP_LOSSLESS", false));
    if (packing == "JP2OpenJPEG")
        return !options.FetchBool("REVERSIBLE", false) || CPLAtof(options.FetchNameValueDef("QUALITY", "0")) < 100;
    return EQUAL(packing.c_str(), "JPEG") || CPLAtof(options.FetchNameValueDef("MAX_Z_ERROR", "0")) > 0;
}
// LERC rounds the distance from a block's lowest value, and so keeps the usual NoData values of heights.
bool blursNoData(const RasterFormat& format, const CPLStringList& options) {
    return changesPixels(format, options) && !options.FetchNameValue("MAX_Z_ERROR");
}

std::optional<double> usableNoData(std::optional<double> value, rstPixelType type) {
    return value && fillPlane(OwnedPlane(1, 1, type).plane(), *value) ? value : std::nullopt;
}

namespace {

void keepIfPossible(auto&& change) {
    try {
        change();
    } catch (const Failure& failure) {
        if (failure.code() != E_NOTIMPL && failure.code() != E_FAIL) throw;
        if (traces(1)) writeTrace("raster_store.colors", failure.text());
    }
}

}  // namespace

void keepColors(RasterSource& raster, const Colors& colors) {
    keepIfPossible([&] { raster.setColors(1, colors); });
}
void keepClassNames(RasterSource& raster, const std::vector<std::string>& names) {
    keepIfPossible([&] { raster.setClassNames(1, names); });
}
void keepStatistics(RasterSource& raster, const std::vector<StatisticsOfBand>& known) {
    keepIfPossible([&] { raster.setStatistics(known); });
}

void checkWritten(const std::string& target, const std::string& writtenPath, const WantedFile& expectedFile,
                  const std::function<bool(size_t band)>& hasHoles) {
    const std::string lossText = "The format of " + target + " can't keep this raster: ";
    try {
        const std::shared_ptr<RasterSource> source = RasterSource::open(writtenPath);
        std::shared_ptr<const RasterInfo> info = source->info();
        if (info->columns != expectedFile.columns || info->rows != expectedFile.rows)
            fail(E_FAIL, lossText + "its size.");
        if (info->bands.size() != expectedFile.noData.size()) fail(E_FAIL, lossText + "how many bands it has.");
        if (info->bands.back().isAlpha && expectedFile.hasPlainBands)
            fail(E_FAIL, lossText + "its last band would tell how opaque the others are.");
        if (!holdsAll(info->type(), expectedFile.type)) fail(E_FAIL, lossText + "its pixel type.");
        if (!isWatched(info->driver)) readWhole(*source, *info);
        if (expectedFile.noData[0] && correctNoData(writtenPath, *expectedFile.noData[0])) source->refresh();
        addToCompanion(*source, expectedFile);
        info = source->info();
        const auto isForgotten = [&](size_t i) {
            const BandInfo& band = info->bands[i];
            // The GRIB driver only marks pixels with these values as invalid.
            const double value = band.noData.value_or(0);
            return !band.isAlpha &&
                   (band.validity == BandInfo::Validity::all ||
                    (info->driver == "GRIB" && value != 0 && value != rangeOf(expectedFile.type).maximum));
        };
        for (size_t i = 0; i < info->bands.size(); ++i)
            if (isForgotten(i) && hasHoles(i)) fail(E_FAIL, lossText + "which pixels hold no data.");
        if (!expectedFile.classNames.empty() && source->classNames(1) != expectedFile.classNames)
            keepClassNames(*source, expectedFile.classNames);
        // The netCDF driver stores descriptions under names of its own.
        if (info->driver != "netCDF") writeDescriptions(expectedFile.descriptions, writtenPath);
    } catch (const Failure& failure) {
        if (failure.code() == E_CANCELLED) throw;
        fail(failure.code(),
             failure.text().starts_with(lossText) ? failure.text() : lossText + withoutDrafts(failure.text()));
    }
}

}  // namespace vexa

#include "platform/mosaic/item_record.h"

#include <vexa/camera.h>
#include <vexa/function_raster.h>
#include <vexa/mosaic.h>
#include <vexa/raster_dataset.h>
#include <vexa/xform.h>

#include "platform/com/activation.h"
#include "platform/core/fields.h"
#include "platform/core/file.h"
#include "platform/core/moved_folder.h"
#include "platform/core/pack.h"
#include "platform/core/path.h"
#include "platform/core/stable_hash.h"
#include "platform/function_rasters/chain_input.h"
#include "platform/function_rasters/function_template.h"
#include "platform/function_rasters/lost_ground.h"
#include "platform/mosaic/item_source.h"
#include "platform/mosaic/mosaic_store.h"
#include "platform/raster_core/owned_planes.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_store/products/acquisition_date.h"
#include "platform/raster_store/computed_raster.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/files.h"
#include "platform/raster_store/histogram_bins.h"
#include "platform/raster_store/key_properties.h"
#include "platform/raster_store/path_tests.h"
#include "platform/raster_store/save_raster.h"
#include "platform/raster_store/products/sensor_product.h"
#include "platform/raster_store/small_tiff.h"
#include "platform/raster_store/slices/variable_path.h"

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <fstream>

namespace vexa {
namespace {

constexpr int32_t currentVersion = 6;
constexpr size_t mostBins = 256;

// Each pass... function serves reading and writing: `a` is the reader or writer that goes through a list of fields.
template<class A, class T, class Each> void passList(A& a, std::vector<T>& items, Each&& each) {
    auto count = static_cast<int32_t>(items.size());
    a("Count", count);
    if constexpr (A::reading) items.assign(a.in.checkedCount(count, 1), T());
    for (T& item : items) each(item);
}
template<class A, class T, class Each> void passOptional(A& a, std::optional<T>& value, Each&& each) {
    bool isThere = value.has_value();
    a("IsThere", isThere);
    if (!isThere) return;
    if constexpr (A::reading) value.emplace();
    each(*value);
}

void passReference(auto& a, SpatialReference& reference) {
    // A code doesn't contain the vertical reference.
    int32_t code = reference.verticalCode() ? 0 : reference.code();
    std::string text = code ? "" : reference.text();
    a("Code", code);
    a("Reference", text);
    if (a.reading && code) reference = SpatialReference::fromCode(code);
    else if (a.reading && !text.empty()) reference = SpatialReference::fromText(text);
}

void passStatistics(auto& a, StoredStatistics& s) {
    for (double* number : {&s.minimum, &s.maximum, &s.mean, &s.standardDeviation, &s.count}) a("Number", *number);
    a("IsApproximate", s.isApproximate);
    a("SkipX", s.skipX);
    a("SkipY", s.skipY);
    double median = s.median.value_or(NAN);
    a("Median", median, {.since = 4});
    if (a.reading && !std::isnan(median)) s.median = median;
}

void passBand(auto& a, BandInfo& band) {
    a("PixelType", band.type);
    if (a.reading && !isPixelType(band.type)) fail(E_FAIL, "A catalog's row tells of pixels of an unknown type.");
    a("Name", band.name);
    a("Validity", band.validity);
    passOptional(a, band.noData, [&](double& value) { a("NoData", value); });
    a("BlockWidth", band.blockWidth);
    a("BlockHeight", band.blockHeight);
    passList(a, band.pyramids, [&](auto& level) {
        a("Columns", level.first);
        a("Rows", level.second);
    });
    passOptional(a, band.statistics, [&](StoredStatistics& statistics) { passStatistics(a, statistics); });
    a("ColorRole", band.colorRole);
    for (bool* fact : {&band.isAlpha, &band.hasColors, &band.hasTable, &band.hasHistogram}) a("Fact", *fact);
    a("Unit", band.unit);
}

void passHistogram(auto& a, BandHistogram& histogram) {
    a("Minimum", histogram.minimum);
    a("Maximum", histogram.maximum);
    // Counts in groups of seven bits, the lowest first; the eighth bit marks the last byte of a count. Most counts take
    // two or three bytes.
    std::vector<uint8_t> bytes;
    for (uint64_t count : histogram.counts) {
        for (; count > 127; count >>= 7) bytes.push_back(count & 127);
        bytes.push_back(static_cast<uint8_t>(count | 128));
    }
    a("Counts", bytes);
    if (!a.reading) return;
    uint64_t count = 0;
    int bits = 0;
    for (const uint8_t byte : bytes) {
        if (bits > 63) fail(E_FAIL, "A histogram in a catalog's row is damaged.");
        count |= uint64_t{byte & 127u} << bits;
        bits += 7;
        if (byte & 128) {
            histogram.counts.push_back(std::exchange(count, 0));
            bits = 0;
        }
    }
}

void passColors(auto& a, Colors& colors) {
    std::vector<uint8_t> bytes;
    for (const auto& [red, green, blue, alpha] : colors) bytes.insert(bytes.end(), {red, green, blue, alpha});
    a("Colors", bytes, {.since = 4});
    if (!a.reading) return;
    for (size_t i = 0; i + 3 < bytes.size(); i += 4)
        colors.push_back({bytes[i], bytes[i + 1], bytes[i + 2], bytes[i + 3]});
}

void passDescription(auto& a, Description& description) {
    std::vector<std::pair<std::string, std::string>> items(description.items.begin(), description.items.end());
    passList(a, items, [&](auto& item) {
        a("Name", item.first);
        a("Value", item.second);
    });
    if (a.reading) description.items.insert(items.begin(), items.end());
    a("Name", description.name);
    a("Unit", description.unit);
    a("Scale", description.scale);
    a("Offset", description.offset);
    passList(a, description.classNames, [&](std::string& name) { a("Class", name); });
    passList(a, description.table, [&](AttributeColumn& column) {
        a("Name", column.name);
        auto kind = static_cast<int32_t>(column.cells.index());
        a("Kind", kind);
        if (a.reading && kind == 1) column.cells = std::vector<double>();
        if (a.reading && kind == 2) column.cells = std::vector<std::string>();
        std::visit([&](auto& cells) { passList(a, cells, [&](auto& cell) { a("Cell", cell); }); }, column.cells);
    });
}

void passRecord(auto& a, ItemRecord& record) {
    RasterInfo& raster = record.raster;
    for (std::string* text : {&raster.path, &raster.format, &raster.driver, &raster.compression}) a("Text", *text);
    a("Columns", raster.columns);
    a("Rows", raster.rows);
    passReference(a, raster.reference);
    passOptional(a, raster.transform, [&](std::array<double, 6>& transform) { a("Transform", transform); });
    passList(a, raster.groundPoints, [&](GroundPoint& point) {
        for (double* number : {&point.column, &point.row, &point.x, &point.y, &point.z}) a("Number", *number);
    });
    passList(a, raster.bands, [&](BandInfo& band) { passBand(a, band); });
    passList(a, record.histograms, [&](std::optional<BandHistogram>& one) {
        passOptional(a, one, [&](BandHistogram& histogram) { passHistogram(a, histogram); });
    });
    std::vector<std::pair<std::string, Variant>> properties(record.properties.begin(), record.properties.end());
    passList(a, properties, [&](auto& property) {
        a("Name", property.first);
        a("Value", property.second);
    });
    if (a.reading) record.properties.insert(properties.begin(), properties.end());
    a("Xform", record.xform, {.since = 2});
    a("Function", record.function, {.since = 2});
    a("File", record.file, {.since = 3});
    passColors(a, record.colors);
    a("Stamp", record.stamp, {.since = 4});
    a("SeenFrom", record.seenFrom, {.since = 5});
    if (a.version >= 6) passList(a, record.descriptions, [&](Description& one) { passDescription(a, one); });
}

// A GeoTIFF in memory for a small raster with a known reference, without NoData and descriptions; empty for any other.
// Catalogs have thousands of such rows. The reference is kept in the row alone, since writing it would take most of the
// time.
std::vector<uint8_t> smallFile(const PixelSource& source) {
    const auto shape = source.shape();
    const rstPixelType type = shape->type();
    const GridGeometry& grid = shape->grid;
    const bool isPlain = shape->reference.isKnown() && std::ranges::all_of(shape->bands, [&](const SourceBand& band) {
                             return band.type == type && !band.noData.has_value();
                         });
    if (!isPlain || !isReal(type) || bitsPerPixel(type) < 8 || grid.columns > 512 || grid.rows > 512) return {};
    const auto isSilent = [](const Description& one) {
        return one.empty() && one.classNames.empty() && one.table.empty();
    };
    if (!colorsOf(source, 1).empty() || !std::ranges::all_of(descriptionsOf(source), isSilent)) return {};
    const OwnedPlanes planes(grid.columns, grid.rows, shape->bands);
    source.read(1, {0, 0, static_cast<double>(grid.columns), static_cast<double>(grid.rows)}, planes);
    if (!std::ranges::all_of(planes, [](const Plane& plane) { return plane.mask.allValid(); })) return {};
    const std::string bytes =
        SmallTiffs(SpatialReference()).bytes({grid.left, grid.cellWidth, 0, grid.top, 0, -grid.cellHeight}, planes);
    return {bytes.begin(), bytes.end()};
}

std::optional<BandHistogram> histogramOf(const RasterSource& source, size_t band) {
    auto histogram = source.histogram(static_cast<int32_t>(band) + 1);
    if (histogram && histogram->counts.size() > mostBins) histogram = withBins(*histogram, mostBins);
    return histogram;
}

// Opens an image with its statistics. A catalog among the images stores statistics of all its pixels until its images
// or their colours change. Rows of other catalogs never hold these, so they are read each time.
std::shared_ptr<RasterSource> openWithStatistics(const std::string& path) {
    if (!IsMosaicDataset(path)) return RasterSource::open(path);
    const auto pixels = pixelsBehind(Variant(path));
    const std::string name = nameOf(pixels);
    if (const auto known = MosaicStore::open(path).statistics()) files::write(auxFileInMemory(name), *known);
    return RasterSource::open(name);
}

// The name of an image as the row keeps it: absolute, because the catalog is opened from any folder, and by the plain
// path of a file where possible. Parts of files and products keep the names that they were given.
std::string nameInRow(const std::string& image) {
    if (fileExists(image)) return absolutePath(image);
    const std::string file = rasterNamed(image);  // a file with a single variable is named by the file alone
    return fromAnyFolder(fileExists(file) ? file : image);
}

// Updates the paths in a stored function or transform, above all that of the elevation model, after a folder has moved.
void updatePaths(Variant& packedObject, const std::string& from, const std::string& to) {
    const std::vector<uint8_t> bytes = packedObject.empty() ? std::vector<uint8_t>() : packedObject.list<uint8_t>();
    const std::u16string wide = toUtf16(from), folderInHome = toUtf16(splitPath(from).name + "/");  // "proj/ground.tif"
    const auto mentions = [&](const void* text, size_t size) {
        const auto* first = static_cast<const uint8_t*>(text);
        return std::search(bytes.begin(), bytes.end(), first, first + size) != bytes.end();
    };
    if (!mentions(from.data(), from.size()) && !mentions(wide.data(), 2 * wide.size()) &&
        !mentions(folderInHome.data(), 2 * folderInHome.size()))
        return;
    const MovedFolder moved(from, to);
    packedObject = PackObject(UnpackObject(packedObject).get());
}

// True for a file, and for a part of a file or product that is named by a path.
bool isThere(const std::string& path) {
    return fileExists(path) || !splitVariablePath(path).file.empty() || isSensorProduct(splitPath(path).folder);
}

std::string pathFrom(const std::string& catalog, const std::string& file) {
    return std::filesystem::path(file).lexically_relative(splitPath(absolutePath(catalog)).folder).string();
}

std::string pathBeside(const std::string& catalog, const std::string& relative) {
    const std::string folder = splitPath(absolutePath(catalog)).folder;
    return std::filesystem::path(joinPath(folder, relative)).lexically_normal().string();
}

int64_t timeOf(const std::string& file) {
    const FileStamp stamp = stampOf(file);
    return stamp.seconds * 1'000'000'000 + stamp.nanoseconds;
}

// Identifies a file by its size and 4096 bytes of its middle: tiles of two years may have the same name and size.
int64_t contentOf(const std::string& file) {
    std::error_code none;
    // A catalog is a SQLite database: opening and closing its file here would release SQLite's locks on it (POSIX).
    if (!std::filesystem::is_regular_file(file, none) || IsMosaicDataset(file)) return 0;
    const uint64_t size = stampOf(file).size;
    std::string some(4096, '\0');
    std::ifstream bytes(file, std::ios::binary);
    bytes.seekg(static_cast<std::streamoff>(size / 2));
    bytes.read(some.data(), static_cast<std::streamsize>(some.size()));  // small files end before
    if (!bytes.is_open() || bytes.bad()) return 0;  // all files that can't be read would look the same
    return static_cast<int64_t>(stableHash(some, stableHashStart ^ size));
}

}  // namespace

ItemRecord ItemRecord::of(const std::string& image) {
    const std::string path = nameInRow(image);
    // Taken first: a catalog that is written to while it is described has to be described again.
    const int64_t time = timeOf(ExtractFileName(path));
    const auto source = openImage(path);
    source->checkIsWhole();  // a damaged image would make any later work on the whole catalog fail
    ItemRecord record{.raster = *source->info(), .stamp = source->stamp()};
    record.raster.path = path;
    // A virtual raster keeps its own file when the files below it change, so all of them count.
    if (const auto files = companionsOf(path); record.raster.driver == "VRT" && !files.empty())
        record.stamp = stampOfAll(files);
    record.content = contentOf(ExtractFileName(path));
    record.time = time;
    const auto dataset = create<IRasterDataset>(datasetClass(path));
    Ref<IGeodataXform> xform;
    if (const auto own = dataset.query<IRasterDatasetPrivate>()) check(own->put_Registered(VARIANT_FALSE));
    check(dataset->OpenFromFile(Bstr(path)));
    check(dataset.query<IGeoDataset2>()->get_GeodataXform(xform.out()));
    // Photos are placed by the position and direction in their EXIF data.
    if (!xform && !record.raster.transform && source->metadata().contains("EXIF_GPSLatitude"))
        if (const auto camera = create<ICustomXform>(classes::FrameXform);
            camera->Initialize(Bstr(path), nullptr) == S_OK)
            xform = camera.query<IGeodataXform>();
    record.xform = PackObject(xform.get());
    for (size_t i = 0; i < record.raster.bands.size(); ++i) {
        const BandInfo& band = record.raster.bands[i];
        record.histograms.push_back(band.hasHistogram ? histogramOf(*source, i) : std::nullopt);
    }
    if (record.raster.bands.size() == 1) record.colors = source->colors(1);
    record.descriptions = descriptionsOf(*source);
    record.date = acquisitionDate(*source);
    for (const auto& [name, value] : keyProperties(*source))
        if ((value.type() & ~VT_ARRAY) != VT_UNKNOWN && (value.type() & ~VT_ARRAY) != VT_VARIANT)
            record.properties.emplace(name, value);
    return record;
}

ItemRecord ItemRecord::holding(const SourceBands& pixels) {
    if (pixels.firstBand != 1 || pixels.count != static_cast<int32_t>(pixels.source->shape()->bands.size()))
        fail(E_INVALIDARG, "A row holds all bands of a raster or none.");
    if (ItemRecord record{.file = smallFile(*pixels.source)}; !record.file.empty()) {
        record.raster = *openImage(record.file)->info();
        record.raster.path.clear();
        record.raster.reference = pixels.source->shape()->reference;
        record.histograms.resize(record.raster.bands.size());
        record.xform = PackObject(nullptr);
        return record;
    }
    const MemoryFolder folder;
    const std::string path = folder.path + "/pixels.tif";
    // Blocks without valid pixels take no room in a sparse file. Blocks of several bands could still take some, as GDAL
    // may write them before it has all bands. Tiles are larger than a small raster.
    const GridGeometry grid = pixels.source->shape()->grid;
    const bool isSmall = grid.columns <= 512 || grid.rows <= 512;
    const auto savedRaster =
        saveRaster(*RasterSource::open(nameOf(pixels.source)), path, formatNamed("TIFF"),
                   {.options = {"SPARSE_OK=TRUE", "INTERLEAVE=BAND", isSmall ? "TILED=NO" : "TILED=YES"}});
    ItemRecord record = of(path);
    record.raster.path.clear();
    // The format would need a second file for attribute tables, and the row holds only one. So the record keeps the
    // tables.
    const std::vector<Description> told = descriptionsOf(*pixels.source);
    for (size_t i = 0; i < std::min(told.size(), record.descriptions.size()); ++i)
        record.descriptions[i].table = told[i].table;
    const std::string bytes = files::read(path);
    record.file.assign(bytes.begin(), bytes.end());
    // NoData values that the format can't hold went into a second file, which the row can't keep.
    if (openImage(record.file)->shape()->bands != savedRaster->shape()->bands)
        fail(E_FAIL, "A row can't hold rasters whose bands have different NoData values.");
    return record;
}

bool ItemRecord::showsImageItself() const {
    if (function.empty()) return true;
    const auto stored = UnpackObject(function).query<IFunctionTemplate>();
    const auto arguments = stored ? chainOf(stored.get()).arguments : nullptr;
    Variant another, ground;
    return arguments.query<IGeometricFunctionArguments>() &&
           arguments->GetValue(Bstr("Raster"), another.out()) != S_OK &&
           (arguments->GetValue(Bstr("DEM"), ground.out()) != S_OK || lostGroundOf(ground).empty());
}

bool ItemRecord::hasStatistics() const {
    return histograms.size() == raster.bands.size() &&
           std::ranges::all_of(histograms, [](const auto& histogram) { return histogram.has_value(); }) &&
           std::ranges::all_of(raster.bands, [](const BandInfo& band) { return band.statistics.has_value(); });
}
bool ItemRecord::keepsOwnStatistics() const {
    if (!fileExists(raster.path)) return false;
    const Guid kind = datasetClass(raster.path);
    return kind == classes::RasterDataset || kind == classes::MosaicDataset;
}
void ItemRecord::loadNewerStatistics() {
    if (!keepsOwnStatistics()) return;
    // The statistics may be those of an earlier version of the file.
    if (stampOfPixels() != 0 && RasterSource::open(raster, stamp)->stamp() != stamp) {
        histograms.clear();
        for (BandInfo& band : raster.bands) {
            band.statistics.reset();
            band.hasHistogram = false;
        }
    }
    if (hasStatistics()) return;
    const auto source = openWithStatistics(raster.path);
    const auto newInfo = source->info();
    if (newInfo->bands.size() != raster.bands.size()) return;
    histograms.resize(raster.bands.size());
    for (size_t i = 0; i < raster.bands.size(); ++i) {
        BandInfo& band = raster.bands[i];
        if (!band.statistics) band.statistics = newInfo->bands[i].statistics;
        if (!histograms[i] && newInfo->bands[i].hasHistogram) histograms[i] = histogramOf(*source, i);
        band.hasHistogram = histograms[i].has_value();
    }
}

void ItemRecord::storeRelativePath(const std::string& catalog) {
    const std::string file = ExtractFileName(raster.path);
    seenFrom = isThere(file) ? pathFrom(catalog, file) : "";
}
void ItemRecord::storeGroundPath(const std::string& catalog) {
    const Variant now = ground();
    const std::string path = groundPathOf(now);
    if (path.empty()) groundFrom.clear();
    else if (lostGroundOf(now).empty()) groundFrom = pathFrom(catalog, path);
}

void ItemRecord::findFrom(const std::string& catalog) {
    if (seenFrom.empty() || catalog.empty()) return;
    // Compares paths first: the disk is accessed only if the catalog was moved.
    const std::string path = pathBeside(catalog, seenFrom);
    if (path == raster.path) return;
    const std::string file = ExtractFileName(raster.path);
    if (path == file) return;
    if (!isThere(path)) {
        missingAt = path;
        movedCatalog = catalog;
        return;
    }
    const std::string folder = splitPath(file).folder;
    std::erase(cameFrom, folder);
    cameFrom.insert(cameFrom.begin(), folder);
    std::string moved = raster.path;
    moveTo(moved.replace(moved.find(file), file.size(), path));
}

bool ItemRecord::isReplaced() const {
    const std::string file = ExtractFileName(raster.path);
    if (content == 0 || time == timeOf(file)) return false;
    const int64_t now = contentOf(file);
    return now != 0 && now != content;
}

void ItemRecord::findGround(const std::string& catalog) {
    if (groundFrom.empty() || catalog.empty()) return;
    if (const std::string lost = lostGroundOf(ground()); !lost.empty())
        followFolder(splitPath(lost).folder, splitPath(pathBeside(catalog, groundFrom)).folder);
}

void ItemRecord::moveTo(const std::string& path) {
    const auto [from, to] = uppermostMoved(ExtractFileName(raster.path), ExtractFileName(path));
    raster.path = path;
    followFolder(from, to);
}

void ItemRecord::followFolder(const std::string& from, const std::string& to) {
    for (Variant* stored : {&xform, &function}) updatePaths(*stored, from, to);
}

Variant ItemRecord::ground() const {
    const auto stored = UnpackObject(function).query<IFunctionTemplate>();
    const auto arguments = stored ? chainOf(stored.get()).arguments : nullptr;
    Variant ground;
    if (arguments) arguments->GetValue(Bstr("DEM"), ground.out());
    return ground;
}

std::vector<uint8_t> ItemRecord::pack() const {
    const Ref<IBlobStream> stream = newMemoryStream();
    StreamWriter out(stream.get());
    out.put(currentVersion);
    StreamSaver saver(out, currentVersion);
    ItemRecord copy = *this;  // the field lists take references that aren't const
    passRecord(saver, copy);
    // The fields from here on are newer than the rest, and most older versions of this library ignore them. Two of
    // those versions read fields that are no longer used, so these are still written. The first is a number that
    // identifies the image; for 0 that version uses the stamp. The others are a list and a number behind the time.
    const bool leavesOut = std::ranges::any_of(
        raster.bands, [](const BandInfo& band) { return band.statistics && !band.statistics->excludedValues.empty(); });
    const bool hasMore = leavesOut || !cameFrom.empty();
    if (time != 0 || !groundFrom.empty() || hasMore) {
        for (const int64_t number : {int64_t{0}, content, time}) out.put(number);
        out.count(0);
        out.put(int64_t{0});
        if (!groundFrom.empty() || hasMore) out.text(groundFrom);
        for (const BandInfo& band : raster.bands)
            if (hasMore) out.text(band.statistics ? band.statistics->excludedValues : "");
        for (const std::string& folder : cameFrom) out.text(folder);
    }
    const std::span<const uint8_t> bytes = bytesIn(*stream);
    return {bytes.begin(), bytes.end()};
}

ItemRecord ItemRecord::unpack(std::span<const uint8_t> bytes) {
    const Ref<IBlobStream> stream = newBlobStream(bytes);
    StreamReader in(stream.get());
    const auto version = in.get<int32_t>();
    if (version < 1 || version > currentVersion)
        fail(E_FAIL, "A catalog's row was written by a newer version, or is damaged.");
    StreamLoader loader(in, version);
    ItemRecord record;
    passRecord(loader, record);
    const auto hasMore = [&] {
        uint64_t place = 0;
        check(stream->Seek(0, IStream::FromCurrent, &place));
        return place < bytes.size();
    };
    if (hasMore()) in.get<int64_t>();
    if (hasMore()) {
        record.content = in.get<int64_t>();
        record.time = in.get<int64_t>();
        for (int32_t former = in.get<int32_t>(); former > 0; --former) in.text(), in.get<int64_t>();
        in.get<int64_t>();
    }
    if (hasMore()) record.groundFrom = in.text();
    for (BandInfo& band : record.raster.bands) {
        const std::string excluded = hasMore() ? in.text() : "";
        if (band.statistics) band.statistics->excludedValues = excluded;
    }
    while (hasMore()) record.cameFrom.push_back(in.text());
    for (size_t i = 0; i < record.raster.bands.size() && i + 1 < record.descriptions.size(); ++i) {
        record.raster.bands[i].scale = record.descriptions[i + 1].scale;
        record.raster.bands[i].offset = record.descriptions[i + 1].offset;
    }
    return record;
}

}  // namespace vexa

#include "platform/mosaic/mosaic_store.h"

#include <vexa/camera.h>
#include <vexa/function_raster.h>
#include <vexa/xforms.h>

#include "platform/com/activation.h"
#include "platform/com/error.h"
#include "platform/com/text.h"
#include "platform/core/date.h"
#include "platform/core/draft.h"
#include "platform/core/file.h"
#include "platform/core/folder_names.h"
#include "platform/core/in_order.h"
#include "platform/core/pack.h"
#include "platform/core/path.h"
#include "platform/core/progress.h"
#include "platform/function_rasters/function_template.h"
#include "platform/function_rasters/lost_ground.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/projection.h"
#include "platform/geometry/shape_algebra.h"
#include "platform/mosaic/item_dataset.h"
#include "platform/mosaic/item_source.h"
#include "platform/mosaic/mosaic_definition.h"
#include "platform/mosaic/photo_height.h"
#include "platform/raster_store/products/acquisition_date.h"
#include "platform/raster_store/products/exif_number.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/path_tests.h"
#include "platform/raster_store/products/sensor_product.h"
#include "platform/tables/connection.h"

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <map>
#include <set>
#include <sys/stat.h>

namespace vexa {
namespace {

constexpr std::string_view prefix = "QMD_", catalogEnding = "_CAT";

TableSchema catalogSchema(const SpatialReference& reference) {
    return {.fields = {{"Raster", FieldType::raster},
                       {"Name", FieldType::text},
                       {"LowPS", FieldType::real},  // the finest and the coarsest cell size of the image
                       {"HighPS", FieldType::real},
                       {"MinPS", FieldType::real},  // read by other programs; here a MaxPS of 0 hides the image
                       {"MaxPS", FieldType::real},
                       {"Category", FieldType::integer},
                       {"AcquisitionDate", FieldType::date},
                       {"ItemTS", FieldType::real}},  // when its colours were last corrected
            .shape = ShapeKind::polygon,
            .reference = reference};
}

TableSchema stereoSchema(const SpatialReference& reference) {
    TableSchema schema{.shape = ShapeKind::polygon, .reference = reference};
    for (const char* name : {"ImageID1", "ImageID2"}) schema.fields.push_back({name, FieldType::integer});
    for (const char* name : {"StereoID1", "StereoID2"}) schema.fields.push_back({name, FieldType::text, 50});
    for (const char* name : {"Overlap", "Angle", "DiffGSD", "DiffOP", "AdjustmentQuality", "ObliquenessAngle"})
        schema.fields.push_back({name, FieldType::real});
    schema.fields.push_back({"Used", FieldType::integer});
    return schema;
}

struct Place {
    Shape footprint;
    double finestCell = 0, coarsestCell = 0;  // cell sizes
};

// Moves the footprint through the image's transform, which may bend straight edges. Returns the reference of the
// result.
SpatialReference move(Place& place, double& width, double& height, const ItemRecord& item) {
    const auto xform = UnpackObject(item.xform).query<IGeodataXform>();
    if (!xform) fail(E_FAIL, "What brings the image into the map is no transform.");
    const Box2 area = extentOf(place.footprint);
    check(xform->TransformCellsize(TransformForward, &width, &height, newEnvelope(area).get()));
    if (xform.query<IFrameXform>()) {  // the view of an oblique photo may end at the horizon
        Ref<IGeometry> seen;
        check(xform.query<IGeodataXform2>()->ComputeFootprint(
            TransformForward, newEnvelope(area).query<IGeometry>().get(), 64, seen.out()));
        place.footprint = shapeOf(seen.get());
    } else {
        bool isWhole = false;
        for (double parts = 16; parts <= 64 && !isWhole; parts *= 4) {  // the horizon needs shorter segments
            place.footprint = densified(polygonOf(area), std::max(area.width(), area.height()) / parts);
            std::vector<WKSPoint> points;
            for (const Coord p : place.footprint.points) points.push_back({p.x, p.y});
            check(xform->Transform(TransformForward, static_cast<int32_t>(points.size()), points.data()));
            for (size_t i = 0; i < points.size(); ++i) place.footprint.points[i] = {points[i].x, points[i].y};
            isWhole = std::ranges::all_of(points, [](const WKSPoint& p) { return std::isfinite(p.x + p.y); });
        }
        if (!isWhole) {  // the transform tells how far away the ground ends
            const Ref<IEnvelope> ground = newEnvelope(area);
            check(xform->TransformExtent(TransformForward, ground.get()));
            place.footprint = intersectionOf(place.footprint, polygonOf(boxOf(ground.get())));
            if (place.footprint.isEmpty()) fail(E_FAIL, "The image has no place in the map.");
        }
    }
    Ref<ISpatialReference> reference;
    check(xform->get_SpatialReference(reference.out()));
    return systemOf(reference.get());
}

Place placeOf(const ItemRecord& item, const SpatialReference& catalog) {
    const RasterInfo& raster = item.raster;
    if (item.xform.empty() && !raster.transform && catalog.isKnown()) {
        // Initialize raises an error that says what a photo lacks.
        const auto told = item.properties.lower_bound("EXIF_");
        if (told != item.properties.end() && told->first.starts_with("EXIF_"))  // a photo
            check(create<ICustomXform>(classes::FrameXform)->Initialize(Bstr(raster.path), nullptr));
        fail(E_FAIL, "The image has no place in the map.");
    }
    const GridGeometry grid = raster.grid();
    Place place{.footprint = polygonOf(grid.extent())};
    double width = grid.cellWidth, height = grid.cellHeight;
    const SpatialReference reference = item.xform.empty() ? raster.reference : move(place, width, height, item);

    // If the image or the catalog has no reference, both are taken to be in the same.
    if (reference.isKnown() && catalog.isKnown()) {
        const bool isMeasured = ProjectCellSize(width, height, reference, catalog, extentOf(place.footprint));
        place.footprint = projected(place.footprint, Projection(reference.withVertical(0), catalog.withVertical(0)));
        if (!isMeasured || place.footprint.isEmpty())
            fail(E_FAIL, "The image lies where the catalog's reference doesn't reach.");
    }
    place.finestCell = place.coarsestCell = (width + height) / 2;
    if (!raster.bands.empty() && !raster.bands.front().pyramids.empty())
        place.coarsestCell *= double(raster.columns) / raster.bands.front().pyramids.back().first;
    return place;
}

bool liesIn(const ItemRecord& item, const Shape& footprint, const SpatialReference& catalog) {
    try {
        return placeOf(item, catalog).footprint == footprint;
    } catch (const Failure&) {
        return false;  // the image had no place
    }
}

// Compares with a tolerance, because files that are written again may have rounded coordinates.
bool isNear(const Box2& a, const Box2& b, double cell) {
    return std::max({std::abs(a.xMin - b.xMin), std::abs(a.yMin - b.yMin), std::abs(a.xMax - b.xMax),
                     std::abs(a.yMax - b.yMax)}) < cell / 100;
}

// What heights count from is no matter of place.
bool areOnSameMap(const RasterInfo& a, const RasterInfo& b) {
    return a.reference.withVertical(0) == b.reference.withVertical(0);
}

// Tells whether an image with a georeference of its own now has another one.
bool hasOtherExtent(const RasterInfo& before, const RasterInfo& now) {
    if (!before.transform) return false;
    const GridGeometry grid = now.grid();
    return !now.transform || !areOnSameMap(before, now) ||
           !isNear(before.grid().extent(), grid.extent(),
                   std::min(std::abs(grid.cellWidth), std::abs(grid.cellHeight)));
}

constexpr const char *latitude = "EXIF_GPSLatitude", *longitude = "EXIF_GPSLongitude", *altitude = "EXIF_GPSAltitude";

// Tells whether another place was written into a photo that only its camera puts into the map. Programs that edit photos
// write the same place in other words: with decimal minutes, rounded to a tenth of a metre.
bool wasTakenElsewhere(const ItemRecord& oldRecord, const ItemRecord& newRecord) {
    if (newRecord.raster.transform || !UnpackObject(newRecord.xform).query<IFrameXform>()) return false;
    const auto differs = [&](const char* name, double tolerance) {
        const auto before = oldRecord.properties.find(name), now = newRecord.properties.find(name);
        if (before == oldRecord.properties.end() || now == newRecord.properties.end()) return false;
        const std::string was = before->second.text(), is = now->second.text();
        return std::abs(exifNumber(was) - exifNumber(is)) > tolerance + exifRounding(was) + exifRounding(is);
    };
    constexpr double degrees = 1e-6, metres = 0.1;
    return differs(latitude, degrees) || differs(longitude, degrees) || differs(altitude, metres);
}

// Tells whether an image still has the pixels and the description that its row had, whatever became of its statistics
// and pyramids. False when in doubt: in most formats, pixels in other files may have changed alone, as may a mask, and a
// function may use the statistics.
bool showsTheSame(ItemRecord oldRecord, ItemRecord newRecord) {
    constexpr std::string_view singleFiles[] = {"GTiff", "JP2OpenJPEG", "JPEG", "PNG"};
    if (std::ranges::find(singleFiles, newRecord.raster.driver) == std::end(singleFiles)) return false;
    if (newRecord.content == 0 || fileExists(newRecord.raster.path + ".msk") || !newRecord.showsImageItself())
        return false;
    for (ItemRecord* const one : {&oldRecord, &newRecord}) {
        one->stamp = 0;
        one->histograms.clear();
        for (BandInfo& band : one->raster.bands) {
            band.statistics.reset();
            band.hasHistogram = false;
            band.pyramids.clear();
        }
    }
    return oldRecord.pack() == newRecord.pack();
}

// Tells whether one raster is a part of the other in the same grid.
bool isClipOf(const RasterInfo& before, const RasterInfo& now) {
    const GridGeometry a = before.grid(), b = now.grid();
    if (a == b || !before.isUpright() || !now.isUpright() || !areOnSameMap(before, now)) return false;
    const Coord corner = a.cellsAt({b.left, b.top}), end = a.cellsAt({b.extent().xMax, b.extent().yMin});
    const auto isWhole = [](double cells) { return std::abs(cells - std::round(cells)) < 0.01; };
    const auto isWithin = [](const GridGeometry& part, const GridGeometry& whole) {
        return whole.extent().grown(whole.cellWidth / 100, whole.cellHeight / 100).holds(part.extent());
    };
    return isWhole(corner.x) && isWhole(corner.y) && isWhole(end.x) && isWhole(end.y) &&
           std::abs(end.x - corner.x - b.columns) < 0.01 && std::abs(end.y - corner.y - b.rows) < 0.01 &&
           (isWithin(a, b) || isWithin(b, a));
}

// A function that puts the image where its file says. Rows with a function keep their properties when the image is
// updated, so one is stored even without a correction.
Variant functionWithoutCorrection(const ItemRecord& image) {
    const auto arguments = create<IRasterFunctionArguments>(classes::GeometricFunctionArguments);
    if (const Ref<IUnknown> sensor = UnpackObject(image.xform); sensor && !image.raster.transform)
        check(arguments->PutValue(Bstr("GeodataXform"), Variant(sensor)));
    return PackObject(newTemplate({create<IUnknown>(classes::GeometricFunction), arguments}).get());
}

// Applies the correction of an image's place in the catalog to its new file, and returns the place. A correction leads
// from the file's former place to the map. If the file was georeferenced anew, the correction would misplace it: then
// the result is empty.
std::optional<Place> correctAsBefore(ItemRecord& newRecord, const ItemRecord& oldRecord,
                                     const SpatialReference& catalog) {
    ItemRecord correctedRecord = newRecord;
    correctedRecord.function = oldRecord.function;
    correctedRecord.groundFrom = oldRecord.groundFrom;
    Ref<IGeodataXform> xform;
    check(newItemDataset(correctedRecord, {}).query<IGeoDataset2>()->get_GeodataXform(xform.out()));
    correctedRecord.xform = PackObject(xform.get());
    const Place place = placeOf(correctedRecord, catalog);
    // A transform that only sets the reference is no correction, and other functions than GeometricFunction may do more
    // than place the image.
    if (oldRecord.showsImageItself() && !xform.query<IIdentityXform>() &&
        !(newRecord.xform.empty() && isClipOf(oldRecord.raster, newRecord.raster))) {
        try {
            if (!isNear(extentOf(placeOf(oldRecord, catalog).footprint), extentOf(place.footprint), place.finestCell))
                return {};
        } catch (const Failure&) {
            return {};  // the image had no place
        }
    }
    newRecord = std::move(correctedRecord);
    return place;
}

// Tells whether a dataset shows the catalog, directly or through other catalogs. Reading a catalog that shows itself
// would never end.
bool showsCatalog(const std::string& image, const std::string& catalog, std::set<std::string>& visitedCatalogs) {
    std::error_code none;
    if (std::filesystem::equivalent(absolutePath(image), absolutePath(catalog), none)) return true;
    if (!IsMosaicDataset(image) || !fileExists(image) || !visitedCatalogs.insert(absolutePath(image)).second)
        return false;
    try {
        const std::vector<std::string> images = MosaicStore::open(image, Database::read).images();
        return std::ranges::any_of(images,
                                   [&](const std::string& one) { return showsCatalog(one, catalog, visitedCatalogs); });
    } catch (const Failure&) {
        return false;  // a catalog that can't be read shows nothing
    }
}

// Tells whether no file is at an image's path any more. Images on servers are never taken for gone, nor are those in
// archives there: a server may be out of reach.
bool isGone(const std::string& image) {
    const std::string file = ExtractFileName(image);
    const size_t archive = std::min(file.rfind("/vsi"), file.size());  // in "/vsizip//vsicurl/http://..."
    std::error_code none;
    if (file.empty() || IsDatasetURL(file) || IsDatasetURL(file.substr(archive)) ||
        std::filesystem::status(file, none).type() != std::filesystem::file_type::not_found)
        return false;
    try {
        openImage(image);
        return false;
    } catch (const Failure& failure) {
        return failure.code() == STG_E_FILENOTFOUND;
    }
}

// The topmost of the folders above a missing image that are empty or gone; empty if the image's own folder has other
// files. It may be the place of a disk that isn't mounted.
std::string emptyFolderAbove(const std::string& image) {
    std::string emptyFolder;
    std::error_code none;
    for (std::filesystem::path folder = splitPath(ExtractFileName(image)).folder;
         folder.has_relative_path() &&
         (!std::filesystem::exists(folder, none) || std::filesystem::is_empty(folder, none));
         folder = folder.parent_path())
        emptyFolder = folder.string();
    return emptyFolder;
}

// Tells whether other disks are mounted in a folder.
bool holdsDisks(const std::filesystem::path& folder) {
    struct stat own;
    struct stat inner;
    if (stat(folder.c_str(), &own) != 0) return false;
    std::error_code none;
    return std::ranges::any_of(std::filesystem::directory_iterator(folder, none), [&](const auto& entry) {
        return stat(entry.path().c_str(), &inner) == 0 && S_ISDIR(inner.st_mode) && inner.st_dev != own.st_dev;
    });
}

// The number of symbolic links among the folders that lead to an image.
int linksIn(const std::string& image) {
    int count = 0;
    std::error_code none;
    for (std::filesystem::path file = ExtractFileName(image); file.has_relative_path();) {
        file = file.parent_path();
        count += std::filesystem::is_symlink(file, none);
    }
    return count;
}

// Tells whether the date in the catalog was changed from the date in the image's metadata.
bool isCorrected(const Value& date, const ItemRecord& image) {
    std::map<std::string, std::string> told;
    for (const auto& [name, value] : image.properties)
        if (value.type() == VT_BSTR) told.emplace(name, value.text());
    const std::optional<double> own = acquisitionDate(told);
    double days = 0;
    return own && readDate(textOf(date), days) && std::abs(days - *own) > 1.0 / 86400;
}

// Identifies an image independently of its folder: the name, and the upper left corner in the map.
using Mark = std::tuple<std::string, int64_t, int64_t>;
Mark markOf(const ItemRecord& image) {
    const std::string &path = image.raster.path, file = ExtractFileName(path);
    std::string name = splitPath(path).name;
    if (file != path) {
        name = path;
        name.erase(path.find(file), file.size());
    }
    const GridGeometry grid = image.raster.grid();
    return {name, std::bit_cast<int64_t>(grid.left), std::bit_cast<int64_t>(grid.top)};
}

// Ignores differences of two seconds, to which archives and some disks round times, and of whole hours, because they
// may store the local time of another zone.
bool areSameTime(int64_t a, int64_t b) {
    const double seconds = static_cast<double>(a - b) / 1e9;
    return std::abs(std::remainder(seconds, 3600)) <= 2 && std::abs(seconds) < 86400;
}

// Tells whether a file changed after the colours of its image were corrected.
bool isYounger(int64_t secondsOfFile, const Value& correction) {
    constexpr double dayZero = 25569;  // from 1899-12-30, the catalog's day zero, to that of files, 1970-01-01
    return dayZero + static_cast<double>(secondsOfFile) / 86400 >= numberOf(correction);
}

// Calls work(id, packed record) for all rows with an image.
template<class Work> void forEachImage(const Table& rows, Work&& work) {
    const auto raster = static_cast<size_t>(rows.schema().findRaster());
    Cursor images = rows.search({.fields = "Raster"});
    for (Row row; images.readNext(row);)
        if (const auto* bytes = std::get_if<Blob>(&row.values.at(raster))) work(row.id, *bytes);
}

struct MissingImage {
    int64_t row = 0, content = 0, time = 0, stamp = 0;
    // Tells whether this is the same file, moved or copied. Copies often lose their time, but two packed files hardly
    // ever have the same size by chance. Rows of older versions have only the stamp of all files of an image.
    bool isSameFile(const ItemRecord& now) const {
        if (content == 0) return stamp != 0 && stamp == now.stamp;
        return content == now.content && (!now.raster.compression.empty() || areSameTime(time, now.time));
    }
};

// The corners of tiles that were cut from a scan without georeference. Programs store the column and row in the scan as
// the place of the tile.
using Cuts = std::set<std::pair<double, double>>;
void addCut(Cuts& cuts, const RasterInfo& tile) {
    if (!tile.transform || tile.reference.isKnown()) return;
    const auto [left, width, turnX, top, turnY, height] = *tile.transform;
    if (width == 1 && turnX == 0 && turnY == 0 && height == 1) cuts.emplace(left, top);
}
// Tells whether an image is the first tile of such a scan. It lies at 0, 0, which in GDAL is the same as no
// georeference. A neighbour that begins where this tile ends shows that it belongs to the scan.
bool beginsScan(const ItemRecord& image, const Cuts& cuts) {
    const RasterInfo& tile = image.raster;
    return image.xform.empty() && !tile.transform &&
           (cuts.contains({tile.columns, 0}) || cuts.contains({0, tile.rows}));
}
// Rows are counted downwards in the tile, while y grows upwards in the map of the other tiles.
Ref<IGeodataXform> placeOfFirstTile() {
    const SAFEARRAYBOUND bounds[]{{3, 0}, {2, 0}};
    SafeArray table(SafeArrayCreate(VT_R8, 2, bounds));
    if (!table) fail(E_OUTOFMEMORY);
    std::ranges::copy(std::array{0.5, 1.0, 0.0, 0.5, 0.0, -1.0}, static_cast<double*>(table.get()->data));
    const Variant coefficients(std::move(table));
    const auto made = create<IPolynomialXform>(classes::PolynomialXform);
    check(made->DefineFromCoefficients(&coefficients.get(), nullptr, 1));
    return made;
}

struct InspectedImage {  // the result of opening an image
    std::string path;
    Mark mark;
    Blob record;
    Place place;
    std::optional<double> date;
    std::string refusal;
};

InspectedImage inspectImage(const std::string& image, const std::string& catalog, const SpatialReference& reference) {
    try {
        std::set<std::string> seen;
        if (showsCatalog(image, catalog, seen)) fail(E_INVALIDARG, "A mosaic dataset can't show itself.");
        ItemRecord record = ItemRecord::of(image);
        record.storeRelativePath(catalog);
        return {record.raster.path, markOf(record), record.pack(), placeOf(record, reference), record.date, {}};
    } catch (const Failure& problem) {
        if (problem.code() == E_OUTOFMEMORY) throw;
        return {{}, {}, {}, {}, {}, problem.text().empty() ? "The image can't be opened." : problem.text()};
    }
}

// The parts of products of one kind all have the same names, so the name of the product goes in front.
std::string nameOfImage(const std::string& path) {
    const std::string product = fileExists(path) ? "" : splitPath(path).folder;
    return (isSensorProduct(product) ? stemOf(product) + "_" : "") + stemOf(path);
}

}  // namespace

Shape footprintOf(const ItemRecord& image, const SpatialReference& catalog) {
    return placeOf(image, catalog).footprint;
}

namespace {

// A dataset that is built in a hidden folder, and moved to its path when it is complete.
class NewDataset {
public:
    NewDataset(const std::string& path, const SpatialReference& reference)
        : name_(stemOf(path)), target_(path), draft_((checkName(path), Draft::folderFor(path))) {
        Database base = Database::open(file(), Database::create);
        {
            Transaction transaction(base);
            const Table catalog = base.createTable("QMD_" + name_ + "_CAT", catalogSchema(reference));
            base.createTable("QMD_" + name_ + "_STR", stereoSchema(reference));
            Table values =
                base.createTable("QMD_" + name_ + "_DEF", {.fields = {{"Name", FieldType::text, 0, false}, {"Value"}}});
            Table boundary =
                base.createTable("QMD_" + name_ + "_BND", {.shape = ShapeKind::polygon, .reference = reference});
            boundary.emptyOnChangeOf(catalog, {catalog.schema().shapeName, "Category"});
            for (const auto& [name, value] : {std::pair("Operator", "1"), {"OrderField", "MinPS"}, {"Ascending", "1"}})
                values.insert({0, {name, value}, {}});
            transaction.commit();
        }
        base.flush();  // writes SQLite's log into the file that will be moved; a full disk raises an error here
    }
    std::string file() const { return joinPath(draft_.path(), splitPath(target_).name); }

    // False when another file has got this name meanwhile.
    bool publish() const {
        // A dataset that was deleted while it was open leaves its log. SQLite would replay it into the new one, so it
        // is removed first.
        for (const char* log : {"-wal", "-shm", "-journal"})
            if (!fileExists(target_)) removeFile(target_ + log);
        return renameIfFree(file(), target_);
    }

private:
    static void checkName(const std::string& path) {
        if (!hasExtension(path, ".qmd") || stemOf(path).empty())
            fail(E_INVALIDARG, "The file of a mosaic dataset is called like \"City.qmd\", not \"" + path + "\".");
    }

    const std::string name_, target_;
    const Draft draft_;
};

}  // namespace

MosaicStore MosaicStore::create(const std::string& path, const SpatialReference& reference) {
    if (fileExists(path) || !NewDataset(path, reference).publish()) fail(E_FAIL, path + " exists.");
    return open(path);
}

MosaicStore::Added MosaicStore::createOf(const std::string& path, const SpatialReference& reference,
                                         const std::vector<std::string>& images, ITrackCancel* cancel) {
    if (fileExists(path)) return open(path).add(images, cancel);
    const NewDataset newDataset(path, reference);
    Added result;
    {
        MosaicStore store = open(newDataset.file());
        store.path_ = path;  // relative paths of images start from here
        result = store.add(images, cancel);
        store.base_.flush();
    }
    return newDataset.publish() ? result : open(path).add(images, cancel);
}

MosaicStore MosaicStore::open(const std::string& path, Database::Mode mode) {
    if (!fileExists(path)) fail(STG_E_FILENOTFOUND, "There is no mosaic dataset " + path + ".");
    if (Database::isOne(path)) {
        Database base = Database::ofThread(path, mode);
        for (const std::string& table : base.tables())
            if (table.size() > prefix.size() + catalogEnding.size() &&
                equalNoCase(std::string_view(table).substr(0, prefix.size()), prefix) &&
                equalNoCase(std::string_view(table).substr(table.size() - catalogEnding.size()), catalogEnding))
                return {base, path, table.substr(prefix.size(), table.size() - prefix.size() - catalogEnding.size()),
                        mode};
    }
    try {  // a file that is locked, or on a full disk, can't be recognised as a catalog: this raises the real reason
        Database::ofThread(path, mode).tables();
    } catch (const Failure& reason) {
        fail(reason.code(), path + " can't be opened as a mosaic dataset. " + reason.text());
    }
    fail(E_FAIL, path + " is no mosaic dataset.");
}

Table MosaicStore::catalog() const {
    Table rows = table("CAT");
    if (rows.schema().findRaster() < 0)
        fail(E_FAIL, rows.name() + " has lost its field of rasters: another program has changed or copied it.");
    if (rows.schema().shape == ShapeKind::none)
        fail(E_FAIL, rows.name() + " doesn't tell of its shapes any more: another program has changed or copied it.");
    return rows;
}

// Adds images to a catalog, and updates the rows of those that it has already.
class MosaicStore::Adding {
public:
    // With `forgets`, rows of missing files in the same folders are removed, and photos that were adjusted lie where their
    // files say now.
    Adding(MosaicStore& store, bool forgets)
        : store_(store), forgets_(forgets), rows_(store.catalog()), reference_(rows_.schema().reference) {}

    // Opens the images and prepares their rows. This happens before the transaction begins, since opening many images
    // would lock out other writers for too long.
    void open(const std::vector<std::string>& images, ITrackCancel* cancel) {
        RasterStatusHelper status(cancel);
        status.FireStart(static_cast<int64_t>(images.size()), "Adding images...");
        // Threads mostly wait for disks and servers here, so a container with one core needs several, too.
        const size_t threads = std::clamp<size_t>(std::thread::hardware_concurrency(), 1, 8);
        inOrder(
            images.size(), threads, [&](size_t i) { return inspectImage(images[i], store_.path_, reference_); },
            [&](size_t i, InspectedImage found) {
                status.FireSteps();
                if (found.refusal.empty()) prepareRow(images[i], std::move(found));
                else result_.refusedImages.push_back({images[i], std::move(found.refusal)});
            });
        if (rows_.schema().find("Alignment") < 0)
            return;  // without this field no image of the catalog has been adjusted
        for (NewImage& image : images_)
            if (ItemRecord photo = recordOf(image.row); guessGroundHeight(photo, image.row.shape, store_)) {
                setPlace(image.row, placeOf(photo, reference_));
                setRecord(image.row, photo);
            }
    }

    // Writes all rows in one transaction.
    Added write() {
        Transaction transaction(store_.base_);
        statistics_ = store_.statistics();
        if (!images_.empty()) readCatalog();
        if (!reference_.isKnown()) placeFirstTiles();
        for (NewImage& image : images_) result_.ids.push_back(writeRow(image));
        if (forgets_) removeMissing();
        store_.setStatistics(statistics_);  // the changes of rows have deleted them
        transaction.commit();
        return std::move(result_);
    }

private:
    struct NewImage {
        std::string path;
        Mark mark;
        Row row;
    };

    size_t indexOf(const char* field) const {
        const int found = rows_.schema().find(field);
        if (found < 0) fail(E_FAIL, rows_.name() + " has lost its field " + field + ".");
        return static_cast<size_t>(found);
    }
    ItemRecord recordOf(const Row& row) const { return store_.recordIn(std::get<Blob>(row.values[raster_])); }
    void setRecord(Row& row, const ItemRecord& image) const { row.values[raster_] = image.pack(); }
    void setPlace(Row& row, Place place) const {
        row.shape = std::move(place.footprint);
        row.values[lowestField_] = place.finestCell;
        row.values[highestField_] = place.coarsestCell;
        row.values[minField_] = 0.0;
        row.values[maxField_] = place.coarsestCell * 10;
    }
    void prepareRow(const std::string& image, InspectedImage inspection) {
        Row& row =
            images_.emplace_back(NewImage{std::move(inspection.path), std::move(inspection.mark), rows_.newRow()}).row;
        setPlace(row, std::move(inspection.place));
        row.values[raster_] = std::move(inspection.record);
        row.values[name_] = nameOfImage(image);
        row.values[category_] = static_cast<int64_t>(ItemCategory::image);
        if (dateField_ >= 0 && inspection.date) row.values[static_cast<size_t>(dateField_)] = *inspection.date;
    }

    void readCatalog() {
        std::set<Mark> newMarks;
        for (const NewImage& image : images_) newMarks.insert(image.mark);
        forEachImage(rows_, [&](int64_t id, const Blob& packed) {
            const ItemRecord image = store_.recordIn(packed);
            addCut(cuts_, image.raster);
            existingRows_.emplace(image.raster.path, id);
            behindLinks_.emplace(withoutLinks(image.raster.path), id);
            if (Mark mark = markOf(image); newMarks.contains(mark) && isGone(image.raster.path))
                gone_.emplace(std::move(mark), MissingImage{id, image.content, image.time, image.stamp});
        });
    }
    // The image's path without symbolic links to its folder.
    std::string withoutLinks(const std::string& path) {
        const std::string file = ExtractFileName(path);
        if (isWholeName(file)) return path;
        const auto [folder, name] = splitPath(file);
        const auto [real, isNew] = realFolders_.try_emplace(folder, folder);
        std::error_code none;
        if (isNew)
            if (const auto found = std::filesystem::canonical(folder, none); !none) real->second = found.string();
        return std::string(path).replace(path.find(file), file.size(), joinPath(real->second, name));
    }
    void placeFirstTiles() {
        for (const NewImage& image : images_) addCut(cuts_, recordOf(image.row).raster);
        for (NewImage& image : images_) {
            ItemRecord tile = recordOf(image.row);
            if (!beginsScan(tile, cuts_)) continue;
            tile.xform = PackObject(placeOfFirstTile().get());
            setPlace(image.row, placeOf(tile, reference_));
            setRecord(image.row, tile);
        }
    }

    // Returns the id of the image's row.
    int64_t writeRow(NewImage& image) {
        const ItemRecord newRecord = recordOf(image.row);
        int64_t& known = existingRows_[image.path];
        int64_t& sameFile = behindLinks_[withoutLinks(image.path)];
        if (known == 0) known = sameFile;
        if (known != 0) {
            updateRow(image, known, newRecord);
            return sameFile = known;
        }
        statistics_.reset();
        known = takeRowOfMovedImage(image.mark, newRecord);
        if (known == 0) known = rows_.insert(image.row);
        else moveRow(image, known, newRecord);
        return sameFile = known;
    }
    // Finds the row of the same image at a path where it no longer exists; 0 if there is none, or several match. If
    // that path is only on a disconnected disk, the new file is a copy, which can't be told from a moved file.
    int64_t takeRowOfMovedImage(const Mark& mark, const ItemRecord& newRecord) {
        auto match = gone_.end();
        for (auto [one, end] = gone_.equal_range(mark); one != end; ++one) {
            if (!one->second.isSameFile(newRecord)) continue;
            if (match != gone_.end()) return 0;
            match = one;
        }
        return match == gone_.end() ? 0 : gone_.extract(match).mapped().row;
    }
    // The row of an image whose file has another path now.
    void moveRow(NewImage& newImage, int64_t id, const ItemRecord& newRecord) {
        ItemRecord image = store_.item(id);
        std::vector<int> changedFields{static_cast<int>(raster_)};
        // The correction of its colours still holds, though a copy may be younger.
        if (const int corrected = rows_.schema().find("ItemTS"); corrected >= 0) {
            const Value before = rows_.get(id)->values[static_cast<size_t>(corrected)];
            if (!isNull(before) && !isYounger(image.time / 1'000'000'000, before)) {
                newImage.row.values[static_cast<size_t>(corrected)] = dateNow();
                changedFields.push_back(corrected);
            }
        }
        existingRows_.erase(image.raster.path);
        image.moveTo(newImage.path);
        image.storeRelativePath(store_.path_);
        image.storeGroundPath(store_.path_);
        image.content = newRecord.content;
        image.time = newRecord.time;
        newImage.row.id = id;
        setRecord(newImage.row, image);
        rows_.update(newImage.row, changedFields);
    }
    // Changes that were made to the image in this catalog are kept: its corrected place and properties. A footprint that
    // was drawn by hand is kept unless the image has moved.
    void updateRow(NewImage& image, int64_t id, ItemRecord newRecord) {
        Row& row = image.row;
        row.id = id;
        ItemRecord oldRecord = store_.item(id);
        oldRecord.findGround(store_.path_);
        if (!lostGroundOf(oldRecord.ground()).empty())
            return;  // without its elevation model the image can't be placed anew
        // A link may lead elsewhere tomorrow.
        if (linksIn(newRecord.raster.path) > linksIn(oldRecord.raster.path)) {
            newRecord.moveTo(oldRecord.raster.path);
            newRecord.storeRelativePath(store_.path_);
        }
        std::vector<int> changedFields{static_cast<int>(raster_), static_cast<int>(lowestField_),
                                       static_cast<int>(highestField_)};
        if (dateField_ >= 0 && !isNull(row.values[static_cast<size_t>(dateField_)]) &&
            !isCorrected(rows_.get(id)->values[static_cast<size_t>(dateField_)], oldRecord))
            changedFields.push_back(dateField_);
        if (hasOtherExtent(oldRecord.raster, newRecord.raster) && !isClipOf(oldRecord.raster, newRecord.raster))
            store_.leaveOutPoints(id);
        if (!oldRecord.function.empty()) keepCorrection(row, newRecord, oldRecord, changedFields);
        if (oldRecord.content != 0 && newRecord.content != oldRecord.content) outdateColors(row, changedFields);
        setRecord(row, newRecord);
        const bool hasMoved = !liesIn(oldRecord, row.shape, reference_);
        if (hasMoved) changedFields.push_back(Table::shapePlace);
        else if (newRecord.raster.columns == oldRecord.raster.columns && newRecord.raster.rows == oldRecord.raster.rows)
            keepCellSize(row);
        if (statistics_ && (hasMoved || !showsTheSame(oldRecord, newRecord))) statistics_.reset();
        rows_.update(row, changedFields);
    }
    // The image's colours were corrected in another file. That is still so if the new one is older than the correction.
    void outdateColors(Row& row, std::vector<int>& changedFields) const {
        const int corrected = rows_.schema().find("ItemTS");
        if (corrected < 0 || isNull(rows_.get(row.id)->values[static_cast<size_t>(corrected)])) return;
        row.values[static_cast<size_t>(corrected)] = 0.0;
        changedFields.push_back(corrected);
    }
    // An adjustment measures the cells more exactly than the footprint tells. The coarsest cell follows new pyramids.
    void keepCellSize(Row& row) const {
        const double known = numberOf(rows_.get(row.id)->values[lowestField_]);
        const double coarser = numberOf(row.values[highestField_]) / numberOf(row.values[lowestField_]);
        if (!(known > 0)) return;
        row.values[lowestField_] = known;
        row.values[highestField_] = known * coarser;
    }
    void keepCorrection(Row& row, ItemRecord& newRecord, const ItemRecord& oldRecord, std::vector<int>& changedFields) {
        newRecord.properties.insert(oldRecord.properties.begin(), oldRecord.properties.end());
        const bool wasMoved = wasTakenElsewhere(oldRecord, newRecord);
        if (!wasMoved || !forgets_)
            if (const auto place = correctAsBefore(newRecord, oldRecord, reference_)) {
                if (wasMoved)  // the next one who adds the photo has to see the difference
                    for (const char* name : {latitude, longitude, altitude})
                        if (const auto before = oldRecord.properties.find(name); before != oldRecord.properties.end())
                            newRecord.properties[name] = before->second;
                return setPlace(row, *place);
            }
        newRecord.function = functionWithoutCorrection(newRecord);
        newRecord.properties.erase("AdjustmentQuality");
        result_.changedImages.push_back(
            {newRecord.raster.path, "lies elsewhere than before: it has lost its place of its own in this catalog."});
        const int alignment = rows_.schema().find("Alignment");
        if (alignment < 0) return;
        row.values[static_cast<size_t>(alignment)] = int64_t{0};
        changedFields.push_back(alignment);
    }

    void removeMissing() {
        std::set<std::string> folders;
        for (const NewImage& image : images_)
            for (const std::string& path : {image.path, withoutLinks(image.path)})
                folders.insert(splitPath(ExtractFileName(path)).folder);
        for (const auto& [path, id] : existingRows_) {
            const std::string file = ExtractFileName(path);
            std::error_code none;
            // The disk that a symbolic link leads to may just be disconnected.
            if (!folders.contains(splitPath(file).folder) || std::filesystem::is_symlink(file, none) || !isGone(path))
                continue;
            store_.remove({id});
            statistics_.reset();
            result_.changedImages.push_back({path, "is gone, so this catalog no longer shows it."});
        }
    }

    MosaicStore& store_;
    const bool forgets_;
    Table rows_;
    const SpatialReference reference_;
    const size_t raster_ = indexOf("Raster"), name_ = indexOf("Name"), lowestField_ = indexOf("LowPS"),
                 highestField_ = indexOf("HighPS"), minField_ = indexOf("MinPS"), maxField_ = indexOf("MaxPS"),
                 category_ = indexOf("Category");
    const int dateField_ = rows_.schema().find("AcquisitionDate");  // -1: the catalog has no such field
    Added result_;
    std::optional<std::string> statistics_;  // of the whole catalog, while it shows the same pixels as before
    std::vector<NewImage> images_;
    std::map<std::string, int64_t> existingRows_;     // the paths of all images of the catalog, with their rows
    std::map<std::string, int64_t> behindLinks_;      // the same, by the paths that links to their folders lead to
    std::map<std::string, std::string> realFolders_;  // where links to folders lead
    std::multimap<Mark, MissingImage> gone_;          // missing images with the same marks as the new ones
    Cuts cuts_;
};

MosaicStore::Added MosaicStore::add(const std::vector<std::string>& images, ITrackCancel* cancel, bool forgets) {
    Adding adding(*this, forgets);
    adding.open(images, cancel);
    return adding.write();
}

std::vector<std::string> MosaicStore::removeMissing() {
    std::vector<std::string> removedPaths;
    std::vector<int64_t> rows;
    std::set<std::string> emptyFolders;
    bool isAnyThere = false;
    forEachImage(catalog(), [&](int64_t id, const Blob& packed) {
        const std::string path = recordIn(packed).raster.path;
        if (!isGone(path)) {
            isAnyThere = true;
            return;
        }
        removedPaths.push_back(path);
        rows.push_back(id);
        if (std::string folder = emptyFolderAbove(path); !folder.empty()) emptyFolders.insert(std::move(folder));
        else isAnyThere = true;
    });
    for (const std::string& folder : emptyFolders)
        // A folder that was deleted beside others isn't the place of a disk.
        if (!isAnyThere || fileExists(folder) || holdsDisks(std::filesystem::path(folder).parent_path()))
            fail(E_FAIL, "No image is removed: " + folder +
                             " is empty or gone, as if its disk weren't mounted. If its images were deleted, put any "
                             "file into that folder, and try again.");
    remove(rows);
    return removedPaths;
}

void MosaicStore::remove(const std::vector<int64_t>& images) {
    Table rows = catalog();
    std::optional<Table> corrections = colorCorrection();
    Transaction all(base_);
    for (const int64_t image : images) {
        rows.remove(image);
        if (corrections) corrections->remove({.where = "ASSOCOBJECTID = " + std::to_string(image)});
    }
    all.commit();
}

std::vector<std::string> MosaicStore::dropOldCorrections(const std::vector<int64_t>& images) {
    std::vector<std::string> paths;
    Table rows = catalog();
    const std::optional<Table> corrections = colorCorrection();
    const int timeField = rows.schema().find("ItemTS");
    if (timeField < 0 || !corrections) return paths;
    Table colors = *corrections;
    Transaction transaction(base_);
    Cursor items = rows.rows(images, "ItemTS");
    for (Row row; items.readNext(row);) {
        const Value& time = row.values[static_cast<size_t>(timeField)];
        if (isNull(time)) continue;
        const std::string path = item(row.id).raster.path;
        if (!isYounger(stampOf(path).seconds, time)) continue;
        const Query own{.where = "ASSOCOBJECTID = " + std::to_string(row.id)};
        if (colors.count(own) == 0) continue;
        colors.remove(own);
        paths.push_back(path);
    }
    transaction.commit();
    return paths;
}

void MosaicStore::leaveOutPoints(int64_t image) {
    const std::string name = name_ + "_TiePoints";
    if (!base_.has(name)) return;
    Table points = base_.table(name);
    const int status = points.schema().find("Status");
    if (status < 0 || points.schema().find("ImageID") < 0) return;
    Row left = points.newRow();
    left.values[static_cast<size_t>(status)] = int64_t{0};
    for (const int64_t id : points.idsOf({.where = "ImageID = " + std::to_string(image)})) {
        left.id = id;
        points.update(left, {status});
    }
}

std::vector<std::string> MosaicStore::images() const {
    std::vector<std::string> paths;
    forEachImage(catalog(), [&](int64_t, const Blob& packed) { paths.push_back(recordIn(packed).raster.path); });
    return paths;
}

namespace {

// SQLite's answer to an attempt to write now, which includes creating a journal. It uses a connection of its own: this
// thread may be inside a transaction of the host, and updates from files mustn't become part of it.
int answerToWriter(const std::string& path) {
    const Connection other(path, SQLITE_OPEN_READWRITE);
    sqlite3_busy_timeout(other.handle(), 0);
    const int answer = sqlite3_exec(other.handle(), "BEGIN IMMEDIATE; CREATE TABLE Any(X)", nullptr, nullptr, nullptr);
    return answer & 0xFF;  // closing the connection rolls everything back
}

}  // namespace

bool MosaicStore::followImages(bool waits) {
    std::vector<std::string> changedPaths;
    FolderNames names;
    forEachImage(catalog(), [&](int64_t, const Blob& packed) {
        const ItemRecord image = recordIn(packed);
        const std::string& path = image.raster.path;
        if (image.stamp == 0 || !fileExists(path)) return;
        if (stampOfAll(companionsOf(path, &names)) != image.stamp) changedPaths.push_back(path);
    });
    if (changedPaths.empty()) return true;
    const int answer = answerToWriter(base_.path());
    if (answer == SQLITE_BUSY && !waits) return false;
    // Without write access the rows stay as they are: the images would be opened each time, and the result couldn't be
    // stored.
    if (answer == SQLITE_READONLY || answer == SQLITE_CANTOPEN || answer == SQLITE_PERM) return true;
    // Whoever only looks at the catalog wants no images removed, whose files may just be being written again, and no
    // adjustment undone.
    add(changedPaths, nullptr, false);
    return true;
}

int64_t MosaicStore::replaceFolders(std::vector<std::pair<std::string, std::string>> folders, ITrackCancel* cancel) {
    for (auto& [from, to] : folders) {
        from = joinPath(absolutePath(from), "");
        to = joinPath(absolutePath(to), "");
    }
    std::ranges::sort(folders, std::greater(), [](const auto& folder) { return folder.first.size(); });
    const auto folderOf = [&](const std::string& file) {
        return std::ranges::find_if(folders, [&](const auto& one) { return file.starts_with(one.first); });
    };

    Table rows = catalog();
    const int raster = rows.schema().findRaster();
    int64_t changedCount = 0;
    RasterStatusHelper status(cancel);
    Transaction transaction(base_);
    Cursor items = rows.search({.fields = "Raster"});
    status.FireStart(static_cast<int64_t>(items.size()), "Replacing paths...");
    for (Row row; items.readNext(row); status.FireSteps()) {
        Value& value = row.values.at(static_cast<size_t>(raster));
        if (isNull(value)) continue;
        ItemRecord item = recordIn(std::get<Blob>(value));
        item.findGround(path_);
        std::string& path = item.raster.path;
        const std::string file = ExtractFileName(path);  // the file may no longer exist
        const auto found = folderOf(file), ground = folderOf(groundPathOf(item.ground()));
        if (found == folders.end() && ground == folders.end()) continue;
        if (found != folders.end()) path.replace(path.find(file), found->first.size(), found->second);
        if (ground != folders.end())  // its new file has to exist
            item.followFolder(ground->first.substr(0, ground->first.size() - 1), ground->second);
        item.storeRelativePath(path_);
        item.storeGroundPath(path_);
        value = item.pack();
        rows.update(row, {raster});
        ++changedCount;
    }
    transaction.commit();
    return changedCount;
}

uint64_t MosaicStore::stateOfShown() const {
    const Table rows = catalog();
    const TableSchema& schema = rows.schema();
    std::string fields = schema.fields[static_cast<size_t>(schema.findRaster())].name + ", " + schema.shapeName;
    for (const std::string& more : {std::string("LowPS"), value(definition::orderField).value_or("")})
        if (schema.find(more) >= 0) fields += ", " + more;
    uint64_t state = 0;
    const auto add = [&](const void* bytes, size_t size) {
        state = state * 31 + std::hash<std::string_view>()({static_cast<const char*>(bytes), size});
    };
    Cursor shown = rows.search({.fields = fields, .where = shownImages, .orderBy = schema.idName});
    for (Row row; shown.readNext(row);) {
        add(&row.id, sizeof row.id);
        add(row.shape.points.data(), row.shape.points.size() * sizeof row.shape.points[0]);
        for (const Value& value : row.values)
            if (const auto* blob = std::get_if<Blob>(&value)) add(blob->data(), blob->size());
            else if (const std::string text = textOf(value); !text.empty()) add(text.data(), text.size());
    }
    return state;
}

std::optional<Table> MosaicStore::colorCorrection() const {
    return base_.has(tableName("CCA")) ? std::optional(table("CCA")) : std::nullopt;
}

void MosaicStore::createColorCorrection() {
    Table made = base_.createTable(
        tableName("CCA"), {.fields = {{.name = "Raster", .type = FieldType::raster, .alias = "Raster"},
                                      {.name = "ASSOCOBJECTID", .type = FieldType::integer, .alias = "Associated OID"},
                                      {.name = "Name"},
                                      {.name = "PreStOrGammaTableBlob", .type = FieldType::blob}}});
    made.addIndex("ASSOCOBJECTID");  // rows are long, and corrections are searched by image
}

ItemRecord MosaicStore::item(int64_t id) const {
    Row row;
    const Table rows = catalog();
    const int raster = rows.schema().findRaster();
    if (raster < 0 || !rows.rows({id}, "Raster").readNext(row))
        fail(E_FAIL, "There is no image " + std::to_string(id) + " in " + name_ + ".");
    const auto* bytes = std::get_if<Blob>(&row.values[static_cast<size_t>(raster)]);
    if (!bytes) fail(E_FAIL, "Row " + std::to_string(id) + " of " + name_ + " has no image.");
    return recordIn(*bytes);
}

ItemRecord MosaicStore::recordIn(const Blob& bytes) const {
    ItemRecord item = ItemRecord::unpack(bytes);
    item.findFrom(path_);
    return item;
}

std::optional<std::string> MosaicStore::value(std::string_view name) const {
    Row row;
    for (Cursor rows = table("DEF").search(); rows.readNext(row);)
        if (equalNoCase(textOf(row.values.at(0)), name)) return textOf(row.values.at(1));
    return {};
}

void MosaicStore::setValue(const std::string& name, const std::optional<std::string>& value) {
    Table values = table("DEF");
    Transaction all(base_);
    Row row;
    for (Cursor rows = values.search(); rows.readNext(row);)
        if (equalNoCase(textOf(row.values.at(0)), name)) values.remove(row.id);
    if (value) values.insert({0, {name, *value}, {}});
    all.commit();
}

std::optional<std::string> MosaicStore::statistics() const {
    Row row;
    if (!base_.has(tableName("STA")) || !table("STA").search().readNext(row)) return {};
    return textOf(row.values.at(0));
}

void MosaicStore::setStatistics(const std::optional<std::string>& text) {
    if (text == statistics()) return;
    Transaction transaction(base_);
    if (!base_.has(tableName("STA"))) {
        const Table images = catalog();
        base_.createTable(tableName("STA"), {.fields = {{"Statistics"}}})
            .emptyOnChangeOf(images, {images.schema().shapeName, "Category", "MaxPS", "Raster"});
    }
    Table kept = table("STA");
    Row row;
    for (Cursor rows = kept.search(); rows.readNext(row);) kept.remove(row.id);
    if (text) kept.insert({0, {*text}, {}});
    transaction.commit();
}

Shape MosaicStore::boundary() const {
    Table boundaryTable = table("BND");
    // The transaction keeps other writers out, so that no change of the footprints is missed.
    std::optional<Transaction> transaction;
    if (mode_ != Database::read && boundaryTable.count() == 0) transaction.emplace(base_);
    Row row;
    if (boundaryTable.search().readNext(row)) return row.shape;

    std::vector<Shape> footprints;
    const std::string images = "Category = " + std::to_string(static_cast<int32_t>(ItemCategory::image));
    for (Cursor rows = catalog().search({.fields = catalog().schema().shapeName, .where = images}); rows.readNext(row);)
        footprints.push_back(std::move(row.shape));
    if (footprints.empty()) return {.kind = ShapeKind::polygon};
    Row boundaryRow = boundaryTable.newRow();
    boundaryRow.shape = unionOf(footprints);
    if (transaction) {
        boundaryTable.insert(boundaryRow);
        transaction->commit();
    }
    return boundaryRow.shape;
}

}  // namespace vexa

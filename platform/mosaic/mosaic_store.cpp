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
#include "platform/function_rasters/chain_input.h"
#include "platform/function_rasters/function_template.h"
#include "platform/function_rasters/lost_ground.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/projection.h"
#include "platform/mosaic/item_dataset.h"
#include "platform/mosaic/mosaic_definition.h"
#include "platform/mosaic/photo_height.h"
#include "platform/raster_store/products/acquisition_date.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/path_tests.h"
#include "platform/raster_store/products/sensor_product.h"
#include "platform/tables/connection.h"

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <map>
#include <set>

namespace vexa {
namespace {

constexpr std::string_view prefix = "QMD_", catalogEnding = "_CAT";

TableSchema catalogSchema(const SpatialReference& reference) {
    return {.fields = {{"Raster", FieldType::raster},
                       {"Name", FieldType::text},
                       {"LowPS", FieldType::real},  // the finest and the coarsest cell size that the image has
                       {"HighPS", FieldType::real},
                       {"MinPS", FieldType::real},  // for other programs; here a MaxPS of 0 says that it doesn't show
                       {"MaxPS", FieldType::real},
                       {"Category", FieldType::integer},
                       {"AcquisitionDate", FieldType::date},
                       {"ItemTS", FieldType::real}},  // when its colours were corrected last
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
    double finest = 0, coarsest = 0;  // cell sizes
};

// Through the image's transform, in which straight edges may bend. Gives the reference on its other side.
SpatialReference move(Place& place, double& width, double& height, const ItemRecord& item) {
    const auto xform = UnpackObject(item.xform).query<IGeodataXform>();
    if (!xform) fail(E_FAIL, "What brings the image into the map is no transform.");
    const Box2 area = extentOf(place.footprint);
    check(xform->TransformCellsize(TransformForward, &width, &height, newEnvelope(area).get()));
    if (xform.query<IFrameXform>()) {  // what a camera shows may end at the horizon
        Ref<IGeometry> seen;
        check(xform.query<IGeodataXform2>()->ComputeFootprint(
            TransformForward, newEnvelope(area).query<IGeometry>().get(), 64, seen.out()));
        place.footprint = shapeOf(seen.get());
    } else {
        place.footprint = densified(place.footprint, std::max(area.width(), area.height()) / 16);
        std::vector<WKSPoint> points;
        for (const Coord p : place.footprint.points) points.push_back({p.x, p.y});
        check(xform->Transform(TransformForward, static_cast<int32_t>(points.size()), points.data()));
        for (size_t i = 0; i < points.size(); ++i) {
            place.footprint.points[i] = {points[i].x, points[i].y};
            if (!std::isfinite(points[i].x + points[i].y)) fail(E_FAIL, "A part of the image has no place in the map.");
        }
    }
    Ref<ISpatialReference> reference;
    check(xform->get_SpatialReference(reference.out()));
    return systemOf(reference.get());
}

Place placeOf(const ItemRecord& item, const SpatialReference& catalog) {
    const RasterInfo& raster = item.raster;
    if (item.xform.empty() && !raster.transform && catalog.isKnown()) {
        const auto told = item.properties.lower_bound("EXIF_");
        if (told != item.properties.end() && told->first.starts_with("EXIF_"))  // a photo, which lacks something
            check(create<ICustomXform>(classes::FrameXform)->Initialize(Bstr(raster.path), nullptr));
        fail(E_FAIL, "The image has no place in the map.");
    }
    const GridGeometry grid = raster.grid();
    Place place{.footprint = polygonOf(grid.extent())};
    double width = grid.cellWidth, height = grid.cellHeight;
    const SpatialReference reference = item.xform.empty() ? raster.reference : move(place, width, height, item);

    // An image that doesn't tell its reference is taken to be in that of the catalog, and the other way round.
    if (reference.isKnown() && catalog.isKnown()) {
        const bool isMeasured = ProjectCellSize(width, height, reference, catalog, extentOf(place.footprint));
        place.footprint = projected(place.footprint, Projection(reference.withVertical(0), catalog.withVertical(0)));
        if (!isMeasured || place.footprint.isEmpty())
            fail(E_FAIL, "The image lies where the catalog's reference doesn't reach.");
    }
    place.finest = place.coarsest = (width + height) / 2;
    if (!raster.bands.empty() && !raster.bands.front().pyramids.empty())
        place.coarsest *= double(raster.columns) / raster.bands.front().pyramids.back().first;
    return place;
}

bool liesIn(const ItemRecord& item, const Shape& footprint, const SpatialReference& catalog) {
    try {
        return placeOf(item, catalog).footprint == footprint;
    } catch (const Failure&) {
        return false;  // it had no place
    }
}

// Who writes a file again may round the numbers of its place.
bool isNear(const Box2& a, const Box2& b, double cell) {
    return std::max({std::abs(a.xMin - b.xMin), std::abs(a.yMin - b.yMin), std::abs(a.xMax - b.xMax),
                     std::abs(a.yMax - b.yMax)}) < cell / 100;
}

// Of images that lie in a map by themselves.
bool hasOtherExtent(const RasterInfo& before, const RasterInfo& now) {
    if (!before.transform) return false;
    const GridGeometry grid = now.grid();
    return !now.transform || !(before.reference == now.reference) ||
           !isNear(before.grid().extent(), grid.extent(),
                   std::min(std::abs(grid.cellWidth), std::abs(grid.cellHeight)));
}

// The same cells in the same places, only more or fewer of them.
bool isClipOf(const RasterInfo& before, const RasterInfo& now) {
    const GridGeometry a = before.grid(), b = now.grid();
    if (a == b || !before.isUpright() || !now.isUpright() || !(before.reference == now.reference)) return false;
    const Coord corner = a.cellsAt({b.left, b.top}), end = a.cellsAt({b.extent().xMax, b.extent().yMin});
    const auto isWhole = [](double cells) { return std::abs(cells - std::round(cells)) < 0.01; };
    const auto isWithin = [](const GridGeometry& part, const GridGeometry& whole) {
        return whole.extent().grown(whole.cellWidth / 100, whole.cellHeight / 100).holds(part.extent());
    };
    return isWhole(corner.x) && isWhole(corner.y) && isWhole(end.x) && isWhole(end.y) &&
           std::abs(end.x - corner.x - b.columns) < 0.01 && std::abs(end.y - corner.y - b.rows) < 0.01 &&
           (isWithin(a, b) || isWithin(b, a));
}

// Puts an image where its file lies. The catalog keeps what else was said of images that have a function.
Variant functionWithoutCorrection(const ItemRecord& image) {
    const auto arguments = create<IRasterFunctionArguments>(classes::GeometricFunctionArguments);
    if (const Ref<IUnknown> sensor = UnpackObject(image.xform); sensor && !image.raster.transform)
        check(arguments->PutValue(Bstr("GeodataXform"), Variant(sensor)));
    return PackObject(newTemplate({create<IUnknown>(classes::GeometricFunction), arguments}).get());
}

bool hasLostGround(const ItemRecord& image) {
    const auto stored = UnpackObject(image.function).query<IFunctionTemplate>();
    const auto arguments = stored ? chainOf(stored.get()).arguments : nullptr;
    Variant ground;
    return arguments && arguments->GetValue(Bstr("DEM"), ground.out()) == S_OK && !lostGroundOf(ground).empty();
}

// What was said of an image's place in the catalog, for its file as it is now; gives the place. A correction led from where
// the file lay to the map: it would put one that lies elsewhere by now beside it, and goes.
std::optional<Place> correctAsBefore(ItemRecord& now, const ItemRecord& before, const SpatialReference& catalog) {
    ItemRecord corrected = now;
    corrected.function = before.function;
    Ref<IGeodataXform> xform;
    check(newItemDataset(corrected, {}).query<IGeoDataset2>()->get_GeodataXform(xform.out()));
    corrected.xform = PackObject(xform.get());
    const Place place = placeOf(corrected, catalog);
    // One that only tells the reference is no correction, and a function may do more than put the image somewhere.
    if (before.showsImageItself() && !xform.query<IIdentityXform>() &&
        !(now.xform.empty() && isClipOf(before.raster, now.raster))) {
        try {
            if (!isNear(extentOf(placeOf(before, catalog).footprint), extentOf(place.footprint), place.finest))
                return {};
        } catch (const Failure&) {
            return {};  // it had no place
        }
    }
    now = std::move(corrected);
    return place;
}

// Whoever reads a dataset that shows itself, directly or through others, never comes to an end.
bool shows(const std::string& image, const std::string& catalog, std::set<std::string>& seen) {
    std::error_code none;
    if (std::filesystem::equivalent(absolutePath(image), absolutePath(catalog), none)) return true;
    if (!IsMosaicDataset(image) || !fileExists(image) || !seen.insert(absolutePath(image)).second) return false;
    try {
        const std::vector<std::string> images = MosaicStore::open(image, Database::read).images();
        return std::ranges::any_of(images, [&](const std::string& one) { return shows(one, catalog, seen); });
    } catch (const Failure&) {
        return false;  // nobody can read it
    }
}

// A raster whose file was deleted or renamed, and isn't on a disk out of reach, to which a link may lead.
bool isGone(const std::string& image) {
    const std::string file = ExtractFileName(image);
    std::error_code none;
    if (!file.starts_with('/') || isWholeName(file) ||
        std::filesystem::symlink_status(file, none).type() != std::filesystem::file_type::not_found)
        return false;
    try {
        RasterSource::open(image);
        return false;
    } catch (const Failure& failure) {
        return failure.code() == STG_E_FILENOTFOUND;
    }
}

// Whether somebody has put another date into the catalog than the image told.
bool isCorrected(const Value& date, const ItemRecord& image) {
    std::map<std::string, std::string> told;
    for (const auto& [name, value] : image.properties)
        if (value.type() == VT_BSTR) told.emplace(name, value.text());
    const std::optional<double> own = acquisitionDate(told);
    double days = 0;
    return own && readDate(textOf(date), days) && std::abs(days - *own) > 1.0 / 86400;
}

// What an image is called wherever it lies, and its place in the map.
using Mark = std::tuple<std::string, int64_t, int64_t>;
Mark markOf(const ItemRecord& image) {
    const std::string &path = image.raster.path, file = ExtractFileName(path);
    std::string name = splitPath(path).name;
    if (file != path) name = path, name.erase(path.find(file), file.size());
    const GridGeometry grid = image.raster.grid();
    return {name, std::bit_cast<int64_t>(grid.left), std::bit_cast<int64_t>(grid.top)};
}

// Archives and some disks keep times to two seconds, or in hours of another place.
bool areSameTime(int64_t a, int64_t b) {
    const double seconds = static_cast<double>(a - b) / 1e9;
    return std::abs(std::remainder(seconds, 3600)) <= 2 && std::abs(seconds) < 86400;
}

struct GoneImage {
    int64_t row = 0, content = 0, time = 0, stamp = 0;
    // Whether it has moved there, or was copied. Rows of older versions tell the stamp of all files alone.
    bool isIn(const ItemRecord& now) const {
        if (content != 0) return content == now.content && areSameTime(time, now.time);
        return stamp != 0 && stamp == now.stamp;
    }
};

// Where tiles begin that were cut out of a scan without a place: programs tell that by its columns and rows.
using Cuts = std::set<std::pair<double, double>>;
void addCut(Cuts& cuts, const RasterInfo& tile) {
    if (!tile.transform || tile.reference.isKnown()) return;
    const auto [left, width, turnX, top, turnY, height] = *tile.transform;
    if (width == 1 && turnX == 0 && turnY == 0 && height == 1) cuts.emplace(left, top);
}
// The first tile lies at 0, 0, which also are GDAL's numbers for no place. The others show that it has one.
bool beginsScan(const ItemRecord& image, const Cuts& cuts) {
    const RasterInfo& tile = image.raster;
    return image.xform.empty() && !tile.transform &&
           (cuts.contains({tile.columns, 0}) || cuts.contains({0, tile.rows}));
}
// Rows run down in the tile, and up in the map of the others.
Ref<IGeodataXform> placeOfFirstTile() {
    const SAFEARRAYBOUND bounds[]{{3, 0}, {2, 0}};
    SafeArray table(SafeArrayCreate(VT_R8, 2, bounds));
    if (!table) fail(E_OUTOFMEMORY);
    std::ranges::copy(std::array{0.5, 1.0, 0.0, 0.5, 0.0, -1.0}, static_cast<double*>(table.get()->data));
    const Variant way(std::move(table));
    const auto made = create<IPolynomialXform>(classes::PolynomialXform);
    check(made->DefineFromCoefficients(&way.get(), nullptr, 1));
    return made;
}

struct Found {  // what opening an image brought
    std::string path;
    Mark mark;
    Blob record;
    Place place;
    std::optional<double> date;
    std::string refusal;
};

Found look(const std::string& image, const std::string& catalog, const SpatialReference& reference) {
    try {
        std::set<std::string> seen;
        if (shows(image, catalog, seen)) fail(E_INVALIDARG, "A mosaic dataset can't show itself.");
        ItemRecord record = ItemRecord::of(image);
        record.leadFrom(catalog);
        return {record.raster.path, markOf(record), record.pack(), placeOf(record, reference), record.date, {}};
    } catch (const Failure& problem) {
        if (problem.code() == E_OUTOFMEMORY) throw;
        return {{}, {}, {}, {}, {}, problem.text().empty() ? "The image can't be opened." : problem.text()};
    }
}

// Parts are called alike in all products of a kind.
std::string nameOfImage(const std::string& path) {
    const std::string product = fileExists(path) ? "" : splitPath(path).folder;
    return (isSensorProduct(product) ? stemOf(product) + "_" : "") + stemOf(path);
}

}  // namespace

Shape footprintOf(const ItemRecord& image, const SpatialReference& catalog) {
    return placeOf(image, catalog).footprint;
}

namespace {

// A dataset in a hidden folder, which gets its name when it is whole.
class NewDataset {
public:
    NewDataset(const std::string& path, const SpatialReference& reference)
        : name_(stemOf(path)), target_(path), draft_((checkName(path), Draft::folderFor(path))) {
        Database base = Database::open(file(), Database::create);
        {
            Transaction all(base);
            const Table catalog = base.createTable("QMD_" + name_ + "_CAT", catalogSchema(reference));
            base.createTable("QMD_" + name_ + "_STR", stereoSchema(reference));
            Table values =
                base.createTable("QMD_" + name_ + "_DEF", {.fields = {{"Name", FieldType::text, 0, false}, {"Value"}}});
            Table boundary =
                base.createTable("QMD_" + name_ + "_BND", {.shape = ShapeKind::polygon, .reference = reference});
            boundary.emptyOnChangeOf(catalog, {catalog.schema().shapeName, "Category"});
            for (const auto& [name, value] : {std::pair("Operator", "1"), {"OrderField", "MinPS"}, {"Ascending", "1"}})
                values.insert({0, {name, value}, {}});
            all.commit();
        }
        base.flush();  // all of it into the one file that gets the name; a full disk is heard of here
    }
    std::string file() const { return joinPath(draft_.path(), splitPath(target_).name); }

    // False when there is something of this name by now.
    bool publish() const {
        // The log of one that was removed while somebody had it open: SQLite would write its rows into the new one.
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
    const NewDataset made(path, reference);
    Added added;
    {
        MosaicStore store = open(made.file());
        store.path_ = path;  // from where its images will be seen
        added = store.add(images, cancel);
        store.base_.flush();
    }
    return made.publish() ? added : open(path).add(images, cancel);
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
    try {  // it may be one all the same, on a full disk or locked by another program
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

MosaicStore::Added MosaicStore::add(const std::vector<std::string>& images, ITrackCancel* cancel, bool forgets) {
    Table rows = catalog();
    const SpatialReference reference = rows.schema().reference;
    const auto place = [&](const char* field) {
        const int found = rows.schema().find(field);
        if (found < 0) fail(E_FAIL, rows.name() + " has lost its field " + field + ".");
        return static_cast<size_t>(found);
    };
    const size_t raster = place("Raster"), name = place("Name"), lowest = place("LowPS"), highest = place("HighPS"),
                 from = place("MinPS"), to = place("MaxPS"), category = place("Category");
    const int taken = rows.schema().find("AcquisitionDate");
    const auto put = [&](Row& row, Place where) {
        row.shape = std::move(where.footprint);
        row.values[lowest] = where.finest;
        row.values[highest] = where.coarsest;
        row.values[from] = 0.0;
        row.values[to] = where.coarsest * 10;
    };

    Added added;
    RasterStatusHelper status(cancel);
    status.FireStart(static_cast<int64_t>(images.size()), "Adding images...");
    std::vector<Row> made;  // others can write meanwhile: many images take longer to open than anybody waits
    std::vector<std::string> paths;
    std::vector<Mark> marks;
    const size_t threads = std::clamp<size_t>(std::thread::hardware_concurrency(), 1, 8);
    inOrder(
        images.size(), threads, [&](size_t i) { return look(images[i], path_, reference); },
        [&](size_t i, Found found) {
            status.FireSteps();
            if (!found.refusal.empty()) {
                added.refused.push_back({images[i], std::move(found.refusal)});
                return;
            }
            paths.push_back(std::move(found.path));
            marks.push_back(std::move(found.mark));
            Row& row = made.emplace_back(rows.newRow());
            put(row, std::move(found.place));
            row.values[raster] = std::move(found.record);
            row.values[name] = nameOfImage(images[i]);
            row.values[category] = static_cast<int64_t>(ItemCategory::image);
            if (taken >= 0 && found.date) row.values[static_cast<size_t>(taken)] = *found.date;
        });
    if (rows.schema().find("Alignment") >= 0)  // else nobody has adjusted any
        for (Row& row : made)
            if (ItemRecord photo = recordIn(std::get<Blob>(row.values[raster])); learnHeight(photo, row.shape, *this))
                put(row, placeOf(photo, reference)), row.values[raster] = photo.pack();
    Transaction all(base_);
    std::map<std::string, int64_t> there;
    Cuts cuts;
    std::multimap<Mark, GoneImage> gone;  // called like one of these
    const std::set<Mark> names(marks.begin(), marks.end());
    std::map<std::string, int64_t> former;  // where images lie that are shown from elsewhere now
    Cursor items = rows.search({.fields = "Raster"});
    for (Row row; !made.empty() && items.next(row);)
        if (const auto* bytes = std::get_if<Blob>(&row.values[raster])) {
            const ItemRecord image = recordIn(*bytes);
            addCut(cuts, image.raster);
            there.emplace(image.raster.path, row.id);
            for (const ItemRecord::Place& other : image.elsewhere)
                if (other.hasFile()) former.emplace(other.path, row.id);
            if (Mark mark = markOf(image); names.contains(mark) && image.isGone())
                gone.emplace(std::move(mark), GoneImage{row.id, image.content, image.time, image.stamp});
        }
    there.merge(former);
    if (!reference.isKnown()) {
        for (const Row& row : made) addCut(cuts, recordIn(std::get<Blob>(row.values[raster])).raster);
        for (Row& row : made)
            if (ItemRecord tile = recordIn(std::get<Blob>(row.values[raster])); beginsScan(tile, cuts)) {
                tile.xform = PackObject(placeOfFirstTile().get());
                put(row, placeOf(tile, reference)), row.values[raster] = tile.pack();
            }
    }
    // The row of an image that lay elsewhere and is gone there; 0 unless it is plain which one. Its disk may only be away: then this is
    // a copy, and looks the same.
    const auto takeRowBefore = [&](const Mark& mark, const ItemRecord& now) {
        auto found = gone.end();
        for (auto [one, end] = gone.equal_range(mark); one != end; ++one)
            if (one->second.isIn(now) && std::exchange(found, one) != gone.end()) return int64_t{0};
        return found == gone.end() ? 0 : gone.extract(found).mapped().row;
    };
    for (size_t i = 0; i < made.size(); ++i) {
        Row& row = made[i];
        ItemRecord now = recordIn(std::get<Blob>(row.values[raster]));
        const auto [known, isNew] = there.try_emplace(paths[i], 0);
        if (const int64_t before = isNew ? takeRowBefore(marks[i], now) : 0) {
            ItemRecord image = item(row.id = known->second = before);
            there.erase(image.raster.path);
            if (image.time == 0) image.time = now.time;  // of an older row, whose stamp is the same
            now.rememberPlaces(image);
            image.moveTo(paths[i]);
            image.leadFrom(path_);
            image.content = now.content, image.time = now.time, image.elsewhere = now.elsewhere;
            row.values[raster] = image.pack();
            rows.update(row, {static_cast<int>(raster)});
        } else if (isNew) {
            known->second = rows.insert(row);
        } else {
            row.id = known->second;
            std::vector<int> changed{static_cast<int>(raster), static_cast<int>(lowest), static_cast<int>(highest)};
            // What was said of the image in this catalog stays: a place of its own, properties, and a footprint that somebody
            // drew, unless the image has moved.
            ItemRecord before = item(row.id);
            if (hasLostGround(before)) {  // the place over it can't be told anew
                added.ids.push_back(row.id);
                continue;
            }
            now.rememberPlaces(before);
            if (before.raster.path != paths[i]) before.moveTo(paths[i]);
            if (taken >= 0 && !isNull(row.values[static_cast<size_t>(taken)]) &&
                !isCorrected(rows.get(row.id)->values[static_cast<size_t>(taken)], before))
                changed.push_back(taken);
            if (hasOtherExtent(before.raster, now.raster) && !isClipOf(before.raster, now.raster))
                leaveOutPoints(row.id);
            if (!before.function.empty()) {
                now.properties.insert(before.properties.begin(), before.properties.end());
                if (const auto place = correctAsBefore(now, before, reference)) {
                    row.shape = place->footprint;
                    row.values[lowest] = place->finest, row.values[highest] = place->coarsest;
                } else {
                    now.function = functionWithoutCorrection(now);
                    now.properties.erase("AdjustmentQuality");
                    added.changed.push_back(
                        {now.raster.path,
                         "lies elsewhere than before: it has lost its place of its own in this catalog."});
                    if (const int alignment = rows.schema().find("Alignment"); alignment >= 0)
                        row.values[static_cast<size_t>(alignment)] = int64_t{0}, changed.push_back(alignment);
                }
            }
            row.values[raster] = now.pack();
            if (!liesIn(before, row.shape, reference)) changed.push_back(Table::shapePlace);
            rows.update(row, changed);
        }
        added.ids.push_back(known->second);
    }
    std::set<std::string> folders;
    for (const std::string& path : paths)
        if (forgets) folders.insert(splitPath(ExtractFileName(path)).folder);
    for (const auto& [path, id] : there)
        if (folders.contains(splitPath(ExtractFileName(path)).folder) && isGone(path)) {
            rows.remove(id);
            added.changed.push_back({path, "is gone, so this catalog no longer shows it."});
        }
    const auto setTwin = [&](int64_t id, int64_t twin) {
        Row row = rows.get(id).value();
        ItemRecord image = item(id);
        image.twin = twin;
        row.values[raster] = image.pack();
        rows.update(row, {static_cast<int>(raster)});
    };
    for (size_t i = 0; i < made.size() && forgets; ++i)
        for (auto [one, end] = gone.equal_range(marks[i]); one != end; ++one) {
            const std::optional<Row> row = rows.get(one->second.row);
            const Box2 place = extentOf(made[i].shape);
            if (!row || !place.contains(extentOf(row->shape).centre())) continue;
            // Tiles of another year are called the same. Rows of older versions don't tell them apart.
            if (one->second.content != 0 && one->second.content != item(added.ids[i]).content) continue;
            if (item(row->id).twin == 0)
                added.changed.push_back(
                    {item(row->id).raster.path, "is gone. Until it is back, " + paths[i] + " is shown in its place."});
            setTwin(row->id, added.ids[i]);
            setTwin(added.ids[i], row->id);
        }
    all.commit();
    return added;
}

std::vector<std::string> MosaicStore::dropOldCorrections(const std::vector<int64_t>& images) {
    std::vector<std::string> dropped;
    Table rows = catalog();
    const std::optional<Table> corrections = colorCorrection();
    const int corrected = rows.schema().find("ItemTS");
    if (corrected < 0 || !corrections) return dropped;
    Table colors = *corrections;
    Transaction all(base_);
    Cursor items = rows.rows(images, "ItemTS");
    for (Row row; items.next(row);) {
        const Value& time = row.values[static_cast<size_t>(corrected)];
        if (isNull(time)) continue;
        const std::string path = item(row.id).raster.path;
        constexpr double dayZero = 25569;  // of files
        if (dayZero + static_cast<double>(stampOf(path).seconds) / 86400 < numberOf(time)) continue;
        const Query own{.where = "ASSOCOBJECTID = " + std::to_string(row.id)};
        if (colors.count(own) == 0) continue;
        colors.remove(own);
        dropped.push_back(path);
    }
    all.commit();
    return dropped;
}

void MosaicStore::leaveOutPoints(int64_t image) {
    const std::string name = name_ + "_TiePoints";
    if (!base_.has(name)) return;
    Table points = base_.table(name);
    const int status = points.schema().find("Status");
    if (status < 0 || points.schema().find("ImageID") < 0) return;
    Row left = points.newRow();
    left.values[static_cast<size_t>(status)] = int64_t{0};
    for (const int64_t id : points.idsOf({.where = "ImageID = " + std::to_string(image)}))
        left.id = id, points.update(left, {status});
}

std::vector<std::string> MosaicStore::images() const {
    std::vector<std::string> paths;
    const Table rows = catalog();
    const auto raster = static_cast<size_t>(rows.schema().findRaster());
    Cursor items = rows.search({.fields = "Raster"});
    for (Row row; items.next(row);)
        if (const auto* bytes = std::get_if<Blob>(&row.values.at(raster)))
            paths.push_back(recordIn(*bytes).raster.path);
    return paths;
}

namespace {

// What the database answers to who wants to write now; a journal beside it is asked for, too. It may be this thread that is
// writing: what follows from files mustn't fall into a host's own transaction.
int answerToWriter(const std::string& path) {
    const Connection other(path, SQLITE_OPEN_READWRITE);
    sqlite3_busy_timeout(other.handle(), 0);
    const int answer = sqlite3_exec(other.handle(), "BEGIN IMMEDIATE; CREATE TABLE Any(X)", nullptr, nullptr, nullptr);
    return answer & 0xFF;  // closing takes it back
}

}  // namespace

bool MosaicStore::followImages(bool waits) {
    std::vector<std::string> changed;
    {
        const Table rows = catalog();
        const int raster = rows.schema().findRaster();
        FolderNames names;
        Cursor items = rows.search({.fields = "Raster"});
        for (Row row; items.next(row);) {
            const auto* bytes = std::get_if<Blob>(&row.values.at(static_cast<size_t>(raster)));
            if (!bytes) continue;
            const ItemRecord item = recordIn(*bytes);
            if (item.stamp == 0 || !fileExists(item.raster.path)) continue;
            if (stampOfAll(companionsOf(item.raster.path, &names)) != item.stamp) changed.push_back(item.raster.path);
        }
    }
    if (changed.empty()) return true;
    const int answer = answerToWriter(base_.path());
    if (answer == SQLITE_BUSY && !waits) return false;
    // Whoever may only read would open all of them each time, and couldn't keep what he has seen.
    if (answer == SQLITE_READONLY || answer == SQLITE_CANTOPEN || answer == SQLITE_PERM) return true;
    add(changed, nullptr, false);  // who only looks takes no image away: it may be written anew just now
    return true;
}

int64_t MosaicStore::replaceFolders(std::vector<std::pair<std::string, std::string>> folders, ITrackCancel* cancel) {
    for (auto& [from, to] : folders) from = joinPath(absolutePath(from), ""), to = joinPath(absolutePath(to), "");
    std::ranges::sort(folders, std::greater(), [](const auto& folder) { return folder.first.size(); });

    Table rows = catalog();
    const int raster = rows.schema().findRaster();
    int64_t changed = 0;
    RasterStatusHelper status(cancel);
    Transaction all(base_);
    Cursor items = rows.search({.fields = "Raster"});
    status.FireStart(static_cast<int64_t>(items.size()), "Replacing paths...");
    for (Row row; items.next(row); status.FireSteps()) {
        Value& value = row.values.at(static_cast<size_t>(raster));
        if (isNull(value)) continue;
        ItemRecord item = recordIn(std::get<Blob>(value));
        std::string& path = item.raster.path;
        const std::string file = ExtractFileName(path);  // which may be gone by now
        const auto found = std::ranges::find_if(folders, [&](const auto& one) { return file.starts_with(one.first); });
        if (found == folders.end()) continue;
        path.replace(path.find(file), found->first.size(), found->second);
        item.leadFrom(path_);
        value = item.pack();
        rows.update(row, {raster});
        ++changed;
    }
    all.commit();
    return changed;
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
    for (Row row; shown.next(row);) {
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
    made.addIndex("ASSOCOBJECTID");  // rows are long, and each image looks for its own
}

ItemRecord MosaicStore::item(int64_t id) const {
    Row row;
    const Table rows = catalog();
    const int raster = rows.schema().findRaster();
    if (raster < 0 || !rows.rows({id}, "Raster").next(row))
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
    for (Cursor rows = table("DEF").search(); rows.next(row);)
        if (equalNoCase(textOf(row.values.at(0)), name)) return textOf(row.values.at(1));
    return {};
}

void MosaicStore::setValue(const std::string& name, const std::optional<std::string>& value) {
    Table values = table("DEF");
    Transaction all(base_);
    Row row;
    for (Cursor rows = values.search(); rows.next(row);)
        if (equalNoCase(textOf(row.values.at(0)), name)) values.remove(row.id);
    if (value) values.insert({0, {name, *value}, {}});
    all.commit();
}

std::optional<std::string> MosaicStore::statistics() const {
    Row row;
    if (!base_.has(tableName("STA")) || !table("STA").search().next(row)) return {};
    return textOf(row.values.at(0));
}

void MosaicStore::setStatistics(const std::optional<std::string>& text) {
    if (text == statistics()) return;
    Transaction all(base_);
    if (!base_.has(tableName("STA"))) {
        const Table images = catalog();
        base_.createTable(tableName("STA"), {.fields = {{"Statistics"}}})
            .emptyOnChangeOf(images, {images.schema().shapeName, "Category", "Raster"});
    }
    Table kept = table("STA");
    Row row;
    for (Cursor rows = kept.search(); rows.next(row);) kept.remove(row.id);
    if (text) kept.insert({0, {*text}, {}});
    all.commit();
}

Shape MosaicStore::boundary() const {
    Table kept = table("BND");
    // What others change meanwhile must not be missed, so they wait.
    std::optional<Transaction> all;
    if (mode_ != Database::read && kept.count() == 0) all.emplace(base_);
    Row row;
    if (kept.search().next(row)) return row.shape;

    std::vector<Shape> footprints;
    const std::string images = "Category = " + std::to_string(static_cast<int32_t>(ItemCategory::image));
    for (Cursor rows = catalog().search({.fields = catalog().schema().shapeName, .where = images}); rows.next(row);)
        footprints.push_back(std::move(row.shape));
    if (footprints.empty()) return {.kind = ShapeKind::polygon};
    Row whole = kept.newRow();
    whole.shape = unionOf(footprints);
    if (all) kept.insert(whole), all->commit();
    return whole.shape;
}

}  // namespace vexa

/*
 * Carries outlines that were drawn on photos over to the map, and inserts them into another
 * feature class. For each chosen row, projectImageShapes() parses the outline, asks Photos for the
 * view of the photo it was drawn on, and lets onMap() move its points, down to the elevation if
 * there is one. Photos keeps each view for later rows. Rows that can't be used are skipped one by
 * one, and only those on missing photos are reported at the end.
 */
#include <vexa/mosaic_raster.h>

#include "platform/com/text.h"
#include "platform/core/path.h"
#include "platform/core/progress.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/shape_json.h"
#include "platform/raster_store/raster_input.h"
#include "registration/base/catalog_images.h"
#include "registration/base/records.h"
#include "registration/surfaces/operations.h"
#include "xform/ground.h"

#include <nlohmann/json.hpp>

namespace vexa {
namespace {

// How many folders and names two paths have in common at their end.
int32_t commonEnd(std::string a, std::string b) {
    // Compares from the end, ignoring case: /a/flight1/x.jpg and /b/flight1/X.JPG have 2 parts in
    // common. An empty name ends the loop, as a root may have no further parts.
    int32_t count = 0;
    while (!a.empty() && !b.empty()) {
        const PathParts first = splitPath(a), second = splitPath(b);
        if (first.name.empty() || !equalNoCase(first.name, second.name)) break;
        ++count;
        a = first.folder;
        b = second.folder;
    }
    return count;
}

// The name of the file and that of its folder have to agree, so images are still found after their
// folders were moved elsewhere. A place that is a bare file name never matches.
bool isAt(const CatalogImage& image, const std::string& place) {
    const auto files = image.dataset().query<IDatasetFiles>();
    Ref<IStringArray> paths;
    if (files) check(files->get_Files(paths.out()));
    return std::ranges::any_of(valuesOf(paths.get()),
                               [&](const std::string& path) { return commonEnd(place, path) >= 2; });
}

// Finds photos by ID or by name, in one of two sources: either `list_` or `catalog_` is set, never
// both.
class Photos {
public:
    Photos(const Variant& images, bool byID, SpatialReference map) : map_(std::move(map)) {
        // The list is only used for shapes with IDs, because it isn't searched by name. Everything
        // else goes to the catalog, which then must have names.
        if (byID) list_ = images.object<IImageCatalog>();
        if (!list_) catalog_.emplace(images.object().get(), nullptr);
        if (catalog_ && catalog_->table().schema().find("Name") < 0)
            fail(E_INVALIDARG, "Image Collection Missing required fields: Raster and Name");
    }

    // Null when there is no such photo.
    const SensorView* find(int32_t id, const std::string& name, const std::string& place) {
        // A positive ID is the whole key; otherwise name and place are. The leading bar keeps a
        // photo named 12 apart from the one with ID 12.
        const auto [found, isNew] = views_.try_emplace(id > 0 ? numberText(id) : "|" + name + "|" + place);
        // Photos that weren't found stay in the map without a view, so further shapes on them
        // don't start another search.
        if (!isNew) return found->second ? &*found->second : nullptr;
        Ref<IUnknown> dataset;
        // With a list but no ID, the search by name below finds nothing, as there is no catalog.
        // Without a list there always is one, so its find() can be called.
        if (id > 0 && list_) {
            Variant item;
            list_->GetItemDataset(id, item.out());  // stays empty when the list has no such item
            if (!item.empty()) dataset = openedInput(item);
        } else if (const CatalogImage* image = id > 0 ? catalog_->find(id) : imageNamed(name, place)) {
            dataset = image->dataset();
        }
        if (!dataset) return nullptr;
        // The pointer stays valid while other photos are added, because the nodes of a std::map
        // don't move.
        return &found->second.emplace(dataset.get(), map_);
    }

private:
    // The first image with this name that lies at the place, else the last one with this name.
    const CatalogImage* imageNamed(const std::string& name, const std::string& place) const {
        const CatalogImage* lastNamed = nullptr;
        if (!catalog_ || name.empty()) return lastNamed;
        for (const CatalogImage& image : *catalog_) {
            if (!equalNoCase(image.name, name)) continue;
            lastNamed = &image;
            if (!place.empty() && isAt(image, place)) break;
        }
        return lastNamed;
    }

    const SpatialReference map_;
    Ref<IImageCatalog> list_;
    std::optional<CatalogImages> catalog_;
    std::map<std::string, std::optional<SensorView>> views_;
};

Box2 boxOf(std::span<const WKSPointZ> points) {
    Box2 box;
    for (const WKSPointZ& p : points)
        if (std::isfinite(p.x + p.y)) box.add(Coord{p.x, p.y});
    return box;
}

// Moves an outline from a photo to the map. Empty where the photo doesn't show the ground.
Shape onMap(const SensorView& view, const Shape& drawnShape, IRaster* elevation) {
    constexpr double lastTry = 8;  // a height to try for photos that know none
    std::vector<WKSPointZ> pixels, places;
    // The shift turns places counted from the corner of the first pixel into places counted from
    // its centre: 10.5 becomes 10.
    for (const Coord p : drawnShape.points) pixels.push_back({p.x - 0.5, p.y - 0.5, noHeight});
    const auto isSeen = [&] { return std::ranges::all_of(places, [](auto& p) { return std::isfinite(p.x + p.y); }); };
    const auto move = [&](double height) {
        // Each try starts from the pixels again, since toMap() overwrites the points it is given.
        places = pixels;
        for (WKSPointZ& p : places) p.z = height;
        view.toMap(places);
    };
    // The first try leaves the height to the view. The outline counts as seen only if every point
    // reaches the map.
    move(noHeight);
    if (!isSeen()) move(lastTry);
    if (!isSeen()) return {};
    if (elevation) {
        const Ref<ISpatialReference> map = newReference(view.map());
        Box2 area = boxOf(places);
        // The places found so far only tell which part of the elevation to read. Where rays miss
        // that part, the area grows by what they missed, at most four times. An area of 100 by 40
        // is read with 100 more on each side, as 300 by 240.
        for (int round = 0; round < 4; ++round) {
            const double beyond = std::max(area.width(), area.height());
            const auto ground =
                Ground::readArea(elevation, area.grown(beyond, beyond), {}, map.get(), {.unit = view.heightUnit()});
            std::vector<WKSPointZ> met = pixels;
            const Box2 missed = followToGround(met, *ground, [&](std::span<WKSPointZ> rays) { view.toMap(rays); });
            // Taken over for all points or for none, so one outline never mixes points on the
            // ground with points at the assumed height.
            if (std::ranges::all_of(met, [](auto& p) { return std::isfinite(p.x + p.y); })) places = met;
            if (missed.isEmpty()) break;
            area.add(missed);
        }
    }
    // The copy keeps the structure of the outline; its points are replaced one by one, in the same
    // order.
    Shape shape = drawnShape;
    shape.z.clear();
    for (size_t i = 0; i < places.size(); ++i) {
        shape.points[i] = {places[i].x, places[i].y};
        shape.z.push_back(places[i].z);
    }
    return shape;
}

}  // namespace

void projectImageShapes(IUnknown* shapes, IQueryFilter* filter, const Variant& images, IUnknown* elevation,
                        IUnknown* output) {
    if (!queryAs<IFeatureClass>(shapes) || !queryAs<IFeatureClass>(output) || !images.object())
        fail(E_INVALIDARG, "The shapes, the images or the feature class for the results are missing.");
    const Table drawnTable = tableBehind(shapes);
    Table projectedTable = tableBehind(output);
    const TableSchema &drawnSchema = drawnTable.schema(), &projectedSchema = projectedTable.schema();
    const int shape = drawnSchema.find("IShape"), id = drawnSchema.find("ImageID"), name = drawnSchema.find("Name"),
              uri = drawnSchema.find("ImageURI");
    if (id < 0 && name < 0) fail(E_INVALIDARG, "Missing required ishape fields: ImageID or Name");
    if (shape < 0) fail(E_INVALIDARG, "Missing required ishape field: IShape");
    // The views work in the reference of the output, so the results need no further projection.
    Photos photos(images, id >= 0, projectedSchema.reference);
    const Ref<IRaster> ground = elevation ? rasterBehind(Variant(Ref(elevation))) : nullptr;

    const auto valueAt = [](const Row& row, int field) {
        return field < 0 ? Value() : row.values[static_cast<size_t>(field)];
    };
    std::vector<std::string> lostPhotos;  // one for each shape whose photo isn't found
    const auto add = [&](const Row& row) {
        const Value bytes = valueAt(row, shape), image = valueAt(row, id);
        // The outline may be stored as bytes or as text.
        const Blob* const blob = std::get_if<Blob>(&bytes);
        const std::string json = blob ? std::string(blob->begin(), blob->end()) : textOf(bytes);
        Shape outline;
        try {
            outline = shapeFromPlainJson(parseJson(json), ShapeKind::polygon);
        } catch (const Failure&) {
            return;  // an outline that can't be read
        }
        // An ID that is missing or no number becomes -1, and the photo is then looked for by its
        // name.
        const int32_t imageID = isNumber(image) ? static_cast<int32_t>(numberOf(image)) : -1;
        const std::string photo = textOf(valueAt(row, name));
        const SensorView* const view = photos.find(imageID, photo, textOf(valueAt(row, uri)));
        // Noted before the test for an empty outline, and once for each shape: two shapes on the
        // same missing photo count as two.
        if (!view) lostPhotos.push_back(imageID > 0 ? "ImageID " + std::to_string(imageID) : photo);
        if (!view || outline.isEmpty()) return;
        Row feature = projectedTable.newRow();
        feature.shape = onMap(*view, outline, ground.get());
        if (feature.shape.isEmpty()) return;
        // The output may have no room for heights, though they were needed to find the places.
        if (!projectedSchema.hasZ) feature.shape.z.clear();
        // Copies attributes by the names of their fields. Those that the output lacks are dropped.
        for (size_t i = 0; i < drawnSchema.fields.size(); ++i)
            if (const int field = projectedSchema.find(drawnSchema.fields[i].name); field >= 0)
                feature.values[static_cast<size_t>(field)] = row.values[i];
        projectedTable.insert(feature);
    };
    const Query chosenShapes = queryOf(filter, drawnSchema);
    RasterStatusHelper status;
    status.FireStart(drawnTable.count(chosenShapes));
    TableChange change(projectedTable);
    try {
        Row row;
        // The step belongs to the loop and not to add(), so skipped rows move the progress on as
        // well.
        for (Cursor rows = drawnTable.search(chosenShapes); rows.readNext(row); status.FireSteps()) add(row);
    } catch (...) {
        // Shapes inserted before a failure or a cancellation are kept, and the caller still gets
        // the error.
        change.commit();
        throw;
    }
    change.commit();
    if (!lostPhotos.empty())
        status.FireMessage("Shapes on missing photos are left out (" + std::to_string(lostPhotos.size()) +
                           "), such as on " + lostPhotos[0] + ".");
}

}  // namespace vexa

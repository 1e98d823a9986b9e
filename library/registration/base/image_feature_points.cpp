// A point of an image has two places: on the map, and in the image's own coordinates, which follow from the first by the
// image's transform.
#include <vexa/image_points.h>
#include <vexa/xforms.h>

#include "matching/feature_set.h"
#include "pixel/sensor_heights.h"
#include "platform/core/collection.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/grid_geometry.h"
#include "sensor/camera/prepared_camera.h"
#include "xform/through.h"

#include <memory>
#include <tuple>

namespace vexa {
namespace {

// `preparedCells` is 4096 by 4096, the most cells that `PrepareSensorXform` asks for.
constexpr double nan = std::numeric_limits<double>::quiet_NaN(), preparedCells = 16'777'216;

// What is stored with the list of points. The extent and the cell size together define the grid of
// pixels, and `toPixels` and `toMap` work from these alone.
struct ImageFrame {
    int32_t imageID = -1;
    Ref<IEnvelope> extent;
    double cellWidth = 1, cellHeight = 1;

    bool fields(auto& a, auto&) {
        a("ImageID", imageID, {.forms = inStream});
        a("Extent", extent, {.forms = inStream});
        a("CellWidth", cellWidth, {.forms = inStream});
        a("CellHeight", cellHeight, {.forms = inStream});
        int16_t version = 1;  // version of the list that follows
        a("Version", version, {.forms = inStream});
        // The points themselves are left to `Collection`, which stores them after these fields.
        return false;
    }
};

Ref<ISpatialReference> referenceOfShape(IGeometry* shape) {
    Ref<ISpatialReference> reference;
    if (shape) check(shape->get_SpatialReference(reference.out()));
    return reference;
}

// Holds its points either as extracted features in `native_` or as objects in `state.items`, with
// `complete_` telling whether the objects have been made. The extent and cell size give a point's
// place on the map. The transforms, normally set by `Init`, then give its image coordinates and
// its height.
class ImageFeaturePoints final
    : public Object<ImageFeaturePoints, IImageFeatures,
                    Collection<ImageFeaturePoints, IImageFeaturePoints, IImageFeaturePoint, ImageFrame>> {
public:
    static constexpr Guid clsid = classes::ImageFeaturePoints;
    static constexpr auto className = "ImageFeaturePoints";
    static constexpr auto elementName = "ImageFeaturePoint";
    static constexpr auto typeName = "ArrayOfImageFeaturePoint";
    static constexpr Versions versions{-1, -1, -1, -1, -1, 1, 1, 1, 2};

    // Makes a point object for each extracted feature when a caller first asks for one. From then on, the objects
    // replace the features.
    void completeState() {
        if (!native_ || complete_) return;
        complete_ = true;
        for (size_t i = 0; i < native_->features.size(); ++i) {
            const Feature& feature = native_->features[i];
            const auto point = create<IImageFeaturePoint2>(classes::ImageFeaturePoint);
            // A point that the sensor doesn't see only keeps its other place.
            place(feature.column, feature.row, *point);
            // The result of `place` above is dropped on purpose, since a point without a height is
            // still a point. Errors in reading or setting its place are thrown and do end the
            // loop.
            check(point->put_FeaturePointID(feature.id));
            check(point->put_Scale(feature.scale));
            // Features without descriptors leave the signature empty.
            if (native_->descriptorLength > 0)
                check(point->put_Signature(Variant(SafeArray::of(native_->descriptor(i)))));
            state.items.push_back(point);
        }
    }

    HRESULT get_Count(int32_t* count) override {
        // Counts the features directly, so that asking for the number doesn't make an object for
        // each.
        return native_ && !complete_ ? give(count, native_->features.size()) : Collection::get_Count(count);
    }
    PROPERTY(int32_t, ImageID, state.imageID);
    HRESULT get_Extent(IEnvelope** extent) override {
        // Callers get a copy, and `putref_Extent` keeps one. Changing an envelope outside
        // therefore doesn't shift the grid of pixels.
        return guarded([&] { return give(extent, copyOf(state.extent)); });
    }
    HRESULT putref_Extent(IEnvelope* extent) override {
        if (!extent) return E_INVALIDARG;
        return guarded([&] { state.extent = copyOf(Ref(extent)); });
    }
    HRESULT get_CellSize(IPnt** size) override {
        return guarded([&] { return give(size, newPnt(state.cellWidth, state.cellHeight)); });
    }
    HRESULT put_CellSize(IPnt* size) override {
        if (!size) return E_INVALIDARG;
        return std::tie(state.cellWidth, state.cellHeight) = coordsOf(size), S_OK;
    }

    HRESULT ToPixel(IImageFeaturePoint* point, double* column, double* row) override {
        if (!point) return E_INVALIDARG;
        if (!column || !row) return E_POINTER;
        return guarded([&] {
            // The location's coordinates are taken as they are, in the map of the extent. A point
            // in another map must be projected first.
            Coord at = planeOf(locationOf(*point).get());
            toPixels({&at, 1});
            *column = at.x;
            *row = at.y;
        });
    }
    HRESULT SetPixelLocation(double column, double row, IImageFeaturePoint* point) override {
        const auto whole = queryAs<IImageFeaturePoint2>(point);
        if (!whole) return E_INVALIDARG;
        // Without an extent a pixel has no place on the map.
        if (!state.extent) return E_PENDING;
        return guarded([&] { return place(column, row, *whole); });
    }
    HRESULT Project(ISpatialReference* reference) override;

    // Takes over the feature set, which must come from `new`, and deletes the one before. Objects
    // made from earlier features are dropped, and new ones are made on demand. Null leaves an
    // empty list.
    HRESULT putref_NativeFeatures(void* features) override {
        native_.reset(static_cast<FeatureSet*>(features));
        complete_ = false;
        state.items.clear();
        return S_OK;
    }
    // The set stays owned by this object. The pointer is good until `Reset` or the next
    // `putref_NativeFeatures`.
    HRESULT get_NativeFeatures(void** features) override {
        return features ? *features = native_.get(), S_OK : E_POINTER;
    }
    HRESULT QueryPixelSize(int32_t* columns, int32_t* rows) override {
        if (!(state.cellWidth > 0 && state.cellHeight > 0) || !state.extent) return E_PENDING;
        if (!columns || !rows) return E_POINTER;
        return guarded([&] {
            const GridGeometry grid =
                GridGeometry::fitted(boxOf(state.extent.get()), state.cellWidth, state.cellHeight);
            *columns = grid.columns;
            *rows = grid.rows;
        });
    }
    // `coordinates` holds `count` pairs of x and y, which are changed in place. The cast needs
    // `Coord` to be just two doubles in that order.
    HRESULT TransformPixels(int32_t toPixel, int32_t count, double* coordinates) override {
        if (count < 0 || lacksArray(count, coordinates)) return E_INVALIDARG;
        const std::span<Coord> points(reinterpret_cast<Coord*>(coordinates), static_cast<size_t>(count));
        return guarded([&] { toPixel ? toPixels(points) : toMap(points); });
    }
    HRESULT Reset() override {
        return guarded([&] {
            // The objects must be made first, since this needs the features and the transforms
            // that are released next. Afterwards the points keep their image coordinates and
            // heights without them.
            completeState();
            native_.reset();
            imageToMap_ = sensor_ = heights_ = {};
        });
    }
    HRESULT Init(IUnknown* raster) override;
    HRESULT PrepareSensorXform() override;
    HRESULT FinishSensorXform() override {
        // An image without a sensor, or with one that needs no preparation, has nothing to finish.
        const auto prepared = sensor_.query<IRasterXform2>();
        return prepared ? prepared->Finish() : S_OK;
    }
    HRESULT get_ElevationXform(IGeodataXform** xform) override { return give(xform, heights_); }
    // Replaces the transform that `Init` chose, so it must be called after `Init`. An object of
    // another kind leaves none, and points made from then on have no height.
    HRESULT putref_ElevationXform(IUnknown* xform) override { return heights_ = queryAs<IGeodataXform>(xform), S_OK; }
    HRESULT CreateFeaturePoint(IUnknown* mapPoint, IImageFeaturePoint** point) override {
        if (!point) return E_POINTER;
        *point = nullptr;
        const auto given = queryAs<IPoint>(mapPoint);
        if (!given) return E_INVALIDARG;
        return guarded([&] {
            const auto made = create<IImageFeaturePoint2>(classes::ImageFeaturePoint);
            // The new point gets a copy, because `completePoint` changes the height of the
            // location.
            check(made->putref_Location(copyOf(given).get()));
            const HRESULT done = completePoint(*made);
            // Only a complete point is handed over, with its reference. On failure the caller
            // keeps the null set above.
            if (succeeded(done)) *point = Ref<IImageFeaturePoint>(made).detach();
            return done;
        });
    }

private:
    static Ref<IPoint> locationOf(IImageFeaturePoint& point) {
        Ref<IPoint> location;
        check(point.get_Location(location.out()));
        if (!location) fail(E_INVALIDARG, "The point has no place on the map.");
        return location;
    }

    // Whole numbers are the centres of pixels, and rows count down from the upper edge. With a
    // left edge of 100 and cells of 2, x = 101 gives (101 - 100) / 2 - 0.5 = 0, the first column.
    void toPixels(std::span<Coord> points) const {
        const Box2 box = boxOf(state.extent.get());
        for (Coord& p : points)
            p = {(p.x - box.xMin) / state.cellWidth - 0.5, (box.yMax - p.y) / state.cellHeight - 0.5};
    }
    // The reverse of `toPixels`: column 0 gives 100 + 0.5 * 2 = 101 in the same grid.
    void toMap(std::span<Coord> points) const {
        const Box2 box = boxOf(state.extent.get());
        for (Coord& p : points)
            p = {box.xMin + (p.x + 0.5) * state.cellWidth, box.yMax - (p.y + 0.5) * state.cellHeight};
    }

    // Puts a point at a pixel. A location that it already has is changed in place, so others that
    // hold this object see the move. A missing one is made.
    HRESULT place(double column, double row, IImageFeaturePoint2& point) {
        const Ref<ISpatialReference> reference = referenceOfShape(state.extent.get());
        Coord mapPlace{column, row};
        toMap({&mapPlace, 1});
        Ref<IPoint> location;
        check(point.get_Location(location.out()));
        if (!location) {
            location = newPoint(mapPlace, noHeight, reference.get());
            check(point.putref_Location(location.get()));
        }
        // This must come before `completePoint`, which reads the map of the point from its
        // location. The coordinates set next are in this map.
        check(location->putref_SpatialReference(reference.get()));
        check(location->PutCoords(mapPlace.x, mapPlace.y));
        return completePoint(point);
    }

    // Finds the image coordinates of a point, and its height.
    HRESULT completePoint(IImageFeaturePoint2& point) {
        const Ref<IPoint> location = locationOf(point);
        const Ref<ISpatialReference> reference = referenceOfShape(location.get());
        const SpatialReference system = systemOf(reference.get());
        // The location must be able to carry a height before `put_Z` at the end.
        makeZAware(location.get(), nan);
        double z = nan;
        // The image's own coordinates stay the same when an adjustment moves it, whatever sensor it has.
        if (imageToMap_) {
            Coord image = planeOf(location.get());
            // The transform runs from the image to its own map, so the point goes into that map
            // first and then back through it. If either map is unknown, the coordinates are used
            // as they are.
            const Ref<ISpatialReference> own = referenceBehind(*imageToMap_, TransformForward);
            if (own && reference) image = Projection(system, systemOf(own.get())).apply(image);
            moveThrough(*imageToMap_, TransformReverse, {&image, 1});
            check(point.PutImageCoords(image.x, image.y));
        }
        if (const auto heights = heights_.query<IGeodataXform2>(); heights) {
            const Ref<ISpatialReference> own = referenceBehind(*heights_, TransformForward);
            Coord place = planeOf(location.get());
            std::optional<Projection> projection;
            if (own && reference) place = projection.emplace(system, systemOf(own.get())).apply(place);
            if (heights->GetZ(place.x, place.y, &z) != S_OK) z = nan;
            // `z` is in the system of the height transform. The same projection run backwards
            // brings it into that of the point; the place goes along because it is needed for
            // this, and is then dropped.
            if (projection && isHeight(z)) projection->apply({&place, 1}, &z, TransformReverse);
        }
        // An unknown height is stored as NaN, so that no number can be mistaken for one.
        return location->put_Z(isHeight(z) ? z : nan);
    }

    std::unique_ptr<FeatureSet> native_;
    bool complete_ = false;  // whether the elements exist
    Ref<IGeodataXform> imageToMap_, sensor_,
        heights_;  // from the image to the map; the sensor in it; the one for heights
};
REGISTER_CLASS(ImageFeaturePoints);

// Reads everything from the raster before it sets anything, so that a failed query leaves the
// object as it was. The source must be a raster with properties. Heights come from the sensor's
// transform at first.
HRESULT ImageFeaturePoints::Init(IUnknown* source) {
    const auto raster = queryAs<IRaster2>(source);
    const auto props = queryAs<IRasterProps>(source);
    if (!raster || !props) return E_INVALIDARG;
    return guarded([&] {
        Ref<IGeodataXform> xform;
        Ref<IEnvelope> extent;
        Ref<IPnt> cell;
        check(raster->get_GeodataXform(xform.out()));
        check(props->get_Extent(extent.out()));
        check(props->MeanCellSize(cell.out()));
        check(putref_Extent(extent.get()));
        check(put_CellSize(cell.get()));
        sensor_ = heights_ = innerXform(xform.get(), ISensorXform::iid);
        imageToMap_ = xform;
    });
}

// Lets the sensor's transform work out a grid ahead of use. The cells start at the image's size,
// in the sensor's map, and can become coarser twice: to match the elevation raster and to keep the
// number of cells within the limit.
HRESULT ImageFeaturePoints::PrepareSensorXform() {
    const auto rasterXform = sensor_.query<IRasterXform>();
    if (!rasterXform) return S_OK;
    return guarded([&] {
        const Ref<ISpatialReference> sensorReference = referenceBehind(*sensor_, TransformForward);
        const SpatialReference shown = systemOf(referenceOfShape(state.extent.get()).get()),
                               system = systemOf(sensorReference.get());
        double width = state.cellWidth, height = state.cellHeight;
        ProjectCellSize(width, height, shown, system, boxOf(state.extent.get()));
        if (const auto props = elevationOf(sensor_.get()).query<IRasterProps>()) {
            // Cells finer than those of the elevation raster gain nothing.
            Ref<IPnt> cell;
            Ref<ISpatialReference> reference;
            check(props->MeanCellSize(cell.out()));
            auto [demWidth, demHeight] = coordsOf(cell.get());
            check(props->get_SpatialReference(reference.out()));
            // 0.64 is the square of 0.8, so the cells change only if their sides are under about
            // 0.8 of the elevation's. At 10 m elevation cells, an image of 1 m has 1 < 64 and
            // takes 10 m; one of 9 m has 81 and stays.
            if (ProjectCellSize(demWidth, demHeight, systemOf(reference.get()), system) &&
                width * height < demWidth * demHeight * 0.64) {
                width = demWidth;
                height = demHeight;
            }
        }
        Box2 area = boxIn(state.extent.get(), sensorReference.get());
        // The margin covers places just outside the extent too.
        area = area.grown(area.width() * 0.1, area.height() * 0.1);
        const double cells = area.width() / width * (area.height() / height);
        if (cells > preparedCells) {
            // The root spreads the excess over both sides. Four times too many cells give 2, and
            // cells twice as wide and high are a quarter as many.
            const double coarser = std::sqrt(cells / preparedCells);
            width *= coarser;
            height *= coarser;
        }
        check(rasterXform->Prepare(0, width, height, newEnvelope(area, sensorReference.get()).get()));
    });
}

// Moves the points, the extent and the cell size into another map. Image coordinates stay
// untouched, as the pixels don't change.
HRESULT ImageFeaturePoints::Project(ISpatialReference* reference) {
    if (!state.extent) return E_PENDING;
    if (!reference) return E_INVALIDARG;
    return guarded([&] {
        const Ref<ISpatialReference> oldReference = referenceOfShape(state.extent.get());
        if (systemOf(oldReference.get()) == systemOf(reference)) return;
        // Both this and the number of pixels need the old extent, so they come before it is
        // projected.
        completeState();
        int32_t columns = 0, rows = 0;
        check(QueryPixelSize(&columns, &rows));
        for (const Ref<IImageFeaturePoint>& item : state.items) {
            Ref<IPoint> location;
            if (item) check(item->get_Location(location.out()));
            if (!location) continue;
            // The coordinates are taken to be in the old map of the extent, whatever the location
            // says, or has no map at all.
            check(location->putref_SpatialReference(oldReference.get()));
            check(location->Project(reference));
        }
        check(state.extent->Project(reference));
        const Box2 box = boxOf(state.extent.get());  // the number of pixels stays
        // If 1000 columns span 500 units after projecting, a cell is 0.5 wide. Width and height
        // can differ even if they were equal before.
        state.cellWidth = box.width() / columns;
        state.cellHeight = box.height() / rows;
    });
}

}  // namespace
}  // namespace vexa

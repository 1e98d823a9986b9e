/*
 * Holds one sighting of a point: the IDs of image and point, a place, a score and the position in
 * the image. State gathers what is saved and declares it field by field, while the properties read
 * and write the same members. IsSamePoint compares with another tie point through its interface,
 * within a tolerance. ComputeImageCoords derives a missing image position from the location, which
 * therefore has to be set first; a position put before is left alone.
 */
#include <vexa/image_points.h>
#include <vexa/raster_dataset.h>

#include "platform/core/persisted.h"
#include "platform/geometry/objects.h"

#include <cfloat>

namespace vexa {
namespace {

class TiePoint final
    : public Object<TiePoint, ITiePoint3, StreamForm<TiePoint>, VersionForm<TiePoint>, XmlForm<TiePoint>> {
public:
    static constexpr Guid clsid = classes::TiePoint;
    static constexpr auto className = "TiePoint";
    static constexpr Versions versions{-1, -1, -1, -1, -1, 1, 1, 1, 2};

    struct State {
        int32_t pointID = -1, imageID = -1;
        Ref<IPoint> location;
        // DBL_MAX marks an image position that was neither put nor computed yet;
        // ComputeImageCoords tests for it.
        double score = -1, imageX = DBL_MAX, imageY = DBL_MAX;
        int32_t featureID = -1;
        double scale = -1;
        void fields(auto& a) {
            a("PointID", pointID);
            a("ImageID", imageID);
            a("Location", location, {.type = "Point"});
            a("Score", score);
            // This field and those after it are kept in streams alone, from version 2 on; where
            // they are absent, the defaults above have to do.
            a("ImageX", imageX, {.since = 2, .forms = inStream});
            a("ImageY", imageY, {.since = 2, .forms = inStream});
            a("FeaturePointID", featureID, {.since = 2, .forms = inStream});
            a("Scale", scale, {.since = 2, .forms = inStream});
        }
    };
    State state;

    PROPERTY(int32_t, PointID, state.pointID);
    PROPERTY(int32_t, ImageID, state.imageID);
    PROPERTY_OBJECT(IPoint, Location, state.location);
    PROPERTY(double, Score, state.score);
    PROPERTY(double, Tolerance, tolerance_);
    PROPERTY(int32_t, FeaturePointID, state.featureID);
    PROPERTY(double, Scale, state.scale);
    HRESULT PutImageCoords(double x, double y) override { return state.imageX = x, state.imageY = y, S_OK; }
    HRESULT QueryImageCoords(double* x, double* y) override {
        if (!x || !y) return E_POINTER;
        return *x = state.imageX, *y = state.imageY, S_OK;
    }

    HRESULT IsSamePoint(ITiePoint3* other) override {
        if (!other) return S_FALSE;
        return guarded([&] {
            int32_t image = 0, point = 0;
            Ref<IPoint> location;
            check(other->get_ImageID(&image));
            check(other->get_PointID(&point));
            check(other->get_Location(location.out()));
            // The same point in another image is another sighting. Without both places the answer
            // is no as well, even if the IDs agree.
            if (image != state.imageID || !location || !state.location) return S_FALSE;
            Coord here{}, there{};
            check(state.location->QueryCoords(&here.x, &here.y));
            check(location->QueryCoords(&there.x, &there.y));
            const bool close = std::hypot(here.x - there.x, here.y - there.y) <= tolerance_;
            // With a tolerance of 5, an offset of (3, 4) is still close; with the default of 0 the
            // places must coincide. Equal IDs suffice at any distance, but the unset ID -1 doesn't
            // count.
            return close || (point >= 0 && point == state.pointID) ? S_OK : S_FALSE;
        });
    }

    HRESULT ComputeImageCoords(IUnknown* source) override {
        // To have a position computed again, put DBL_MAX first.
        if (state.imageX < DBL_MAX && state.imageY < DBL_MAX) return S_FALSE;
        return guarded([&] {
            auto raster = queryAs<IRaster>(source);
            // A raster is used as it is; a dataset is read through its default raster.
            if (const auto dataset = raster ? Ref<IRasterDataset>() : queryAs<IRasterDataset>(source))
                check(dataset->CreateDefaultRaster(raster.out()));
            if (!raster) fail(E_INVALIDARG, "Image coordinates are found in rasters and their datasets alone.");
            const auto image = create<IImageFeatures>(classes::ImageFeaturePoints);
            check(image->Init(raster.get()));
            Ref<IImageFeaturePoint> point;
            check(image->CreateFeaturePoint(state.location.get(), point.out()));
            Ref<IPoint> place;
            double z = 0, found = 0;
            check(point->get_Location(place.out()));
            check(state.location->get_Z(&z));
            check(place->get_Z(&found));
            // Put this way round, the test takes NaN for a missing height too. A height above
            // -9999 is kept.
            if (!(z > -9999)) check(state.location->put_Z(found));
            check(point.query<IImageFeaturePoint2>()->QueryImageCoords(&state.imageX, &state.imageY));
        });
    }

private:
    // Lies outside of State, so it isn't saved with the point.
    double tolerance_ = 0;
};
REGISTER_CLASS(TiePoint);

}  // namespace
}  // namespace vexa

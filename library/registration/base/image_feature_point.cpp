/*
 * Keeps one point of an image: its place on the map, its signature, its image coordinates, a
 * number and a scale. `State::fields` describes the stored form, with the version from which a
 * field exists and the forms that have it, while the properties give access to the same state.
 */
#include <vexa/image_points.h>

#include "platform/core/persisted.h"
#include "registration/base/stored_place.h"

#include <cfloat>

namespace vexa {
namespace {

class ImageFeaturePoint final : public Object<ImageFeaturePoint, IImageFeaturePoint2, StreamForm<ImageFeaturePoint>,
                                              VersionForm<ImageFeaturePoint>, XmlForm<ImageFeaturePoint>> {
public:
    static constexpr Guid clsid = classes::ImageFeaturePoint;
    static constexpr auto className = "ImageFeaturePoint";
    static constexpr Versions versions{-1, -1, -1, -1, -1, 1, 1, 1, 2};
    static constexpr Versions textVersions = Versions::from(5);

    struct State {
        Ref<IPoint> location;
        Variant signature;
        // DBL_MAX stays until `PutImageCoords` or a stored value replaces it. `QueryImageCoords`
        // hands it out with S_OK, so success doesn't mean that the coordinates are known.
        double imageX = DBL_MAX, imageY = DBL_MAX;
        int32_t id = 0;
        double scale = 0;
        // The order of these calls is the order in the stream, so moving one makes stored points
        // unreadable.
        void fields(auto& a) {
            placeFields(a, location, a.stream);
            a("Signature", signature, {.forms = inStream});
            a("ImageX", imageX, {.since = 2, .forms = inStream});
            a("ImageY", imageY, {.since = 2, .forms = inStream});
            a("FeaturePointID", id, {.since = 2, .forms = inStream});
            a("Scale", scale, {.since = 2, .forms = inStream});
        }
    };
    State state;

    PROPERTY_OBJECT(IPoint, Location, state.location);
    PROPERTY(VARIANT, Signature, state.signature);
    HRESULT QueryImageCoords(double* x, double* y) override {
        if (!x || !y) return E_POINTER;
        return *x = state.imageX, *y = state.imageY, S_OK;
    }
    HRESULT PutImageCoords(double x, double y) override { return state.imageX = x, state.imageY = y, S_OK; }
    PROPERTY(int32_t, FeaturePointID, state.id);
    PROPERTY(double, Scale, state.scale);
};
REGISTER_CLASS(ImageFeaturePoint);

}  // namespace
}  // namespace vexa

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
        double imageX = DBL_MAX, imageY = DBL_MAX;
        int32_t id = 0;
        double scale = 0;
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

    HRESULT get_Location(IPoint** location) override { return give(location, state.location); }
    HRESULT putref_Location(IPoint* location) override { return state.location = Ref(location), S_OK; }
    HRESULT get_Signature(VARIANT* signature) override { return give(signature, state.signature); }
    HRESULT put_Signature(VARIANT signature) override {
        return guarded([&] { state.signature = Variant(signature); });
    }
    HRESULT QueryImageCoords(double* x, double* y) override {
        if (!x || !y) return E_POINTER;
        return *x = state.imageX, *y = state.imageY, S_OK;
    }
    HRESULT PutImageCoords(double x, double y) override { return state.imageX = x, state.imageY = y, S_OK; }
    HRESULT get_FeaturePointID(int32_t* id) override { return give(id, state.id); }
    HRESULT put_FeaturePointID(int32_t id) override { return state.id = id, S_OK; }
    HRESULT get_Scale(double* scale) override { return give(scale, state.scale); }
    HRESULT put_Scale(double scale) override { return state.scale = scale, S_OK; }
};
REGISTER_CLASS(ImageFeaturePoint);

}  // namespace
}  // namespace vexa

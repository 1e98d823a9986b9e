// DistortionXform: a DistortionModel as a transform of its own, between the raw image and the one without distortion.
#include <vexa/camera.h>

#include "sensor/camera/distortion_model.h"
#include "xform/xform_class.h"

namespace vexa {
namespace {

// Only the reference and the parameters are fields. The model follows from the parameters, and
// check builds it anew from them, or makes it the identity when there are none.
struct DistortionState : XformState {
    Ref<IPropertySet> parameters;  // the last ones that were valid
    DistortionModel model;

    void fields(auto& a) {
        a("SpatialReference", reference, {.type = "SpatialReference"});
        a("DistortionProperties", parameters, {.type = "PropertySet"});
    }
    void check() { model = parameters ? DistortionModel(parameters.get()) : DistortionModel(); }
};

class DistortionXform final : public XformClass<DistortionXform, IDistortionXform, NamedXform<DistortionXform>> {
public:
    static constexpr Guid clsid = classes::DistortionXform;
    static constexpr auto className = "DistortionXform";
    static constexpr Versions versions = Versions::from(10);
    using VersionWord = int32_t;
    using State = DistortionState;
    State state;

    HRESULT putref_SpatialReference(ISpatialReference*) override { return E_NOTIMPL; }
    HRESULT put_DistortionProperties(IPropertySet* parameters) override {
        return guarded([&] {
            // The model becomes the identity first and stays so if the new parameters are refused,
            // while state.parameters keeps the last valid ones.
            state.model = {};
            // Null or invalid parameters raise an error here, before state.parameters is touched.
            // Null therefore can't be used to clear them.
            const DistortionModel model(parameters);
            state.parameters = copyOf(Ref(parameters));
            state.model = model;
        });
    }
    HRESULT get_DistortionProperties(IPropertySet** parameters) override {
        if (!parameters) return E_POINTER;
        *parameters = nullptr;
        // Until valid parameters have been set or loaded there is nothing to give, and the
        // caller's pointer is already null.
        if (!state.parameters) return E_INVALIDARG;
        return guarded([&] { return give(parameters, copyOf(state.parameters)); });
    }

    // Forward removes the distortion and any other direction puts it back. The points are changed
    // in place.
    void move(vexaTransformDirection direction, std::span<Coord> points) const {
        for (Coord& p : points)
            p = direction == TransformForward ? state.model.undistorted(p) : state.model.distorted(p);
    }

private:
    bool isIdentity() override { return state.model.isIdentity(); }
};
REGISTER_CLASS(DistortionXform);

}  // namespace
}  // namespace vexa

// Wraps a geodata transform as a transformation of points with heights, for geometries.
#include "xform/forwarding_xform.h"
#include "xform/xform_class.h"

namespace vexa {
namespace {

// Keeps the one wrapped transform in the same list that other forwarding transforms use, but
// presents it as a single field.
struct AdapterState : MembersState {
    void fields(auto& a) {
        // The field passes through a local, and the list is rebuilt from it. So whatever the
        // visitor leaves there becomes the only member, and a null leaves the list empty.
        Ref<IGeodataXform> inner = members.empty() ? nullptr : members.front();
        a("GeodataXform", inner, {.type = "GeodataXform"});
        members.clear();
        if (inner) members.push_back(inner);
    }
};

class Transform3DXform final : public Object<Transform3DXform, ForwardingXform<Transform3DXform, ITransform3DXform>,
                                             ITransformation3D, StoredXform<Transform3DXform>> {
public:
    static constexpr Guid clsid = classes::Transform3DXform;
    static constexpr auto className = "Transform3DXform";
    static constexpr Versions versions = Versions::from(6);
    using State = AdapterState;
    State state;

    HRESULT putref_GeodataXform(IGeodataXform* xform) override {
        // This test comes before the list is cleared, so a refused call keeps the former
        // transform.
        if (sameObject(xform, innerObject())) return E_INVALIDARG;
        state.members.clear();
        if (xform) state.members.push_back(Ref(xform));
        return S_OK;
    }
    HRESULT get_GeodataXform(IGeodataXform** xform) override {
        return give(xform, state.members.empty() ? Ref<IGeodataXform>() : state.members.front());
    }
    HRESULT TransformPoints3D(vexaTransformDirection direction, int32_t count, const WKSPointZ* from,
                              WKSPointZ* to) override {
        if (count < 0 || lacksArray(count, from, to)) return E_INVALIDARG;
        // Transform3D works in place, so the points are copied to the target first. Equal pointers
        // mean that the caller wants just that, and a count of 0 ends with S_OK without a call.
        if (from != to) std::copy_n(from, count, to);
        return count ? Transform3D(direction, count, to) : S_OK;
    }

private:
    HRESULT whenEmpty() override { return E_PENDING; }
};
REGISTER_CLASS(Transform3DXform);

}  // namespace
}  // namespace vexa

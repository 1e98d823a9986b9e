// The identity transform, for images that already have map coordinates.
#include <vexa/xforms.h>

#include "xform/xform_class.h"

namespace vexa {
namespace {

// Leaves coordinates and cell sizes untouched in both directions, so what a call can change is the
// reference that an object carries: extents and points receive the one kept in the state.
class IdentityXform final : public XformClass<IdentityXform, IIdentityXform> {
public:
    static constexpr Guid clsid = classes::IdentityXform;
    static constexpr auto className = "IdentityXform";
    static constexpr Versions versions{-1, -1, -1, 2};
    using VersionWord = int32_t;
    struct State : XformState {
        void fields(auto& a) { a("SpatialReference", reference, {.since = 2, .type = "SpatialReference"}); }
    };
    State state;

    HRESULT Transform(vexaTransformDirection, int32_t, WKSPoint*) override { return S_OK; }
    HRESULT TransformCellsize(vexaTransformDirection, double*, double*, IEnvelope*) override { return S_OK; }
    // Replaces whatever reference the extent had, unlike TransformPoints; a null extent counts as
    // nothing to do.
    HRESULT TransformExtent(vexaTransformDirection, IEnvelope* extent) override {
        return extent ? extent->putref_SpatialReference(state.reference.get()) : S_OK;
    }
    // Sets the reference of points that have none.
    HRESULT TransformPoints(vexaTransformDirection, IPointCollection* points) override {
        return guarded([&] {
            const auto shape = queryAs<IGeometry>(points);
            // Without a known reference in the state, the points keep what they have.
            if (!shape || !systemOf(state.reference.get()).isKnown()) return;
            Ref<ISpatialReference> own;
            check(shape->get_SpatialReference(own.out()));
            // An unknown reference counts as none. A known one stays, because the coordinates
            // aren't projected to match another.
            if (!own || own.query<IUnknownCoordinateSystem>())
                check(shape->putref_SpatialReference(state.reference.get()));
        });
    }

private:
    bool isIdentity() override { return true; }
};
REGISTER_CLASS(IdentityXform);

}  // namespace
}  // namespace vexa

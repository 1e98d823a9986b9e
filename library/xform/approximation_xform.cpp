// Speeds up a costly transform: its reverse direction is interpolated on a grid.
#include "pixel/sensor_heights.h"
#include "xform/approximated_xform.h"
#include "xform/forwarding_xform.h"
#include "xform/xform_class.h"

namespace vexa {
namespace {

// `members` has one transform or none here, and the empty case is handled throughout.
struct ApproximationXformState : MembersState {
    ApproximationState approximation;
    std::string name;  // not stored

    // The inner transform holds the elevation settings. They are stored here as well, for inner transforms that don't
    // store them.
    void fields(auto& a) {
        Ref<ISpatialReference> reference;
        Ref<IGeodataXform> innerXform = members.empty() ? nullptr : members.front();
        // When writing, the reference is taken from the inner transform. When reading, the stored
        // one is read to keep the order of the fields and isn't passed on.
        if (innerXform && !a.reading) vexa::check(innerXform->get_SpatialReference(reference.out()));
        a("SpatialReference", reference, {.type = "SpatialReference"});
        a("GeodataXform", innerXform, {.type = "GeodataXform"});
        members.clear();
        if (innerXform) members.push_back(innerXform);
        approximation.fields(a);

        // Must follow the reading of the inner transform, so that the heights start from the
        // sensor model just read. Without one they start from the defaults.
        const auto sensor = innerXform.template query<ISensorXform>();
        HeightSettings heights = sensor ? HeightSettings::of(*sensor) : HeightSettings();
        bool correctGeoid = heights.correctsGeoid != VARIANT_FALSE;
        a("ConstantZ", heights.constantZ);
        a("ZFactor", heights.factor);
        a("ZOffset", heights.offset);
        a("CorrectGeoid", as<int16_t>(correctGeoid));
        a("RequireDEM", as<int16_t>(requireDem));
        // Writing ends here. When reading, the values go into the sensor model, if there is one to
        // take them.
        if (!a.reading || !sensor) return;
        heights.correctsGeoid = correctGeoid ? VARIANT_TRUE : VARIANT_FALSE;
        heights.giveTo(*sensor);
    }
    void check() const { approximation.check(); }
};

// Passes its work on to one inner transform, with a grid for the reverse direction. Points come in
// through movePoints() and go to moveNearly(), which interpolates or calls moveExactly(). That one
// names ForwardingXform::movePoints explicitly, since a plain call would reach the override here
// and never end.
class ApproximationXform final
    : public Object<ApproximationXform, ForwardingXform<ApproximationXform, IApproximationXform>,
                    ApproximatedXform<ApproximationXform>, NamedXform<ApproximationXform>,
                    StoredXform<ApproximationXform>, IPersistProperties> {
public:
    static constexpr Guid clsid = classes::ApproximationXform;
    static constexpr auto className = "ApproximationXform";
    static constexpr Versions versions{-1, -1, -1, 1};
    using VersionWord = int32_t;
    using State = ApproximationXformState;
    State state;

    HRESULT putref_GeodataXform(IGeodataXform* xform) override {
        return guarded([&] {
            // Setting the same transform again keeps the grid.
            if (!state.members.empty() && sameObject(xform, state.members.front().get())) return;
            if (sameObject(xform, innerObject())) fail(E_INVALIDARG, "A transform can't stand for itself.");
            VARIANT_BOOL require = VARIANT_FALSE;
            // Read before the members are cleared, so a failure here leaves the previous transform
            // in place. A transform that isn't a sensor model needs no elevation.
            if (const auto sensor = queryAs<ISensorXform>(xform)) check(sensor->get_RequireDEM(&require));
            state.requireDem = require != VARIANT_FALSE;
            state.members.clear();
            // Null is accepted and leaves this transform empty, which makes Prepare answer
            // E_PENDING.
            if (xform) state.members.push_back(Ref(xform));
            changed();
        });
    }
    HRESULT get_GeodataXform(IGeodataXform** xform) override {
        return give(xform, state.members.empty() ? Ref<IGeodataXform>() : state.members.front());
    }

    // If the inner transform has no limits, the domain is the extent for which the transform will be used.
    HRESULT get_Domains(IGeometryCollection** domains) override {
        const HRESULT result = ForwardingXform::get_Domains(domains);
        // Limits that the inner transform reports take precedence; an identity gets no domain made
        // up for it.
        if (failed(result) || *domains || isIdentity()) return result;
        return guarded([&] {
            // No extent was given, so there is nothing to report and `domains` stays null.
            if (fullExtent_.isEmpty()) return S_FALSE;
            const Ref<ISpatialReference> reference = referenceBehind(*state.members.front(), TransformForward);
            const auto made = create<IGeometryCollection>(classes::GeometryBag);
            check(made->AddGeometry(newGeometry(polygonOf(fullExtent_), reference.get()).get()));
            setReference(made.get(), reference.get());
            return give(domains, made);
        });
    }
    HRESULT put_FullExtent(IEnvelope* extent) override {
        // Remembered here for get_Domains, and also passed on to the inner transform.
        fullExtent_ = boxOf(extent);
        return ForwardingXform::put_FullExtent(extent);
    }
    HRESULT Prepare(int32_t domain, double cellWidth, double cellHeight, IEnvelope* extent) override {
        if (state.members.empty()) return E_PENDING;
        // The inner transform is prepared first, because building the grid already sends points
        // through it.
        const HRESULT result = ForwardingXform::Prepare(domain, cellWidth, cellHeight, extent);
        if (failed(result)) return result;
        return guarded([&] {
            if (!isIdentity()) prepareGrid(cellWidth, cellHeight, extent);
        });
    }

    // These two hide the inherited Save and Load for streams, which have other parameters; the
    // using-declarations below bring those back.
    HRESULT Save(IPropertySet* properties) override { return eachStored(properties, &IPersistProperties::Save); }
    HRESULT Load(IPropertySet* properties) override { return eachStored(properties, &IPersistProperties::Load); }
    using StreamForm<ApproximationXform>::Save;
    using StreamForm<ApproximationXform>::Load;

    // A grid made from the previous state would give the old positions.
    void afterStateChange() { changed(); }
    void changed() override { dropGrid(); }
    void moveExactly(vexaTransformDirection direction, std::span<Coord> points) {
        ForwardingXform::movePoints(direction, points);
    }

private:
    // Kept outside `state`, so fields() doesn't store it.
    Box2 fullExtent_;  // the extent for which the transform will be used

    HRESULT whenEmpty() override { return E_PENDING; }
    void movePoints(vexaTransformDirection direction, std::span<Coord> points) override {
        moveNearly(direction, points);
    }
};
REGISTER_CLASS(ApproximationXform);

}  // namespace
}  // namespace vexa

/*
 * Puts spatial references behind COM interfaces: one class holds a reference's state and a factory
 * makes such objects from codes, texts, files or nothing. The factory's creation calls all pass
 * through newReference, which derives resolution and tolerance in the system's own units before
 * the object is handed out. In the other direction, systemOf and referenceOf unwrap an interface
 * pointer back to plain values, on which comparing, projecting and transforming work. Objects made
 * here share no state with each other, since state is copied on the way in and out.
 */
#include "platform/com/activation.h"
#include "platform/core/persisted.h"
#include "platform/geometry/horizon.h"
#include "platform/geometry/reference_questions.h"

namespace vexa {
namespace {

// Whether the system can be restored from its codes alone. This isn't possible for a text with its own datum shift, or
// with a code that isn't in the registries.
bool isDefinedByCode(const SpatialReference& system) {
    // Without a code, only the unknown system can be restored, because reading a zero code with an
    // empty text gives a default system.
    if (system.code() == 0) return !system.isKnown();
    try {
        // Comparing the rebuilt system catches a text that carries a registry code but differs
        // from the registry's definition; that one must be saved as text.
        return SpatialReference::fromCode(system.code(), system.verticalCode()) == system;
    } catch (const Failure&) {
        return false;
    }
}

// One class for all kinds of spatial references. It answers only the interfaces of its kind.
class SpatialReferenceObject final
    : public Object<SpatialReferenceObject, ISpatialReference, IUnknownCoordinateSystem, IGeographicCoordinateSystem,
                    IProjectedCoordinateSystem, ISpatialReferenceRange, PersistedInText<SpatialReferenceObject>> {
public:
    static constexpr Guid clsid = classes::SpatialReference;
    static constexpr auto className = "SpatialReference";
    static constexpr Versions versions{1};

    struct State : ReferenceState {
        // Serves both saving and loading. The locals are filled from the current system first; a
        // writing archive stores them, while a reading one overwrites them, and the system is then
        // rebuilt from them. For a plain 4326 the text stays empty and the code alone is stored.
        void fields(auto& a) {
            std::string text = isDefinedByCode(system) ? std::string() : system.text();
            int32_t code = system.code(), vertical = system.verticalCode();
            a("Code", code);
            a("VerticalCode", vertical);
            a("Text", text);
            a("XMin", domain.xMin);
            a("YMin", domain.yMin);
            a("XMax", domain.xMax);
            a("YMax", domain.yMax);
            a("Resolution", resolution);
            a("Tolerance", tolerance);
            a("LeftLongitude", leftLongitude);
            if constexpr (std::remove_cvref_t<decltype(a)>::reading) {
                // The text goes first: it is only written when the codes can't reproduce the
                // system, so preferring the code here would lose what makes it different.
                if (!text.empty()) system = SpatialReference::fromText(text);
                else if (code != 0) system = SpatialReference::fromCode(code, vertical);
                else system = {};
            }
        }
    };
    State state;

    HRESULT get_Name(BSTR* name) override { return give(name, state.system.name()); }
    HRESULT get_FactoryCode(int32_t* code) override { return give(code, state.system.code()); }
    HRESULT get_VerticalCode(int32_t* code) override { return give(code, state.system.verticalCode()); }
    HRESULT put_VerticalCode(int32_t code) override {
        return guarded([&] { state.system = state.system.withVertical(code); });
    }
    HRESULT ExportToText(BSTR* text) override {
        return guarded([&] { return give(text, state.system.prjText()); });
    }
    HRESULT get_UnitFactor(double* factor) override { return give(factor, state.system.unitFactor()); }
    HRESULT get_ZUnitFactor(double* factor) override { return give(factor, state.system.verticalUnitFactor()); }
    HRESULT GetDomain(double* xMin, double* xMax, double* yMin, double* yMax) override {
        // All pointers are checked before the first write, so a failed call leaves every output
        // untouched.
        if (!xMin || !xMax || !yMin || !yMax) return E_POINTER;
        if (state.domain.isEmpty()) return E_PENDING;
        *xMin = state.domain.xMin;
        *xMax = state.domain.xMax;
        *yMin = state.domain.yMin;
        *yMax = state.domain.yMax;
        return S_OK;
    }
    HRESULT SetDomain(double xMin, double xMax, double yMin, double yMax) override {
        // The negated comparisons also reject NaN, which a plain xMin >= xMax would let through.
        // Equal bounds are refused too.
        if (!(xMin < xMax) || !(yMin < yMax)) return E_INVALIDARG;
        // The box takes both minimums first, unlike the parameters, which go axis by axis.
        state.domain = {xMin, yMin, xMax, yMax};
        return S_OK;
    }
    HRESULT get_Resolution(double* resolution) override { return give(resolution, state.resolution); }
    HRESULT put_Resolution(double resolution) override { return takePositive(resolution, state.resolution); }
    HRESULT get_Tolerance(double* tolerance) override { return give(tolerance, state.tolerance); }
    HRESULT put_Tolerance(double tolerance) override { return takePositive(tolerance, state.tolerance); }
    HRESULT get_LeftLongitude(double* longitude) override { return give(longitude, state.leftLongitude); }
    HRESULT put_LeftLongitude(double longitude) override {
        // Written so that NaN fails as well; -360 and 360 themselves are accepted.
        if (!(std::fabs(longitude) <= 360)) return E_INVALIDARG;
        state.leftLongitude = longitude;
        return S_OK;
    }
    HRESULT IsSame(ISpatialReference* other, VARIANT_BOOL* same) override {
        // Compares the systems only: domain, resolution, tolerance and left longitude play no
        // part. A null or local reference counts as the unknown system.
        return guarded([&] { return give(same, state.system.sameAs(systemOf(other))); });
    }

    HRESULT get_SemiMajorAxis(double* metres) override { return give(metres, state.system.semiMajorAxis()); }
    HRESULT get_Flattening(double* flattening) override {
        return give(flattening, state.system.ellipsoid().flattening);
    }
    HRESULT get_PrimeMeridian(double* degrees) override {
        return guarded([&] { return give(degrees, state.system.primeMeridian()); });
    }
    HRESULT get_GeographicCoordinateSystem(ISpatialReference** reference) override {
        // Built from the bare system, so the result gets its own default resolution and tolerance
        // in angular units instead of this object's values.
        return guarded([&] { return give(reference, newReference(state.system.geographic())); });
    }

    HRESULT get_AreaOfUse(IEnvelope** area) override {
        return guarded([&] {
            std::optional<Box2> box = state.system.areaOfUse();
            if (!box) return give(area, Ref<IEnvelope>());
            // An area across the 180th meridian has its east edge below its west edge. Adding a
            // turn makes it a proper box: 170 to -170 becomes 170 to 190, 20 degrees wide.
            if (box->xMax < box->xMin) box->xMax += 360;
            return give(area, newEnvelope(*box, newReference(SpatialReference::fromCode(4326)).get()));
        });
    }
    // Gives the x range of one full turn in the system's units, or S_FALSE with the outputs
    // untouched if the system has none.
    HRESULT GetTurn(double* left, double* right) override {
        if (!left || !right) return E_POINTER;
        return guarded([&] {
            const auto turn = turnOf(state.system);
            if (!turn) return S_FALSE;
            // Turns the left longitude from degrees into a share of the turn, so units other than
            // degrees work. With a turn of -180 to 180, a left longitude of -180 shifts nothing,
            // and 0 shifts by 180, giving 0 to 360. Projected systems are not shifted.
            const double shift =
                state.system.isGeographic() ? (state.leftLongitude + 180) / 360 * (turn->second - turn->first) : 0;
            *left = turn->first + shift;
            *right = turn->second + shift;
            return S_OK;
        });
    }

protected:
    // The class inherits the interfaces of all kinds, so the ones that don't fit the current
    // system are held back here. Callers can thus tell the kind by asking for an interface. A new
    // kind-specific interface needs its own condition, or every reference will answer it.
    void* answer(const Guid& id) override {
        if ((id == IUnknownCoordinateSystem::iid && state.system.isKnown()) ||
            (id == IGeographicCoordinateSystem::iid && !state.system.isGeographic()) ||
            (id == IProjectedCoordinateSystem::iid && !state.system.isProjected()))
            return nullptr;
        return Object::answer(id);
    }

private:
    static HRESULT takePositive(double value, double& target) {
        // Refuses zero, negative values and NaN, and leaves the target as it was.
        if (!(value > 0)) return E_INVALIDARG;
        target = value;
        return S_OK;
    }
};
REGISTER_CLASS(SpatialReferenceObject);

class SpatialReferenceFactory final : public Object<SpatialReferenceFactory, ISpatialReferenceFactory> {
public:
    static constexpr Guid clsid = classes::SpatialReferenceFactory;
    static constexpr auto className = "SpatialReferenceFactory";

    HRESULT CreateFromCode(int32_t code, ISpatialReference** reference) override {
        return make([&] { return SpatialReference::fromCode(code); }, reference);
    }
    HRESULT CreateFromText(BSTR text, ISpatialReference** reference) override {
        return make([&] { return SpatialReference::fromText(bstrToUtf8(text)); }, reference);
    }
    HRESULT CreateFromPrjFile(BSTR path, ISpatialReference** reference) override {
        return make([&] { return SpatialReference::fromPrjFile(bstrToUtf8(path)); }, reference);
    }
    HRESULT CreateUnknown(ISpatialReference** reference) override {
        return make([] { return SpatialReference(); }, reference);
    }
    HRESULT ValidateTransformation(ISpatialReference* from, ISpatialReference* to) override {
        // The projection is built only to see whether that succeeds, and is dropped at once.
        return guarded([&] { Projection(systemOf(from), systemOf(to)); });
    }
    HRESULT FindTransformation(ISpatialReference* from, ISpatialReference* to, IEnvelope* area,
                               IDatumTransformation** transformation) override {
        return guarded(transformation, [&] {
            const Ref<ISpatialReference> degrees = newReference(SpatialReference::fromCode(4326));
            return give(transformation, newTransformation(DatumTransformation::findBest(systemOf(from), systemOf(to),
                                                                                        boxIn(area, degrees.get()))));
        });
    }
    HRESULT CreateTransformation(int32_t code, IDatumTransformation** transformation) override {
        return guarded([&] { return give(transformation, newTransformation(DatumTransformation::fromCode(code))); });
    }
    HRESULT get_DefaultTransformations(IGeoTransformationOperationSet** set) override {
        return guarded([&] {
            // Created on the first call and then handed to every caller, whichever factory they
            // use, so a change made to the set by one is seen by all.
            static const auto shared = create<IGeoTransformationOperationSet>(classes::TransformationSet);
            return give(set, shared);
        });
    }
    HRESULT ProjectCellSize(IEnvelope* extent, ISpatialReference* to, double* width, double* height) override {
        if (!extent || !to || !width || !height) return E_POINTER;
        // The qualifier is needed because this method hides the free function of the same name.
        return guarded([&] { return vexa::ProjectCellSize(extent, to, *width, *height) ? S_OK : S_FALSE; });
    }

private:
    // Takes a callable rather than a finished system so that text conversion, parsing and lookup
    // run inside guarded, where their failures are handled.
    template<class Make> HRESULT make(Make&& system, ISpatialReference** reference) {
        return guarded(reference, [&] { return give(reference, newReference(system())); });
    }
};
REGISTER_CLASS(SpatialReferenceFactory);

}  // namespace

// Returns a copy of the state, so changing it doesn't affect the object. Null gives a default
// state, but a non-null reference of another implementation fails instead of passing for unknown.
ReferenceState referenceOf(ISpatialReference* reference) {
    if (const Ref<SpatialReferenceObject> behind = implementation<SpatialReferenceObject>(reference))
        return behind->state;
    if (reference) fail(E_INVALIDARG, "The spatial reference is of another kind than can be used here.");
    return {};
}
SpatialReference systemOf(ISpatialReference* reference) {
    // Local systems have to be caught first, since referenceOf would fail on their class.
    return queryAs<ILocalCoordinateSystem>(reference) ? SpatialReference() : referenceOf(reference).system;
}
Ref<ISpatialReference> newReference(const ReferenceState& state) {
    const Ref<SpatialReferenceObject> made = make<SpatialReferenceObject>();
    // Assigns just the base part, which holds all the data; State only adds the persistence.
    // Domain, resolution and tolerance are therefore carried over as given, not derived again.
    static_cast<ReferenceState&>(made->state) = state;
    return made;
}
Ref<ISpatialReference> newReference(const SpatialReference& system) { return newReference(ReferenceState(system)); }

ReferenceState::ReferenceState(SpatialReference of) : system(std::move(of)) {
    // Metres per unit. For angular units the factor is in radians, so the semi-major axis turns it
    // into a length along the equator: one degree is about 0.0174533 * 6378137 = 111319 metres.
    // The defaults are lengths in metres, and dividing makes 0.001 m about 0.000000009 degrees, or
    // 0.00328 in a system in feet. It reads the member, as the parameter has been moved from.
    const double metres = system.unitFactor() * (system.isGeographic() ? system.semiMajorAxis() : 1);
    resolution /= metres;
    tolerance /= metres;
}

}  // namespace vexa

// RPCXform: satellite images with rational polynomial coefficients (RPC), as a transform for hosts.
#include <vexa/satellite.h>
#include <vexa/statistics.h>
#include <vexa/xforms.h>

#include "platform/com/activation.h"
#include "platform/raster_core/stored_raster.h"
#include "sensor/satellite/scene_ground.h"
#include "xform/control_points.h"
#include "xform/rpc_model.h"
#include "xform/xform_class.h"

namespace vexa {
namespace {

// The codes for horizontal and vertical parts of the reference. They serve twice: as the default
// of a new state, and as the only system that DefineFromControlPoints accepts from ground points
// that carry a reference.
constexpr int32_t degrees = 4326, aboveEllipsoid = SpatialReference::ellipsoidalHeights;

// Holds the exact model and, beside it, a flat approximation from image to ground. `forward` is
// null until a model is defined, and again after a fit that didn't succeed, so code that uses it
// must check it first.
struct RpcState : SensorState {
    RpcModel model;
    Ref<IGeodataXform> forward;

    // Streams don't store the reference, so a state begins with the usual one: degrees, and heights above the
    // ellipsoid.
    RpcState() { reference = newReference(SpatialReference::fromCode(degrees, aboveEllipsoid)); }
    // One list of fields serves reading and writing in both forms. "RPC" and "ForwardXform" appear
    // twice because their place differs: before the height settings in streams, behind them in
    // text. Streams depend on this order, so a new field can't simply be put in between.
    void fields(auto& a) {
        a("SpatialReference", reference, {.forms = inText, .type = "SpatialReference"});
        a("RPC", model.values, {.forms = inStream});
        a("ForwardXform", forward, {.forms = inStream, .shared = true});
        a("ConstantZ", constantZ);
        a("ZFactor", zFactor);
        a("ZOffset", zOffset);
        a("CorrectGeoid", as<int16_t>(correctGeoid));
        a("RequireDEM", as<int16_t>(requireDem));
        a("RPC", model.values, {.forms = inText});
        // A writer leaves out a missing approximation, but a reader must always ask for it, since
        // `forward` is still null at that moment.
        if (a.reading || forward) a("ForwardXform", forward, {.forms = inText, .shared = true, .type = "GeodataXform"});
        // The 2 is the version since which the ground field exists, as `firstVersion` is in
        // ScannerState::heightFields.
        groundField(a, dem, 2);
    }
};

class RPCXform final : public SensorXformClass<RPCXform, IRPCXform2, IGeodataXformInit, IPersistProperties> {
public:
    static constexpr Guid clsid = classes::RPCXform;
    static constexpr auto className = "RPCXform";
    static constexpr Versions versions{-1, -1, 1, 1, 1, 2};
    using VersionWord = int32_t;
    using State = RpcState;
    State state;

    // Applies the exact model in place. A direction other than TransformForward counts as reverse
    // here, which is why Transform3D refuses unknown directions beforehand.
    void move(vexaTransformDirection direction, std::span<WKSPointZ> points) const {
        if (direction == TransformForward) state.model.toMap(points);
        else state.model.toImage(points);
    }
    // Drops the cached domains, so that the next get_Domains computes them from the new model.
    void afterStateChange() { state.domains = nullptr; }

    // The order of the checks decides the answer: an empty call returns S_FALSE even if the model
    // has no coefficients, and E_PENDING comes before the check of the direction.
    HRESULT Transform3D(vexaTransformDirection direction, int32_t count, WKSPointZ* points) override {
        if (isIdentity()) return S_OK;
        if (!points || count == 0) return S_FALSE;
        if (!state.model.isSet()) return E_PENDING;
        if (direction != TransformForward && direction != TransformReverse) return E_INVALIDARG;
        return SensorXform::Transform3D(direction, count, points);
    }
    // Takes geographic references only; null ends in E_INVALIDARG too. Load doesn't pass through
    // this check, because it calls `place` directly.
    HRESULT putref_SpatialReference(ISpatialReference* reference) override {
        return guarded([&] {
            if (!systemOf(reference).isGeographic())
                fail(E_INVALIDARG, "The reference is projected, but rational polynomials lead to degrees.");
            place(reference);
        });
    }
    // The domains are computed at the first request and kept until afterStateChange. Without
    // coefficients nothing is computed and `state.domains` stays null.
    HRESULT get_Domains(IGeometryCollection** domains) override {
        return guarded([&] {
            if (!state.domains && state.model.isSet())
                state.domains = groundOfScene(*this, state.model.imageSize(), state.reference.get());
            return give(domains, state.domains);
        });
    }

    HRESULT get_ForwardXform(IGeodataXform** xform) override { return give(xform, state.forward); }
    // Replaces the approximation alone; the coefficients stay as they are. After a null, forward
    // moves without a DEM answer E_PENDING until a new approximation is set or defined.
    HRESULT putref_ForwardXform(IGeodataXform* xform) override {
        return state.forward = Ref(xform), afterStateChange(), S_OK;
    }
    HRESULT put_Coefficients(VARIANT coefficients) override {
        return guarded([&] {
            // The type must match exactly, so an array of 90 floats is refused as well. It is
            // tested first because the data is read as doubles below.
            const SAFEARRAY* array = coefficients.vt == (VT_ARRAY | VT_R8) ? arrayOf(coefficients) : nullptr;
            if (!array || countOf(coefficients) != state.model.values.size())
                fail(E_INVALIDARG, "The rational polynomials aren't an array of 90 doubles.");
            return PutCoefficients(static_cast<const double*>(array->data));
        });
    }
    HRESULT get_Coefficients(VARIANT* coefficients) override {
        if (!coefficients) return E_POINTER;
        return guarded([&] {
            *coefficients = Variant(std::vector<double>(state.model.values.begin(), state.model.values.end())).detach();
        });
    }
    // The length can't be checked here: the caller must pass at least 90 doubles.
    HRESULT PutCoefficients(const double* coefficients) override {
        if (!coefficients) return E_INVALIDARG;
        return guarded([&] {
            RpcModel model;
            std::copy_n(coefficients, model.values.size(), model.values.begin());
            define(model);
        });
    }
    // The caller's buffer must have room for 90 doubles.
    HRESULT QueryCoefficients(double* coefficients) override {
        if (!coefficients) return E_INVALIDARG;
        std::ranges::copy(state.model.values, coefficients);
        return S_OK;
    }
    HRESULT DefineForwardXform(IEnvelope* extent) override {
        return guarded([&] {
            Ref<IGeodataXform> simpler;
            const HRESULT result =
                create<IRasterXformHelper2>(classes::RasterXformHelper)->ApproximateAffine(this, extent, simpler.out());
            // Anything but S_OK, also a success code such as S_FALSE, keeps the previous
            // approximation.
            if (result == S_OK) state.forward = simpler;
            return result;
        });
    }

    // Here `from` has the ground points with their heights and `to` the image points, so the model
    // is fitted from ground to image.
    HRESULT DefineFromControlPoints(IPointCollection* from, IPointCollection* to) override {
        if (!from || !to) return E_POINTER;
        return guarded([&] {
            // Points without a known reference pass unchecked and are taken as degrees with
            // ellipsoidal heights.
            if (const auto given = knownReferenceOf(from)) {
                const SpatialReference system = systemOf(given.get());
                if (system.code() != degrees || system.verticalCode() != aboveEllipsoid)
                    fail(E_FAIL, "The ground points aren't in degrees of WGS 84, with heights above its ellipsoid.");
            }
            define(RpcModel::fit(highPointsOf(from), pointsOf(to)));
            // Must follow `define`, since it reads the height of the new model. Flat points then
            // get the height at which the approximation was fitted.
            return put_ConstantZ(state.model.height());
        });
    }
    // Two boxes don't determine the influence of heights.
    HRESULT DefineFromEnvelopes(IEnvelope*, IEnvelope*) override { return E_NOTIMPL; }
    HRESULT Init(IRasterDataset*) override { return E_NOTIMPL; }

    HRESULT Save(IPropertySet* properties) override {
        if (!properties) return E_INVALIDARG;
        return properties->SetProperty(Bstr("SpatialReference"), Variant(state.reference));
    }
    HRESULT Load(IPropertySet* properties) override {
        if (!properties) return E_INVALIDARG;
        return guarded([&] {
            // A value that isn't an object is skipped and still gives S_OK. An object that is null
            // clears the reference.
            const Variant value = property(properties, "SpatialReference");
            if (value.type() != VT_UNKNOWN) return;
            place(value.object<ISpatialReference>().get());
            // Loading changes the caller's set: the property is removed once it was used, if the
            // set supports removal.
            if (const auto more = queryAs<IPropertySet2>(properties))
                check(more->RemoveProperty(Bstr("SpatialReference")));
        });
    }
    using StreamForm<RPCXform>::Save;
    using StreamForm<RPCXform>::Load;

protected:
    // Forward moves without a DEM take the approximation; reverse moves and those with a DEM need
    // the exact model.
    HRESULT movePoints(vexaTransformDirection direction, std::span<Coord> points) override {
        if (direction == TransformForward && !state.applyDem) {
            if (!state.forward) fail(E_PENDING, "The model has no coefficients yet.");
            // The cast relies on Coord and WKSPoint having the same layout, and the points are
            // changed in place.
            return state.forward->Transform(direction, static_cast<int32_t>(points.size()),
                                            reinterpret_cast<WKSPoint*>(points.data()));
        }
        if (!state.model.isSet()) fail(E_PENDING, "The model has no coefficients yet.");
        return SensorXform::movePoints(direction, points);
    }

private:
    // Both transforms lead to the same ground, so the approximation must get the reference too. It
    // may be shared with hosts, which then see the change.
    void place(ISpatialReference* reference) {
        check(SensorXform::putref_SpatialReference(reference));
        if (state.forward) check(state.forward->putref_SpatialReference(reference));
    }
    // Takes a model, and fits a cubic polynomial to it over the middle of the scene at its mean height, as a simple
    // approximation.
    void define(const RpcModel& model) {
        // The factors 0.4 * n - 1 give -0.6, -0.2, 0.2 and 0.6 of the scale around the offset.
        // With offset 12 and scale 0.055 the longitudes run from 11.967 to 12.033. The 16 points
        // are more than the 10 terms of a cubic polynomial in two variables.
        std::vector<WKSPointZ> ground;
        for (int column = 1; column <= 4; ++column)
            for (int row = 1; row <= 4; ++row)
                ground.push_back({model.values[3] + model.values[8] * (0.4 * column - 1),
                                  model.values[2] + model.values[7] * (0.4 * row - 1), model.height()});
        // `toImage` overwrites its input, so it works on a copy, and equal positions in both lists
        // remain pairs.
        std::vector<WKSPointZ> image = ground;
        model.toImage(image);
        const auto flat = [](const std::vector<WKSPointZ>& points) {
            std::vector<Coord> coords;
            for (const WKSPointZ& p : points) coords.push_back({p.x, p.y});
            return newPoints(coords);
        };
        const auto polynomial = create<IPolynomialXform>(classes::PolynomialXform);
        // The ground points were chosen and the image points computed, but the polynomial is
        // fitted the other way, from image to ground.
        const bool fitted = polynomial->DefineFromControlPoints(flat(image).get(), flat(ground).get(), 3) == S_OK;
        if (fitted) check(polynomial->putref_SpatialReference(state.reference.get()));
        // The state changes only after the steps that can raise an error, so a failure above
        // leaves the old model and its approximation together.
        state.model = model;
        state.forward = fitted ? Ref<IGeodataXform>(polynomial) : nullptr;
        afterStateChange();
    }
};
REGISTER_CLASS(RPCXform);

}  // namespace
}  // namespace vexa

/*
 * Implements two COM objects for planar transformations, affine and projective, over the value
 * types and fits of planar.h. The defining methods replace or extend a persistent state that holds
 * the forward direction alone; TransformPointsFF inverts it on request, once for a whole array.
 * The projective object also keeps the residuals of its fit, so its error queries need a preceding
 * DefineFromControlPoints or a stored state with residuals.
 */
#include "platform/core/persisted.h"
#include "platform/geometry/basic_transformation.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/planar.h"

#include <numbers>

namespace vexa {
namespace {

// Views the caller's array without copying it, which relies on the same layout of both point
// types. Callers reject a negative count first, as the cast would turn it into a huge size.
std::span<const Coord> coords(int32_t count, const WKSPoint* points) {
    return {reinterpret_cast<const Coord*>(points), static_cast<size_t>(count)};
}

template<class Transform>
HRESULT transformAll(const Transform& transform, int32_t count, const WKSPoint* from, WKSPoint* to) {
    for (int32_t i = 0; i < count; ++i) {
        // Both coordinates are computed before the target is written, so `from` and `to` may be
        // the same array.
        const Coord p = transform({from[i].x, from[i].y});
        to[i] = {p.x, p.y};
    }
    return S_OK;
}

class PlanarAffine final
    : public Object<PlanarAffine, BasicTransformation<IPlanarAffine>, PersistedInText<PlanarAffine>> {
public:
    static constexpr Guid clsid = classes::PlanarAffine;
    static constexpr auto className = "PlanarAffine";
    static constexpr Versions versions{1};
    struct State {
        std::array<double, 6> six{1, 0, 0, 0, 1, 0};
        void fields(auto& a) { a("Coefficients", six); }
    };
    State state;

    HRESULT TransformPointsFF(vexaTransformDirection direction, int32_t count, const WKSPoint* from,
                              WKSPoint* to) override {
        if (count < 0 || lacksArray(count, from, to)) return E_INVALIDARG;
        return guarded([&] {
            // Inverting raises E_FAIL for a singular matrix, such as after Scale(0, 1), before any
            // point is written.
            return transformAll(direction == TransformForward ? affine() : affine().inverse(), count, from, to);
        });
    }
    HRESULT SetCoefficients(const double* six) override {
        if (!six) return E_POINTER;
        std::copy_n(six, 6, state.six.begin());
        return S_OK;
    }
    HRESULT DefineFromControlPoints(int32_t count, const WKSPoint* from, const WKSPoint* to) override {
        if (count < 0 || !from || !to) return E_INVALIDARG;
        // When the fit fails, set isn't reached and the old coefficients remain.
        return guarded([&] { set(fitAffine(coords(count, from), coords(count, to))); });
    }
    HRESULT DefineFromEnvelopes(IEnvelope* from, IEnvelope* to) override {
        if (!from || !to) return E_POINTER;
        return guarded([&] {
            const Box2 source = boxOf(from), target = boxOf(to);
            // Written as negations, so that a width or height that is not-a-number is rejected,
            // too.
            if (!(source.width() > 0) || !(source.height() > 0) || target.isEmpty())
                fail(E_INVALIDARG, "An envelope without an area settles no transformation.");
            set(Affine::between(source, target));
        });
    }
    // Move, Scale and Rotate act on the results of what is there already, so their order matters:
    // Scale(2, 2) and then Move(10, 0) takes x = 1 to 12, the reverse order takes it to 22.
    HRESULT Move(double dx, double dy) override { return add({1, 0, dx, 0, 1, dy}); }
    HRESULT Scale(double x, double y) override { return add({x, 0, 0, 0, y, 0}); }
    // The centre is the origin of the target coordinates. Affine::turn expects degrees.
    HRESULT Rotate(double radians) override { return add(Affine::turn({0, 0}, radians * 180 / std::numbers::pi)); }
    HRESULT GetCoefficients(double* six) override {
        if (!six) return E_POINTER;
        std::copy(state.six.begin(), state.six.end(), six);
        return S_OK;
    }
    // The direction of the transformed x axis, as (1, 0) leads to (a, d) apart from the shift: for
    // a quarter turn, a = 0 and d = 1 give pi / 2.
    HRESULT get_Rotation(double* radians) override { return give(radians, std::atan2(state.six[3], state.six[0])); }

private:
    Affine affine() const {
        return {state.six[0], state.six[1], state.six[2], state.six[3], state.six[4], state.six[5]};
    }
    void set(const Affine& t) { state.six = {t.a, t.b, t.c, t.d, t.e, t.f}; }
    HRESULT add(const Affine& next) { return set(next.after(affine())), S_OK; }
};
REGISTER_CLASS(PlanarAffine);

class PlanarProjective final
    : public Object<PlanarProjective, BasicTransformation<IPlanarProjective>, PersistedInText<PlanarProjective>> {
public:
    static constexpr Guid clsid = classes::PlanarProjective;
    static constexpr auto className = "PlanarProjective";
    static constexpr Versions versions{1};
    struct State {
        Projective forward;
        std::vector<double> residuals, reverseResiduals;  // at the control points of the fit
        // The parameters alone don't tell the side of the horizon on which the ground lies. Streams have no place for it:
        // there it stands in the signs of the first residuals, as distances have none. Other readers take no notice.
        void fields(auto& a) {
            std::vector<double> forwardDistances = residuals, reverseDistances = reverseResiduals;
            // The sign of the first forward residual says that a side is stored, that of the first
            // reverse residual says which: side -1 with residuals 0.5 and 0.25 is written as -0.5
            // and -0.25. Only the copies are changed, so saving leaves the object's own residuals
            // positive.
            if (a.stream && !a.reading && forward.side != 0 && !forwardDistances.empty()) {
                forwardDistances[0] = -forwardDistances[0];
                reverseDistances[0] = std::copysign(reverseDistances[0], forward.side);
            }
            a("Parameters", forward.p);
            a("Residuals", forwardDistances);
            a("ReverseResiduals", reverseDistances);
            a("Side", forward.side, {.forms = inText});
            if (!a.reading) return;
            // signbit also recognizes -0.0, which is written when the first residual is 0; a
            // comparison with 0 would miss it.
            if (a.stream && !forwardDistances.empty() && !reverseDistances.empty() &&
                std::signbit(forwardDistances[0])) {
                forward.side = std::copysign(1, reverseDistances[0]);
                forwardDistances[0] = -forwardDistances[0];
                reverseDistances[0] = std::abs(reverseDistances[0]);
            }
            residuals = std::move(forwardDistances);
            reverseResiduals = std::move(reverseDistances);
        }
        void check() const {
            // Both lists must be equally long, since GetResidual checks its index against the
            // forward one only. The negated comparison also catches a side that is not-a-number.
            if (residuals.size() != reverseResiduals.size() || !(std::abs(forward.side) <= 1))
                fail(E_FAIL, "The stored transformation is damaged.");
        }
    };
    State state;

    HRESULT TransformPointsFF(vexaTransformDirection direction, int32_t count, const WKSPoint* from,
                              WKSPoint* to) override {
        if (count < 0 || lacksArray(count, from, to)) return E_INVALIDARG;
        return guarded([&] { return transformAll(transformFor(direction), count, from, to); });
    }
    HRESULT DefineFromControlPoints(int32_t count, const WKSPoint* from, const WKSPoint* to) override {
        if (count < 0 || !from || !to) return E_INVALIDARG;
        return guarded([&] {
            // Collected in a fresh state and moved at the end, so that a failing fit or inverse
            // leaves the old transformation together with its residuals. Reverse residuals are
            // distances in the plane of `from`.
            State fresh{.forward = fitProjective(coords(count, from), coords(count, to))};
            fresh.residuals = residualsOf(fresh.forward, coords(count, from), coords(count, to));
            fresh.reverseResiduals = residualsOf(fresh.forward.inverse(), coords(count, to), coords(count, from));
            state = std::move(fresh);
        });
    }
    HRESULT GetRMSError(double* forward, double* reverse) override {
        if (state.residuals.empty()) return E_PENDING;
        const HRESULT first = give(forward, rootMeanSquare(state.residuals));
        return failed(first) ? first : give(reverse, rootMeanSquare(state.reverseResiduals));
    }
    HRESULT GetResidual(int32_t index, double* forward, double* reverse) override {
        if (index < 0 || static_cast<size_t>(index) >= state.residuals.size()) return E_INVALIDARG;
        const HRESULT first = give(forward, state.residuals[static_cast<size_t>(index)]);
        return failed(first) ? first : give(reverse, state.reverseResiduals[static_cast<size_t>(index)]);
    }
    HRESULT GetParameters(vexaTransformDirection direction, double* eight) override {
        if (!eight) return E_POINTER;
        return guarded([&] { std::ranges::copy(transformFor(direction).p, eight); });
    }
    HRESULT SetParameters(vexaTransformDirection direction, const double* eight) override {
        if (!eight) return E_POINTER;
        return guarded([&] {
            Projective given;
            std::copy_n(eight, 8, given.p.begin());
            // Reverse parameters are inverted first, as the state holds the forward direction.
            // Assigning a whole state also drops the residuals of an earlier fit, which wouldn't
            // belong to these parameters.
            state = {.forward = direction == TransformForward ? given : given.inverse()};
            state.forward.side = 0;
        });
    }

private:
    Projective transformFor(vexaTransformDirection direction) const {
        return direction == TransformForward ? state.forward : state.forward.inverse();
    }
};
REGISTER_CLASS(PlanarProjective);

}  // namespace
}  // namespace vexa

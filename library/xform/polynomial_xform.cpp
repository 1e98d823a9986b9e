// The usual transform of a georeferenced image: polynomials in both directions, fitted to control points or given by
// coefficients.
#include <vexa/xforms.h>

#include "xform/control_points.h"
#include "xform/poly2.h"
#include "xform/xform_class.h"

namespace vexa {
namespace {

// The coefficients of one direction as they are stored, in plain x and y.
struct Coefficients {
    // One value for each term, or empty if the direction has no polynomial. A shift is listed with
    // three terms as well: dx, 1, 0 and dy, 0, 1.
    std::vector<double> x, y;
    Coefficients() = default;
    explicit Coefficients(const std::optional<Poly2>& poly) {
        if (!poly) return;
        // The lists have no place for an origin, so the polynomial is brought to (0, 0) first.
        // Copying the coefficients as they are would move the image.
        const Poly2 plain = poly->fromZero();
        const auto terms = static_cast<ptrdiff_t>(Poly2::terms(plain.order));
        x.assign(plain.x.begin(), plain.x.begin() + terms);
        y.assign(plain.y.begin(), plain.y.begin() + terms);
    }
    // Gives nothing if the number of values doesn't fit the order or one isn't finite, and the
    // callers then take the direction as missing. The order must have passed `isOrder` before: a
    // fourth order would ask for 15 values, more than the arrays of Poly2 hold.
    std::optional<Poly2> poly(int order) const {
        if (x.size() != Poly2::terms(order) || y.size() != x.size()) return {};
        Poly2 result{order, {}, {}, {}};
        std::copy(x.begin(), x.end(), result.x.begin());
        std::copy(y.begin(), y.end(), result.y.begin());
        return result.isFinite() ? std::optional(result) : std::nullopt;
    }
};

// What a PolynomialXform knows and stores. It starts as the identity in both directions. After
// `fit` or `complete` at least one direction has a polynomial; the other may be empty from the
// second order on, so users of `polynomial` have to test it. The points are those behind the
// current fit, and are empty if the coefficients were given directly or edited.
struct PolynomialState : XformState {
    int32_t order = 1;
    std::optional<Poly2> forward = Poly2(), reverse = Poly2();
    ControlPoints points;

    const std::optional<Poly2>& polynomial(vexaTransformDirection direction) const {
        return direction == TransformForward ? forward : reverse;
    }
    std::optional<Poly2>& polynomial(vexaTransformDirection direction) {
        return direction == TransformForward ? forward : reverse;
    }

    // From the second order on each direction is fitted by itself, and one of them is enough.
    void fit() {
        // Turns a failed fit into an empty result, so that the other direction still gets its
        // chance.
        const auto fitted = [this](const ControlPoints& pairs) -> std::optional<Poly2> {
            try {
                return Poly2::fit(order, pairs.from, pairs.to);
            } catch (const Failure&) {
                return {};
            }
        };
        // Up to the first order the reverse is computed from the forward fit, so going there and
        // back returns to the same point. Two separate fits would differ by the residuals. A
        // failure isn't caught here, as without the forward polynomial there would be no reverse
        // either.
        if (order <= 1) {
            forward = Poly2::fit(order, points.from, points.to);
            reverse = forward->inverse();
            return;
        }
        forward = fitted(points);
        reverse = fitted(points.inReverse());
        if (!forward && !reverse)
            fail(E_FAIL, "The control points don't settle a polynomial: they lie too much alike.");
    }
    // Moves the points of one side with the current polynomial and compares them with the other
    // side. In reverse, the target points are the ones that are moved.
    Residuals residuals(vexaTransformDirection direction) const {
        const auto& from = direction == TransformForward ? points.from : points.to;
        const auto& to = direction == TransformForward ? points.to : points.from;
        std::vector<Coord> moved = from;
        // Without a polynomial the moved points become NaN, one for each control point, so that
        // the lists keep the length that the stream writes.
        if (const auto& poly = polynomial(direction)) poly->apply(moved);
        else moved.assign(moved.size(), {NAN, NAN});
        return Residuals::fromDifferences(moved, to);
    }

    // The same code writes and reads, depending on the archive. The order has to come before the
    // coefficients, as it determines how many there are. The name belongs to the stored form from
    // version 2 on.
    void fields(auto& a) {
        using Form = std::remove_cvref_t<decltype(a)>;
        a("SpatialReference", reference, {.type = "SpatialReference"});
        a("PolynomialOrder", order);
        if constexpr (Form::stream) streamFields(a);
        else if constexpr (Form::text) textFields(a);
        a("Name", name, {.since = 2});
    }

private:
    void streamFields(auto& a) {
        constexpr bool reading = std::remove_cvref_t<decltype(a)>::reading;
        // Has to come first, as the number of terms and the sizes below are derived from the
        // order.
        if (!Poly2::isOrder(order)) fail(E_FAIL, "The stored polynomials are damaged.");
        Coefficients forwardCoefficients(forward), reverseCoefficients(reverse);
        Residuals residualsOfBoth[2];
        // Residuals are computed for writing. On reading these objects just receive the stored
        // values.
        if (!reading && points.size()) {
            residualsOfBoth[0] = residuals(TransformForward);
            residualsOfBoth[1] = residuals(TransformReverse);
        }
        // On writing these are the true numbers; on reading they are overwritten by the stored
        // ones and then checked. An order of 2, for example, must come with 6 terms. The flags say
        // which of the blocks below follow.
        auto terms = static_cast<int32_t>(Poly2::terms(order)), count = static_cast<int32_t>(points.size());
        int32_t hasForward = forward.has_value(), hasReverse = reverse.has_value(), hasPoints = count > 0;
        a("", terms);
        a("", count);
        for (Residuals& one : residualsOfBoth) a("", one.rms);
        a("", hasForward);
        a("", hasReverse);
        a("", hasPoints);
        if (terms != static_cast<int32_t>(Poly2::terms(order)) || count < 0)
            fail(E_FAIL, "The stored polynomials are damaged.");
        // The lists carry no length of their own here: it comes from `terms` or `count`, which
        // therefore have to be read and checked before.
        const auto addValues = [&](auto& values, int32_t length) { a("", counted(values, length)); };
        if (hasPoints) {
            addValues(points.from, count);
            addValues(points.to, count);
        }
        if (hasForward) {
            addValues(forwardCoefficients.x, terms);
            addValues(forwardCoefficients.y, terms);
        }
        if (hasReverse) {
            addValues(reverseCoefficients.x, terms);
            addValues(reverseCoefficients.y, terms);
        }
        // These have to be read even though nothing uses them afterwards, as the stream would
        // otherwise stand at the wrong place for the name. `residuals` computes them anew when
        // asked.
        if (hasPoints)
            for (Residuals& one : residualsOfBoth) {
                addValues(one.x, count);
                addValues(one.y, count);
                addValues(one.distance, count);
            }
        if constexpr (reading) settle(forwardCoefficients, reverseCoefficients);
    }
    void textFields(auto& a) {
        constexpr bool reading = std::remove_cvref_t<decltype(a)>::reading;
        Coefficients forwardCoefficients, reverseCoefficients;
        // Whether the control points are stored; otherwise the coefficients are.
        const bool byPoints = points.size() && !a.option("_NOCPT");
        // With control points the text holds no coefficients, since the reader can fit again. The
        // option _NOCPT asks for coefficients in spite of the points.
        if (!reading && !byPoints) {
            forwardCoefficients = Coefficients(forward);
            reverseCoefficients = Coefficients(reverse);
        }
        // On writing an empty list is left out; on reading each name is asked for.
        const auto listed = [&](const char* name, auto& values) {
            if (reading || !values.empty()) a(name, values);
        };
        // Points from before must not mix with the stored ones, or `settle` would fit to them
        // instead of taking the coefficients.
        if (reading) points = {};
        if (reading || byPoints) {
            listed("SourceGCPs", points.from);
            listed("TargetGCPs", points.to);
        }
        listed("CoeffX", forwardCoefficients.x);
        listed("CoeffY", forwardCoefficients.y);
        listed("InverseCoeffX", reverseCoefficients.x);
        listed("InverseCoeffY", reverseCoefficients.y);
        if constexpr (reading) {
            // The two lists are stored apart, so their lengths can differ, but a fit needs them in
            // pairs.
            if (points.from.size() != points.to.size()) fail(E_FAIL, "The stored control points are damaged.");
            settle(forwardCoefficients, reverseCoefficients);
        }
    }
    // If the points are there, the polynomials are fitted again, as the stored coefficients have lost digits.
    void settle(const Coefficients& there, const Coefficients& back) {
        if (!Poly2::isOrder(order)) fail(E_FAIL, "There are no polynomials of this order.");
        // An order of 2 is fitted again from 6 points on; with 5 or fewer, the stored coefficients
        // count.
        if (points.size() >= Poly2::leastPoints(order)) return fit();
        forward = there.poly(order);
        reverse = back.poly(order);
        complete();
    }

public:
    // Up to the first order, one direction is the inverse of the other.
    void complete() {
        // If one direction is there, both are afterwards. An inverse that doesn't exist raises an
        // error. From the second order on a missing direction stays missing, as the inverse of
        // such a polynomial is in general no polynomial.
        if (order <= 1 && forward && !reverse) reverse = forward->inverse();
        if (order <= 1 && reverse && !forward) forward = reverse->inverse();
        if (!forward && !reverse) fail(E_FAIL, "The polynomials have no coefficients.");
    }
};

// The public methods check their pointers and do the rest within `guarded`. A new definition is
// built in a copy of the state and moved in at the end, so that one that fails leaves the
// transform as it was. S_FALSE reports that a direction has no polynomial, that there are no
// control points, or that an edit doesn't suit the order.
class PolynomialXform final
    : public XformClass<PolynomialXform, IPolynomialXform, NamedXform<PolynomialXform>, IGeodataXformInit> {
public:
    static constexpr Guid clsid = classes::PolynomialXform;
    static constexpr auto className = "PolynomialXform";
    static constexpr Versions versions{-1, -1, 1, 1, 1, 2};
    using VersionWord = int32_t;
    using State = PolynomialState;
    State state;

    HRESULT DefineFromControlPoints(IPointCollection* from, IPointCollection* to, int32_t order) override {
        if (!from || !to) return E_POINTER;
        return guarded([&] {
            // The order is checked before `define`, which derives the number of points needed from
            // it.
            if (!Poly2::isOrder(order)) fail(E_INVALIDARG, "There are no polynomials of this order.");
            define(ControlPoints::of(from, to), order, to);
        });
    }
    HRESULT DefineFromControlPoints(IPointCollection* from, IPointCollection* to) override {
        return DefineFromControlPoints(from, to, 1);
    }
    HRESULT Init(IRasterDataset*) override { return E_NOTIMPL; }
    // The two boxes are turned into control points for a fit of the first order. `to` is passed on
    // as the target, whose spatial reference `define` takes over.
    HRESULT DefineFromEnvelopes(IEnvelope* from, IEnvelope* to) override {
        if (!from || !to) return E_INVALIDARG;
        return guarded([&] { define(ControlPoints::of(boxOf(from), boxOf(to)), 1, to); });
    }
    HRESULT DefineFromCoefficients(const VARIANT* forward, const VARIANT* reverse, int32_t order) override {
        if (!forward && !reverse) return E_POINTER;
        return guarded([&] {
            if (!Poly2::isOrder(order)) fail(E_INVALIDARG, "There are no polynomials of this order.");
            const auto given = [order](const VARIANT* table) -> std::optional<Poly2> {
                // A null pointer or a variant without an array counts as a direction that wasn't
                // given, which isn't an error yet.
                if (!table || !arrayOf(*table)) return {};
                // For the second order, the table needs 6 rows and 2 columns. A value that isn't
                // finite makes `poly` return nothing, so the direction then counts as missing.
                const auto columns = columnsOf(*table);
                if (columns.size() != 2 || columns[0].size() != Poly2::terms(order))
                    fail(E_INVALIDARG, "Coefficients need a row for each term and the columns x and y.");
                Coefficients all;
                all.x = columns[0];
                all.y = columns[1];
                return all.poly(order);
            };
            // The copy keeps the name and the spatial reference.
            State newState = state;
            newState.order = order;
            // The old points have to go: they don't belong to the new coefficients, and a stored
            // transform would be fitted to them again when it is read.
            newState.points = {};
            newState.forward = given(forward);
            newState.reverse = given(reverse);
            if (!newState.forward && !newState.reverse) fail(E_INVALIDARG, "There are no coefficients.");
            // Up to the first order one direction is enough, as `complete` inverts it. Above that
            // there is no such way to the other one.
            if (order > 1 && !(newState.forward && newState.reverse))
                fail(E_INVALIDARG, "From the second order on both ways need their coefficients.");
            newState.complete();
            state = std::move(newState);
        });
    }

    HRESULT GetControlPoints(IPointCollection** from, IPointCollection** to) override {
        // One of the two may be null if the caller wants just the other.
        if (!from && !to) return E_POINTER;
        return give(from, to, state.points);
    }
    HRESULT get_Order(int32_t* order) override { return give(order, state.order); }
    // Gives a table with the columns x and y and a row for each term, in plain coordinates without
    // the origin of the fit. The caller owns the array afterwards.
    HRESULT GetCoefficients(vexaTransformDirection direction, VARIANT* coefficients) override {
        if (!coefficients) return E_POINTER;
        if (!state.polynomial(direction)) return S_FALSE;
        return guarded([&] {
            const Coefficients all(state.polynomial(direction));
            *coefficients = tableOf({all.x, all.y}).detach();
        });
    }
    // Computed from the current points and polynomials at each call. After an edit or a definition
    // by coefficients there are no points, and the result is S_FALSE.
    HRESULT GetResiduals(vexaTransformDirection direction, VARIANT* residuals) override {
        if (!residuals) return E_POINTER;
        if (!state.points.size()) return S_FALSE;
        return guarded([&] { *residuals = state.residuals(direction).table().detach(); });
    }
    HRESULT GetRMSError(vexaTransformDirection direction, double* error) override {
        if (!error) return E_POINTER;
        if (!state.points.size()) return S_FALSE;
        return guarded([&] { return give(error, state.residuals(direction).rms); });
    }
    // Compares the two collections with each other as they are, point by point, without moving
    // them through the polynomials. The direction just decides which of them is compared against
    // which.
    HRESULT ComputeResiduals(IPointCollection* a, IPointCollection* b, vexaTransformDirection direction,
                             VARIANT* residuals, double* error) override {
        if (!a || !b || !residuals || !error) return E_POINTER;
        return guarded([&] {
            const ControlPoints pairs = ControlPoints::of(a, b);
            const Residuals between = direction == TransformForward ? Residuals::fromDifferences(pairs.from, pairs.to)
                                                                    : Residuals::fromDifferences(pairs.to, pairs.from);
            *error = between.rms;
            *residuals = between.table().detach();
        });
    }

    HRESULT Rotate(vexaTransformDirection direction, IPoint* pivot, double degrees) override {
        return guarded([&] {
            // Without a pivot the turn is about (0, 0).
            Coord centre;
            if (pivot) check(pivot->QueryCoords(&centre.x, &centre.y));
            return edit(direction, Affine::turn(centre, degrees));
        });
    }
    HRESULT Move(vexaTransformDirection direction, double dx, double dy) override {
        return guarded([&] { return edit(direction, {1, 0, dx, 0, 1, dy}); });
    }
    HRESULT Scale(vexaTransformDirection direction, double x, double y) override {
        return guarded([&] { return edit(direction, {x, 0, 0, 0, y, 0}); });
    }

    HRESULT TransformExtent(vexaTransformDirection direction, IEnvelope* extent) override {
        // Answers before the base class gets to the extent, which so stays as it was. A null
        // extent is left to the base class.
        if (extent && !state.polynomial(direction)) return S_FALSE;
        return BasicXform::TransformExtent(direction, extent);
    }

private:
    void define(ControlPoints points, int32_t order, IUnknown* target) {
        // Too few points get an error code of their own here; `Poly2::fit` would report the same
        // case as a plain E_FAIL.
        if (points.size() < Poly2::leastPoints(order))
            fail(E_TOO_FEW_POINTS,
                 "This order needs at least " + std::to_string(Poly2::leastPoints(order)) + " control points.");
        // `fit` may replace one direction before it fails on the other, so it works on a copy.
        State fresh = state;
        fresh.order = order;
        fresh.points = std::move(points);
        fresh.fit();
        // A target without a known reference leaves the previous one in place.
        if (const auto reference = knownReferenceOf(target)) fresh.reference = reference;
        state = std::move(fresh);
    }
    // Appends an affine edit. A pure translation becomes a polynomial of the first order. The control points are dropped,
    // as a new fit to them would undo the edit.
    HRESULT edit(vexaTransformDirection direction, const Affine& change) {
        std::optional<Poly2>& poly = state.polynomial(direction);
        // An edit of a second or third order isn't supported, and without a polynomial there is
        // nothing to edit. Nothing has been changed at this point.
        if (!poly || state.order > 1) return S_FALSE;
        // Forward, the change follows the polynomial; in reverse it comes before, so it acts in
        // target coordinates both times. Scaling by 2 turns a forward x + 5 into 2x + 10, and a
        // reverse x - 5 into 2x - 5.
        const Affine now = poly->affine();
        poly = Poly2::of(direction == TransformForward ? change.after(now) : now.after(change));
        // A shift applies just its constant terms, so a turn or a scale would be lost in it. The
        // other direction is converted too, so that both have the order of the state.
        if (state.order == Poly2::shift) {
            state.order = 1;
            if (auto& other = state.polynomial(against(direction))) other = Poly2::of(other->affine());
        }
        poly->order = state.order;
        state.points = {};
        return S_OK;
    }
    // Polynomials up to the first order are affine and map straight lines to straight lines.
    // Higher orders bend them.
    bool keepsLines() override { return state.order <= 1; }
    // Moves the points in place. If the direction has no polynomial, they stay untouched and the
    // result is S_FALSE.
    HRESULT movePoints(vexaTransformDirection direction, std::span<Coord> points) override {
        const std::optional<Poly2>& poly = state.polynomial(direction);
        if (!poly) return S_FALSE;
        poly->apply(points);
        return S_OK;
    }
};
REGISTER_CLASS(PolynomialXform);

}  // namespace
}  // namespace vexa

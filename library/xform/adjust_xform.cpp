// Moves each control point exactly onto its target. A polynomial is fitted to the points, and its residuals are
// interpolated over the triangles between them, linearly or by natural neighbours (Sibson 1981).
#include <vexa/xforms.h>

#include "platform/geometry/triangulation.h"
#include "xform/approximated_xform.h"
#include "xform/control_points.h"
#include "xform/poly2.h"
#include "xform/xform_class.h"

namespace vexa {
namespace {

// Interpolates the residuals of the polynomial, in one direction.
struct ResidualNet {
    Triangulation net;
    std::vector<double> x, y;

    ResidualNet(std::span<const Coord> points, std::span<const Coord> targets) : net(points) {
        for (size_t i = 0; i < points.size(); ++i) {
            x.push_back(targets[i].x - points[i].x);
            y.push_back(targets[i].y - points[i].y);
        }
    }
    // Points outside of the triangles aren't moved.
    void apply(std::span<Coord> points, bool natural) const {
        Triangulation::Shares shares;
        for (Coord& p : points) {
            if (natural) net.natural(p, shares);
            else net.linear(p, shares);
            if (!shares.empty()) p = {p.x + valueOf(shares, x), p.y + valueOf(shares, y)};
        }
    }
};

// The order that the number of points allows. It is lowered if the polynomial would miss by much more between the
// points than the points themselves do, as when these lie along two edges of a sheet. Up to `mostGrowth`, the higher
// order is usually the better one nevertheless.
int32_t automaticOrder(IPointCollection* from, IPointCollection* to) {
    constexpr double mostGrowth = 6;
    int32_t count = 0;
    check(from->get_PointCount(&count));
    int32_t order = count >= 20 ? 3 : count >= 10 ? 2 : 1;
    const ControlPoints points = ControlPoints::of(from, to);
    while (order > 1 && Poly2::errorGrowth(order, points.from, points.to) > mostGrowth) --order;
    return order;
}

struct AdjustState : XformState {
    bool natural = true;
    int32_t order = -1;
    Ref<IPolynomialXform> polynomial;
    ApproximationState approximation{.approximate = false};

    void fields(auto& a) {
        a("NaturalNeighbor", as<int16_t>(natural));
        a("PolynomialApproximation", order);
        a("SpatialReference", reference, {.type = "SpatialReference"});
        a("PolynomialXform", polynomial, {.type = "PolynomialXform"});
    }
};

class AdjustXform final : public XformClass<AdjustXform, IAdjustXform, ApproximatedXform<AdjustXform>> {
public:
    static constexpr Guid clsid = classes::AdjustXform;
    static constexpr auto className = "AdjustXform";
    static constexpr Versions versions{-1, -1, -1, 1};
    using VersionWord = int32_t;
    using State = AdjustState;
    State state;

    HRESULT DefineFromControlPoints(IPointCollection* from, IPointCollection* to) override {
        if (!from || !to) return E_INVALIDARG;
        return guarded([&] { define(from, to, state.order); });
    }
    HRESULT GetControlPoints(IPointCollection** from, IPointCollection** to) override {
        return state.polynomial ? state.polynomial->GetControlPoints(from, to) : E_PENDING;
    }
    PROPERTY(VARIANT_BOOL, NaturalNeighbor, state.natural);
    HRESULT get_PolynomialApproximation(int32_t* order) override { return give(order, state.order); }
    HRESULT put_PolynomialApproximation(int32_t order) override {
        Ref<IPointCollection> from, to;
        if (GetControlPoints(from.out(), to.out()) != S_OK) return state.order = order, S_OK;
        return guarded([&] { define(from.get(), to.get(), order); });
    }
    HRESULT TransformExtent(vexaTransformDirection direction, IEnvelope* extent) override {
        return state.polynomial ? BasicXform::TransformExtent(direction, extent) : E_PENDING;
    }

    void afterStateChange() {
        forwardNet_ = reverseNet_ = nullptr;
        Ref<IPointCollection> from, to;
        if (!state.polynomial || state.polynomial->GetControlPoints(from.out(), to.out()) != S_OK) return;
        const ControlPoints points = ControlPoints::of(from.get(), to.get());
        std::vector<Coord> moved = points.from, movedBack = points.to;
        byPolynomial(TransformForward, moved);
        byPolynomial(TransformReverse, movedBack);
        forwardNet_ = std::make_shared<const ResidualNet>(moved, points.to);
        reverseNet_ = std::make_shared<const ResidualNet>(movedBack, points.from);
    }

private:
    void define(IPointCollection* from, IPointCollection* to, int32_t order) {
        const auto fresh = create<IPolynomialXform>(classes::PolynomialXform);
        check(fresh->DefineFromControlPoints(from, to, order >= 1 ? order : automaticOrder(from, to)));
        check(fresh->putref_SpatialReference(state.reference.get()));
        state.polynomial = fresh;
        state.order = order;
        afterStateChange();
    }
    void byPolynomial(vexaTransformDirection direction, std::span<Coord> points) const {
        if (state.order != 0) moveThrough(*state.polynomial, direction, points);
    }
    HRESULT movePoints(vexaTransformDirection direction, std::span<Coord> points) override {
        const auto leftovers = direction == TransformForward ? forwardNet_ : reverseNet_;
        if (!leftovers) return E_PENDING;
        byPolynomial(direction, points);
        leftovers->apply(points, state.natural);
        return S_OK;
    }

    std::shared_ptr<const ResidualNet> forwardNet_, reverseNet_;
};
REGISTER_CLASS(AdjustXform);

}  // namespace
}  // namespace vexa

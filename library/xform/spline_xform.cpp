// A thin-plate spline (Bookstein 1989): it moves each control point exactly onto its target, and all places between and
// beyond them as smoothly as possible. Each direction has a spline of its own, so that far from the points the two
// aren't exactly inverse.
#include <vexa/xforms.h>

#include "platform/core/least_squares.h"
#include "xform/control_points.h"
#include "xform/xform_class.h"

namespace vexa {
namespace {

class ThinPlate {
public:
    ThinPlate(std::span<const Coord> from, std::span<const Coord> to) {
        Box2 box, target;
        for (const Coord& p : from) box.add(p);
        for (const Coord& p : to) target.add(p);
        centre_ = box.centre();
        scale_ = 2 / std::max(box.width(), box.height());
        offset_ = target.centre();
        for (const Coord& p : from) nodes_.push_back(scaledPoint(p));
        const auto count = static_cast<Eigen::Index>(from.size());
        Eigen::MatrixXd rows = Eigen::MatrixXd::Zero(count + 3, count + 3),
                        values = Eigen::MatrixXd::Zero(count + 3, 2);
        for (Eigen::Index i = 0; i < count; ++i) {
            const Coord p = nodes_[static_cast<size_t>(i)], partner = to[static_cast<size_t>(i)];
            for (Eigen::Index k = 0; k < i; ++k) rows(i, k) = rows(k, i) = bend(p, nodes_[static_cast<size_t>(k)]);
            rows.row(i).tail<3>() << 1, p.x, p.y;
            rows.col(i).tail<3>() << 1, p.x, p.y;
            values.row(i) << partner.x - offset_.x, partner.y - offset_.y;
        }
        const Eigen::MatrixXd found = leastSquares(
            rows, values, "A spline needs three control points that aren't in line, each in its own place.");
        for (Eigen::Index i = 0; i < found.rows(); ++i) weights_.push_back({found(i, 0), found(i, 1)});
    }
    Coord operator()(Coord point) const {
        const Coord p = scaledPoint(point);
        const Coord* const plane = weights_.data() + nodes_.size();
        Coord sum{offset_.x + plane[0].x + plane[1].x * p.x + plane[2].x * p.y,
                  offset_.y + plane[0].y + plane[1].y * p.x + plane[2].y * p.y};
        for (size_t i = 0; i < nodes_.size(); ++i) {
            const double share = bend(p, nodes_[i]);
            sum.x += share * weights_[i].x;
            sum.y += share * weights_[i].y;
        }
        return sum;
    }

private:
    Coord scaledPoint(Coord p) const { return {(p.x - centre_.x) * scale_, (p.y - centre_.y) * scale_}; }
    static double bend(Coord a, Coord b) {
        const double square = (a.x - b.x) * (a.x - b.x) + (a.y - b.y) * (a.y - b.y);
        return square == 0 ? 0 : square * std::log(square);
    }

    Coord centre_, offset_;
    double scale_ = 1;
    std::vector<Coord> nodes_, weights_;  // three more weights than nodes, for the affine part
};

struct SplineState : XformState {
    ControlPoints points;

    void fields(auto& a) {
        a("SpatialReference", reference, {.type = "SpatialReference"});
        a("SourceGCPs", points.from);
        a("TargetGCPs", points.to);
        if (a.reading && points.from.size() != points.to.size()) fail(E_FAIL, "The stored control points are damaged.");
    }
};

class SplineXform final : public XformClass<SplineXform, ISplineXform> {
public:
    static constexpr Guid clsid = classes::SplineXform;
    static constexpr auto className = "SplineXform";
    static constexpr Versions versions = Versions::from(3);
    using State = SplineState;
    State state;

    HRESULT DefineFromControlPoints(IPointCollection* from, IPointCollection* to) override {
        if (!from || !to) return E_POINTER;
        return guarded([&] {
            const ControlPoints before = std::exchange(state.points, ControlPoints::of(from, to));
            try {
                afterStateChange();
            } catch (...) {
                state.points = before;
                throw;
            }
            if (const auto reference = knownReferenceOf(to)) state.reference = reference;
        });
    }
    HRESULT GetControlPoints(IPointCollection** from, IPointCollection** to) override {
        if (!from || !to) return E_POINTER;
        return give(from, to, state.points);
    }

    void afterStateChange() {
        std::shared_ptr<const ThinPlate> forwardSpline, reverseSpline;
        if (state.points.size()) {
            forwardSpline = std::make_shared<const ThinPlate>(state.points.from, state.points.to);
            reverseSpline = std::make_shared<const ThinPlate>(state.points.to, state.points.from);
        }
        forwardSpline_ = forwardSpline;
        reverseSpline_ = reverseSpline;
    }

private:
    HRESULT movePoints(vexaTransformDirection direction, std::span<Coord> points) override {
        const auto plate = direction == TransformForward ? forwardSpline_ : reverseSpline_;
        if (!plate) return E_PENDING;
        for (Coord& p : points) p = (*plate)(p);
        return S_OK;
    }

    std::shared_ptr<const ThinPlate> forwardSpline_, reverseSpline_;
};
REGISTER_CLASS(SplineXform);

}  // namespace
}  // namespace vexa

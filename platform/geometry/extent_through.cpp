/*
 * Computes the box that an area covers after a transform. The transform is first flattened into
 * single steps. Steps up to the last one that isn't of the plane each convert the box themselves;
 * the plane steps after it are applied together to a grid of points, and only their final
 * positions are boxed.
 */
#include "platform/geometry/extent_through.h"

#include <vexa/satellite.h>
#include <vexa/xforms.h>

#include "platform/com/error.h"

#include <cmath>
#include <vector>

namespace vexa {
namespace {

// Whether a step is a plain transformation of points. Sensor models and projections compute extents themselves, since
// they know about horizons, poles and the wrap-around of longitudes.
bool isOfPlane(const Ref<IGeodataXform>& step) {
    return !step.query<ICoordinateXform>() && !step.query<IGCSShiftXform>() &&
           (step.query<IRPCXform>() || !step.query<ISensorXform>());
}

Box2 extentByTransform(IGeodataXform& transform, const Box2& area) {
    const Ref<IEnvelope> extent = newEnvelope(area);
    check(transform.TransformExtent(TransformForward, extent.get()));
    return boxOf(extent.get());
}

// Flattens nested chains depth first, which keeps the order of execution. An approximation is
// replaced by the transform it stands for, and null adds no step.
void collect(const Ref<IGeodataXform>& transform, std::vector<Ref<IGeodataXform>>& steps) {
    if (!transform) return;
    if (const auto approximation = transform.query<IApproximationXform>()) {
        Ref<IGeodataXform> inner;
        check(approximation->get_GeodataXform(inner.out()));
        return collect(inner, steps);
    }
    const auto chain = transform.query<ICompositeXform>();
    if (!chain) return steps.push_back(transform);
    int32_t count = 0;
    check(chain->get_Count(&count));
    for (int32_t i = 0; i < count; ++i) {
        Ref<IGeodataXform> member;
        check(chain->get_Xform(i, member.out()));
        collect(member, steps);
    }
}

}  // namespace

std::vector<Ref<IGeodataXform>> stepsOf(IGeodataXform& transform) {
    std::vector<Ref<IGeodataXform>> steps;
    collect(Ref(&transform), steps);
    return steps;
}

Ref<ISpatialReference> lastReferenceOf(IGeodataXform& transform) {
    const std::vector<Ref<IGeodataXform>> steps = stepsOf(transform);
    // Searches from the end, since later steps decide where the results lie. Steps with no
    // reference or an unknown one are skipped.
    for (size_t i = steps.size(); i-- > 0;) {
        Ref<ISpatialReference> reference;
        check(steps[i]->get_SpatialReference(reference.out()));
        if (reference && !reference.query<IUnknownCoordinateSystem>()) return reference;
    }
    return nullptr;
}

Box2 extentThrough(IGeodataXform& transform, const Box2& area) {
    const std::vector<Ref<IGeodataXform>> steps = stepsOf(transform);
    size_t firstPlaneStep = steps.size();
    while (firstPlaneStep > 0 && isOfPlane(steps[firstPlaneStep - 1])) --firstPlaneStep;
    // Boxing after every step makes the result grow: a unit square turned twice by 45 degrees gets
    // a box of side 1.41 and then 2, though the true one has side 1. With fewer than two plane
    // steps there is no such box in between to avoid.
    if (steps.size() - firstPlaneStep < 2) return extentByTransform(transform, area);

    Box2 box = area;
    for (size_t i = 0; i < firstPlaneStep; ++i) box = extentByTransform(*steps[i], box);
    // This makes 33 by 33 points, with the corners and edges included.
    constexpr int parts = 32;
    std::vector<WKSPoint> points;
    for (int i = 0; i <= parts; ++i)
        for (int k = 0; k <= parts; ++k)
            points.push_back({box.xMin + box.width() * i / parts, box.yMin + box.height() * k / parts});
    for (size_t i = firstPlaneStep; i < steps.size(); ++i)
        check(steps[i]->Transform(TransformForward, static_cast<int32_t>(points.size()), points.data()));
    Box2 there;
    // The sum is finite only if both coordinates are, so points the transform can't place don't
    // spoil the box.
    for (const WKSPoint& p : points)
        if (std::isfinite(p.x + p.y)) there.add(Coord{p.x, p.y});
    if (there.isEmpty()) fail(E_FAIL, "The transform is good nowhere in this area.");
    return there;
}

}  // namespace vexa

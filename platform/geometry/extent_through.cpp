#include "platform/geometry/extent_through.h"

#include <vexa/satellite.h>
#include <vexa/xforms.h>

#include "platform/com/error.h"

#include <cmath>
#include <vector>

namespace vexa {
namespace {

// Sensors and projections know more of an area than its points do: horizons, poles, turns of longitude.
bool isOfPlane(const Ref<IGeodataXform>& step) {
    return !step.query<ICoordinateXform>() && !step.query<IGCSShiftXform>() &&
           (step.query<IRPCXform>() || !step.query<ISensorXform>());
}

Box2 asTold(IGeodataXform& way, const Box2& area) {
    const Ref<IEnvelope> extent = newEnvelope(area);
    check(way.TransformExtent(TransformForward, extent.get()));
    return boxOf(extent.get());
}

}  // namespace

Box2 extentThrough(IGeodataXform& way, const Box2& area) {
    Ref<IGeodataXform> inner(&way);
    if (const auto approximation = inner.query<IApproximationXform>())
        check(approximation->get_GeodataXform(inner.out()));
    const auto chain = inner.query<ICompositeXform>();
    int32_t count = 0;
    if (chain) check(chain->get_Count(&count));
    std::vector<Ref<IGeodataXform>> steps(static_cast<size_t>(count));
    for (int32_t i = 0; i < count; ++i) check(chain->get_Xform(i, steps[static_cast<size_t>(i)].out()));
    size_t first = steps.size();
    while (first > 0 && isOfPlane(steps[first - 1])) --first;
    if (steps.size() - first < 2) return asTold(way, area);

    Box2 box = area;
    for (size_t i = 0; i < first; ++i) box = asTold(*steps[i], box);
    constexpr int parts = 32;
    std::vector<WKSPoint> points;
    for (int i = 0; i <= parts; ++i)
        for (int k = 0; k <= parts; ++k)
            points.push_back({box.xMin + box.width() * i / parts, box.yMin + box.height() * k / parts});
    for (size_t i = first; i < steps.size(); ++i)
        check(steps[i]->Transform(TransformForward, static_cast<int32_t>(points.size()), points.data()));
    Box2 there;
    for (const WKSPoint& p : points)
        if (std::isfinite(p.x + p.y)) there.add(Coord{p.x, p.y});
    if (there.isEmpty()) fail(E_FAIL, "The transform is good nowhere in this area.");
    return there;
}

}  // namespace vexa

/*
 * Compares spatial references and measures their units. When either argument is a local coordinate
 * system, the objects compare themselves through IClone; otherwise systemOf turns both into values
 * that are compared directly. The strict comparison runs the lenient one first and then adds the
 * left longitude.
 */
#include "platform/geometry/reference_questions.h"

#include "platform/com/error.h"

#include <vexa/persist.h>

#include <algorithm>
#include <numbers>

namespace vexa {
namespace {

bool isSpace(ISpatialReference* reference) { return static_cast<bool>(queryAs<ILocalCoordinateSystem>(reference)); }

// Image spaces implement their own comparison.
bool sameSpace(ISpatialReference* a, ISpatialReference* b) {
    const auto first = queryAs<IClone>(a), second = queryAs<IClone>(b);
    VARIANT_BOOL same = VARIANT_FALSE;
    // A missing IClone or a failed IsEqual counts as different.
    return sameObject(a, b) || (first && second && succeeded(first->IsEqual(second.get(), &same)) && same);
}

}  // namespace

bool IsEqualLeftLongitudeNoNames(ISpatialReference* a, ISpatialReference* b) {
    if (a == b) return true;
    return isSpace(a) || isSpace(b) ? sameSpace(a, b) : systemOf(a) == systemOf(b);
}

bool IsSameSpatialReference(ISpatialReference* a, ISpatialReference* b) {
    if (!IsEqualLeftLongitudeNoNames(a, b)) return false;
    // Left longitudes are compared for geographic systems alone; image spaces have been settled by
    // their own IsEqual.
    return a == b || isSpace(a) || !systemOf(a).isGeographic() ||
           referenceOf(a).leftLongitude == referenceOf(b).leftLongitude;
}

Ref<ISpatialReference> GetGeographicCoordinateSystem(ISpatialReference* reference) {
    const SpatialReference system = systemOf(reference).geographic();
    return system.isKnown() ? newReference(system) : nullptr;
}

bool HasVertical(ISpatialReference* reference) { return systemOf(reference).verticalCode() != 0; }
bool IsVCSSame(ISpatialReference* a, ISpatialReference* b) { return sameHeights(systemOf(a), systemOf(b)); }
bool NeedVerticalProj(ISpatialReference* from, ISpatialReference* to) {
    return HasVertical(from) && HasVertical(to) && !IsVCSSame(from, to);
}

bool ProjectCellSize(IEnvelope* extent, ISpatialReference* to, double& width, double& height) {
    if (!extent) return false;
    Ref<ISpatialReference> from;
    check(extent->get_SpatialReference(from.out()));
    return ProjectCellSize(width, height, systemOf(from.get()), systemOf(to), boxOf(extent));
}

double ComputeMetersPerXYUnit(ISpatialReference* reference, const Box2& extent) {
    const SpatialReference system = systemOf(reference);
    if (!system.isGeographic()) return system.unitFactor();
    const Coord middle = extent.isEmpty() ? Coord{} : extent.centre();
    // An extent past the pole, such as 80 to 120 degrees, has its centre at 100 and is taken as
    // 90.
    const double latitude = std::clamp(middle.y * system.unitFactor(), -std::numbers::pi / 2, std::numbers::pi / 2);
    // East-west degrees shrink with the cosine of the latitude while north-south ones are taken as
    // constant, so the mean is (1 + cos) / 2 of a degree at the equator.
    return system.semiMajorAxis() * system.unitFactor() * (1 + std::cos(latitude)) / 2;
}

}  // namespace vexa

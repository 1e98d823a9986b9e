#include "platform/geometry/reference_questions.h"

#include "platform/com/error.h"
#include "platform/geometry/geodesy.h"

#include <vexa/persist.h>

#include <numbers>

namespace vexa {
namespace {

bool isSpace(ISpatialReference* reference) { return static_cast<bool>(queryAs<ILocalCoordinateSystem>(reference)); }

// The spaces of images compare themselves.
bool sameSpace(ISpatialReference* a, ISpatialReference* b) {
    const auto first = queryAs<IClone>(a), second = queryAs<IClone>(b);
    VARIANT_BOOL same = VARIANT_FALSE;
    return sameObject(a, b) || (first && second && succeeded(first->IsEqual(second.get(), &same)) && same);
}

double leftLongitudeFor(double xMin, double xMax) {
    if (xMin >= -180 && xMax <= 180) return -180;
    return xMin >= 0 && xMax <= 360 ? 0 : (xMin + xMax) / 2 - 180;
}

}  // namespace

bool IsValidSpatialReference(ISpatialReference* reference) {
    return reference && (isSpace(reference) || systemOf(reference).isKnown());
}

bool IsEqualLeftLongitudeNoNames(ISpatialReference* a, ISpatialReference* b) {
    if (a == b) return true;
    return isSpace(a) || isSpace(b) ? sameSpace(a, b) : systemOf(a) == systemOf(b);
}

bool IsSameSpatialReference(ISpatialReference* a, ISpatialReference* b) {
    if (!IsEqualLeftLongitudeNoNames(a, b)) return false;
    return a == b || isSpace(a) || !systemOf(a).isGeographic() ||
           referenceOf(a).leftLongitude == referenceOf(b).leftLongitude;
}

bool CompareDatums(ISpatialReference* a, ISpatialReference* b) { return systemOf(a).sameDatum(systemOf(b)); }

Ref<ISpatialReference> GetGeographicCoordinateSystem(ISpatialReference* reference) {
    const SpatialReference system = systemOf(reference).geographic();
    return system.isKnown() ? newReference(system) : nullptr;
}

bool IsEarthGCS(ISpatialReference* reference) {
    const SpatialReference system = systemOf(reference);
    return system.isGeographic() && std::fabs(system.semiMajorAxis() - Ellipsoid().semiMajorAxis) < 20000;
}

bool HasVertical(ISpatialReference* reference) { return systemOf(reference).verticalCode() != 0; }
bool IsVCSSame(ISpatialReference* a, ISpatialReference* b) { return sameHeights(systemOf(a), systemOf(b)); }
bool NeedVerticalProj(ISpatialReference* from, ISpatialReference* to) {
    return HasVertical(from) && HasVertical(to) && !IsVCSSame(from, to);
}

void InitializeSpatialDomain(ISpatialReference* reference, const Box2& extent) {
    if (!reference || extent.isEmpty()) return;
    // Some room around it, and an area even for a point.
    const double x = std::max(extent.width(), 1e-3), y = std::max(extent.height(), 1e-3);
    check(reference->SetDomain(extent.xMin - x, extent.xMax + x, extent.yMin - y, extent.yMax + y));
    const SpatialReference system = systemOf(reference);
    const double unit = system.degreesPerUnit();
    if (system.isGeographic())
        check(reference->put_LeftLongitude(leftLongitudeFor(extent.xMin * unit, extent.xMax * unit)));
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
    const double latitude = std::clamp(middle.y * system.unitFactor(), -std::numbers::pi / 2, std::numbers::pi / 2);
    return system.semiMajorAxis() * system.unitFactor() * (1 + std::cos(latitude)) / 2;
}

}  // namespace vexa

/*
 * Measures between points, either in the system of a given reference or along geodesics on an
 * ellipsoid. The geodesic methods take the ellipsoid from the first point alone and convert every
 * place to degrees of its geographic system before computing. A target found this way goes back
 * through the same unit and is then projected to the first point's reference.
 */
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/geometry/geodesy.h"
#include "platform/geometry/objects.h"

#include <numbers>

namespace vexa {
namespace {

// A point counts as empty too if its x is not-a-number, so that no distance is computed from it.
Coord placeIn(IPoint* point, const SpatialReference& system) {
    const Shape place = shapeIn(point, system);
    if (place.isEmpty() || std::isnan(place.points[0].x)) fail(E_INVALIDARG, "The point has no coordinates.");
    return place.points[0];
}

// The geographic system of a point, which geodesics are computed in.
struct Ground {
    explicit Ground(IPoint* point) {
        Ref<ISpatialReference> reference;
        check(point->get_SpatialReference(reference.out()));
        // For a projected reference this is the geographic system beneath it, so planar points can
        // be used as well.
        system = systemOf(reference.get()).geographic();
        if (!system.isKnown()) fail(E_INVALIDARG, "The point doesn't say where on the earth it lies.");
        // Degrees per unit of the system, from its radians per unit. For degrees this is 1, for
        // gons (pi / 200) it is 0.9.
        unit = system.unitFactor() * 180 / std::numbers::pi;
    }
    Coord degreesOf(IPoint* point) const {
        const Coord place = placeIn(point, system);
        return {place.x * unit, place.y * unit};
    }
    SpatialReference system;
    double unit;
};

class DistanceCalculator final : public Object<DistanceCalculator, IDistanceCalculator> {
public:
    static constexpr Guid clsid = classes::DistanceCalculator;
    static constexpr auto className = "DistanceCalculator";

    HRESULT GetDistance(ISpatialReference* reference, IPoint* from, IPoint* to, double* distance) override {
        if (!from || !to) return E_POINTER;
        return guarded([&] {
            const SpatialReference system = systemOf(reference);
            return give(distance, distanceIn(system, placeIn(from, system), placeIn(to, system)));
        });
    }
    HRESULT GetGeodesic(IPoint* from, IPoint* to, double* distance, double* azimuth, double* backAzimuth) override {
        if (!from || !to || !distance || !azimuth || !backAzimuth) return E_POINTER;
        return guarded([&] {
            const Ground ground(from);
            const GeodesicLine line =
                geodesicBetween(ground.degreesOf(from), ground.degreesOf(to), ground.system.ellipsoid());
            *distance = line.distance;
            *azimuth = line.azimuth;
            *backAzimuth = line.backAzimuth;
        });
    }
    HRESULT GetTarget(IPoint* from, double azimuth, double distance, IPoint** target) override {
        if (!from || !target) return E_POINTER;
        return guarded([&] {
            const Ground ground(from);
            const Coord end = geodesicTarget(ground.degreesOf(from), azimuth, distance, ground.system.ellipsoid());
            // Division by the unit undoes degreesOf: with gons, 90 degrees become 100.
            const Ref<IPoint> made =
                newPoint({end.x / ground.unit, end.y / ground.unit}, newReference(ground.system).get());
            Ref<ISpatialReference> reference;
            check(from->get_SpatialReference(reference.out())), check(made->Project(reference.get()));
            return give(target, made);
        });
    }
};
REGISTER_CLASS(DistanceCalculator);

}  // namespace
}  // namespace vexa

/*
 * Finds the scale of a map by comparing a short step along each axis with its length on the
 * ground, and picks maps by it. `measuringMap` moves the place into each candidate, asks
 * `groundUnits` for the scale there, and turns to UTM when none fits.
 */
#include "registration/base/ground_units.h"

#include "platform/geometry/horizon.h"
#include "platform/geometry/projection.h"
#include "platform/geometry/utm.h"

#include <cmath>

namespace vexa {

Coord groundUnits(const SpatialReference& map, Coord place) {
    constexpr double trifle = 0.01;
    if (!map.isProjected() && !map.isGeographic()) return {1, 1};
    // The step is 100 metres in the map's own unit, or a thousandth of a degree. In degrees
    // `metres` is 1, so the quotient is metres per unit: 111.17 m over 0.001 gives 111170.
    const double metres = map.isProjected() ? map.unitFactor() : 1,
                 step = map.isProjected() ? 100 / metres : 0.001 / map.degreesPerUnit();
    const Coord unit{metresBetween(map, place, {place.x + step, place.y}) / (step * metres),
                     metresBetween(map, place, {place.x, place.y + step}) / (step * metres)};
    const bool isStretched = std::fabs(unit.x - 1) > trifle || std::fabs(unit.y - 1) > trifle;
    // Small distortions become exactly 1, which `measuringMap` relies on when it compares with
    // `==`.
    return map.isProjected() && !isStretched ? Coord{1, 1} : unit;
}

double turnsTo(double near, double x, const SpatialReference& map) {
    const auto turn = turnOf(map);
    const double length = turn ? turn->second - turn->first : 0;
    // With a turn of 360, `near` 179 and `x` -179, 358 / 360 rounds to 1. The result is 360, which
    // moves `x` to 181.
    return length > 0 ? length * std::round((near - x) / length) : 0;
}

SpatialReference measuringMap(std::initializer_list<SpatialReference> maps, Coord place) {
    // The list must have at least one map, as both ends are read at once.
    const SpatialReference &firstMap = *maps.begin(), &lastMap = *(maps.end() - 1);
    const bool isPlace = lastMap.isKnown() && std::isfinite(place.x + place.y);
    const auto placeIn = [&](const SpatialReference& map) {
        return Projection(lastMap.withVertical(0), map.withVertical(0)).apply(place);
    };
    const double heightUnit = firstMap.isProjected() ? firstMap.unitFactor() : 1;
    for (const SpatialReference& map : maps)
        if (map.isProjected() && (!firstMap.isKnown() || map.unitFactor() == heightUnit) &&
            (!isPlace || groundUnits(map, placeIn(map)) == Coord{1, 1}))
            return map;
    if (!isPlace || !(lastMap.isProjected() || lastMap.isGeographic())) return firstMap;
    return utmAt(placeIn(SpatialReference::fromCode(4326))).withVertical(firstMap.verticalCode());
}

}  // namespace vexa

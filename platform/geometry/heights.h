// The unit of heights, and what they count from. A height has the unit of the vertical reference that stands with it,
// and without one that of its map. Heights in a map of degrees are in metres then.
#pragma once

#include "platform/geometry/spatial_reference.h"

namespace vexa {

// How many metres a unit of height is.
inline double metresPerHeight(const SpatialReference& map) {
    return map.verticalCode() ? map.verticalUnitFactor() : map.isProjected() ? map.unitFactor() : 1;
}

// The same for heights that a `Projection` has brought from one map to another. It converts them between two vertical
// references. Otherwise they keep their numbers, and so their unit.
inline double metresPerHeight(const SpatialReference& from, const SpatialReference& to) {
    return metresPerHeight(from.verticalCode() && to.verticalCode() ? to : from);
}

// Whether heights count from an ellipsoid, and not from the sea. The codes of all ellipsoids follow each other.
inline bool hasEllipsoidalHeights(const SpatialReference& map) {
    constexpr int first = SpatialReference::ellipsoidalHeights;
    return map.verticalCode() >= first && map.verticalCode() < first + 200;
}

}  // namespace vexa

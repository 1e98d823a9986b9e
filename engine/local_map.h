// Converts places between a map and metres around a block, whatever the map's unit. Lengths have the same weight along
// both axes and in height then. Longitudes on both sides of the date line come next to each other.
#pragma once

#include "engine/description.h"

#include <numbers>

namespace vexa {

struct LocalMap {
    Coord origin{}, unit{1, 1};  // on the map; metres in one of its units, along each axis
    double turn = 0;             // 360 in maps of degrees, else 0

    LocalMap() = default;
    // `name` is the name of the map's unit, as descriptions have it.
    LocalMap(const std::string& name, Coord origin) : origin(origin) {
        if (name.find("egree") != std::string::npos) {
            unit = {111320 * std::cos(origin.y * std::numbers::pi / 180), 110574};
            turn = 360;
        } else if (name.find("oot") != std::string::npos) unit = {0.3048, 0.3048};
    }

    double turnsAt(double x) const { return turn > 0 ? turn * std::round((x - origin.x) / turn) : 0; }
    Vector3 metres(const Vector3& p) const {
        return {(p[0] - turnsAt(p[0]) - origin.x) * unit.x, (p[1] - origin.y) * unit.y, p[2]};
    }
    Vector3 onMap(const Vector3& p) const { return {origin.x + p[0] / unit.x, origin.y + p[1] / unit.y, p[2]}; }
};

}  // namespace vexa

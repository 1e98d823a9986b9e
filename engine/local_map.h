// Metres around a block, whatever its map counts in: lengths weigh alike there along both axes, and beside heights. Longitudes that
// lie a turn of the earth away are beside the others.
#pragma once

#include "engine/description.h"

#include <numbers>

namespace vexa {

struct LocalMap {
    Coord origin{}, unit{1, 1};  // of the map, in metres
    double turn = 0;             // of the earth, in degrees

    LocalMap() = default;
    // By the unit's name, as descriptions tell it.
    LocalMap(const std::string& name, Coord origin) : origin(origin) {
        if (name.find("egree") != std::string::npos)
            unit = {111320 * std::cos(origin.y * std::numbers::pi / 180), 110574}, turn = 360;
        else if (name.find("oot") != std::string::npos) unit = {0.3048, 0.3048};
    }

    double turnsAt(double x) const { return turn > 0 ? turn * std::round((x - origin.x) / turn) : 0; }
    Vector3 metres(const Vector3& p) const {
        return {(p[0] - turnsAt(p[0]) - origin.x) * unit.x, (p[1] - origin.y) * unit.y, p[2]};
    }
    Vector3 onMap(const Vector3& p) const { return {origin.x + p[0] / unit.x, origin.y + p[1] / unit.y, p[2]}; }
};

}  // namespace vexa

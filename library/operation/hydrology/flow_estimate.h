// Where water goes from a cell, by its height and those of the eight around it.
#pragma once

#include <array>
#include <cstdint>

namespace vexa {

// How far each neighbour lies below the cell, by direction; negative for those above it, not-a-number for those without
// data.
using Drops = std::array<double, 8>;

struct Descent {
    int direction = -1;  // none is lower
    double drop = 0;
};
// The steepest descent, for steps of the given lengths; of equal ones the first, clockwise from east.
Descent steepest(const Drops& drops, const std::array<double, 8>& lengths);

struct Slope {
    double angle = -1;  // degrees counterclockwise from east; -1 where nothing leads down
    double slope = 0;   // rise over run
};
// D-infinity (Tarboton 1997): down the steepest of the eight triangles around the cell.
Slope infiniteDirections(const Drops& drops, double cellWidth, double cellHeight);

// Which share of the flow each lower neighbour gets, in 200ths that sum up to 200. The steeper the ground, the more goes
// down the steepest way (Qin et al. 2007). All are 0 where nothing leads down.
std::array<uint8_t, 8> partitions(const Drops& drops, double cellWidth, double cellHeight);

double stepLength(int direction, double cellWidth, double cellHeight);

}  // namespace vexa

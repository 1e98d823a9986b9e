#pragma once
// Sources with different characteristics start in turns. A cell stores a single value, so a front ends where another
// one has a lower value. If that other front soon reaches its capacity, or becomes more expensive, the cells behind it
// would get no value or one that is too high. So the sources whose fronts spread farthest start first. Those that start
// later are only stopped by fronts that beat them on all further ways, too.

#include "distance_engine/frame/cells.h"

#include <span>
#include <vector>

namespace vexa::fmm {

struct Arrival : CellState {
    CellIndex cell;
};

// Resets all cells with a value, and returns their values.
std::vector<Arrival> takeArrivals(Tiles& tiles);
// Returns false if the cell has an equal or better value.
bool putArrival(Tiles& tiles, const Arrival& arrival);

// Resets all cells with a value, and stores those values in `bestStates` that are at least as good as what is there. An
// empty state has no source.
void moveBetterStates(Tiles& tiles, const CellPlane<CellState>& bestStates);
// Assigns the cells those of the stored values that are better than theirs.
void putBetterStates(Tiles& tiles, const CellPlane<CellState>& bestStates);

// Sources that start together. Where their fronts meet those of later turns in the same round, theirs win. Each round
// begins with empty cells.
struct Turn {
    std::size_t round;
    std::span<const Arrival> sources;
};
// The turns in the order in which they start. Sorts `sources`, to which the result refers.
std::vector<Turn> turnsOf(const Tiles& tiles, std::span<Arrival> sources);

}  // namespace vexa::fmm

#pragma once
// A cell holds one value, so a front ends where another one was cheaper. Where sources differ, that one may end soon, or
// grow dear, and the cells behind it would get no value or one too high. So sources take turns: first those that go on
// where others end. Who comes later gives way to them alone, which costs it nothing.

#include "distance_engine/frame/cells.h"

#include <span>
#include <vector>

namespace vexa::fmm {

// What reached a cell.
struct Arrival {
    CellIndex cell;
    double value;
    std::uint32_t source;
    std::uint8_t backLink = 0;
    float localDirection = 0;
    std::uint64_t sourceLocation = 0;
    double growth = 1;
};

// Takes away all that has reached cells, which are open again.
std::vector<Arrival> takeArrivals(Tiles& tiles);
// False when the cell has a value that is as good.
bool putArrival(Tiles& tiles, const Arrival& arrival);

// Sources that start together. Those of a turn outdo the ones of all later turns in its round; a round begins on cells
// without any values.
struct Turn {
    std::size_t round;
    std::span<const Arrival> sources;
};
// In the order in which they start. The sources are sorted for that, and have to stay.
std::vector<Turn> turnsOf(const Tiles& tiles, std::span<Arrival> sources);

}  // namespace vexa::fmm

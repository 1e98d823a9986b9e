#pragma once
// A cell holds one value, so a front ends where another one was cheaper. Where sources differ, that one may end soon, or
// grow dear, and the cells behind it would get no value or one too high. So sources take turns: first those that go on
// where others end. Who comes later gives way to them alone, which costs it nothing.

#include "distance_engine/frame/cells.h"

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

// Sources that start together.
using Turn = std::vector<Arrival>;
// The turns that start on cells without any values. In each the sources of a turn outdo those of all later ones.
std::vector<std::vector<Turn>> turnsOf(const Tiles& tiles, std::vector<Arrival> sources);

}  // namespace vexa::fmm

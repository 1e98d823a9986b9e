// Joins the clouds of many pairs of photos into one with a single point in each cell: on the height on which most pairs
// agree. A height that only one pair tells is a wrong match more often than not, and is left out, unless no other pair has
// seen the place at all, as at the rim of a flight.
//
// Surfaces are made tile by tile. Clouds are read a little beyond the edges of a tile, so that these don't show, and each
// point belongs to a single tile.
#pragma once

#include "dense/task.h"

namespace vexa {

void fuseClouds(const Task& task);

}  // namespace vexa

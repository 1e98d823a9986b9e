#pragma once
// Where a run begins: with cells that have a value which their neighbours haven't been offered yet.

#include "distance_engine/frame/engine.h"

namespace vexa::fmm {

// Takes over what neighbouring blocks know better, and lets those cells wait. Returns their number.
std::int64_t SeedSources(Tiles& tiles, std::span<const StatePixels* const> neighbours, CellQueue& queue);

// Lets every reached cell of a box wait.
void seedReached(Tiles& tiles, const Box& box, CellQueue& queue);

// The cells along the inner edge of a block, and those on both sides of the lines along which joined blocks met.
std::vector<Box> seamsOf(const Tiles& tiles, std::optional<Position> centre);

}  // namespace vexa::fmm

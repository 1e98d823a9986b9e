#pragma once
// Finds the cells with which a run begins: those whose values haven't been offered to their neighbours yet.

#include "distance_engine/frame/engine.h"

namespace vexa::fmm {

// Takes over better values from neighbouring blocks, and pushes the improved cells. Returns their number.
std::int64_t SeedSources(Tiles& tiles, std::span<const StatePixels* const> neighbours, CellQueue& queue);

// Pushes all cells that have a value.
void seedReached(Tiles& tiles, CellQueue& queue);

}  // namespace vexa::fmm

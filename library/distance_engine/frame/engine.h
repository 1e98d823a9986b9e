#pragma once
// The distance engine: accumulates the least cost of reaching each cell from the nearest source cell.
//
// A raster is worked on in blocks that reach into each other by a margin. For each block the caller
//   1. creates it: the inputs are read and the sources marked, nothing spreads yet;
//   2. runs it, again whenever a neighbour reports a change on the side towards it, until no block changes any more;
//   3. writes its results.
// Without its margin, a block must not be narrower than the margin, because its neighbours only see this block. Some
// runs need a single block, see `DistanceSettings::canBeCut`.

#include "distance_engine/frame/cells.h"
#include "distance_engine/frame/run_state.h"

#include <array>
#include <span>

namespace vexa::fmm {

// Reads the inputs of all cells.
void CreateEngineBlock(Tiles& tiles);

struct RunRequest {
    bool isFirstRun = true;  // the first run of this block, in which its own sources spread
    std::span<const StatePixels* const> changedNeighbours;  // whose better values are taken over before the run
};

struct RunReport {
    bool hasChanged = false;
    bool valueWarning = false;  // see FmmRunState
    // Number of changed cells that each of `blocksAround` can see, which then gets `Tiles::stateFor` it.
    std::array<std::int64_t, 8> changes{};
};

RunReport runEngineBlock(Tiles& tiles, const RunRequest& request);

// Writes the results of the block, without its margins.
void WriteEngineOutputs(Tiles& tiles);

}  // namespace vexa::fmm

#pragma once
// The distance engine: from source cells it accumulates the least cost of reaching every other cell.
//
// A raster is worked on in blocks that reach into each other by a margin. For each block the caller
//   1. creates it: the inputs are read and the sources marked, nothing spreads yet;
//   2. runs it, again whenever a neighbour reports a change on the side towards it, until no block changes any more;
//   3. writes its results.
// Without its margin a block must not be narrower than that: its neighbours couldn't see past it. Some runs should be one
// block, see `DistanceSettings::canBeCut`.
//
// The cells may stay in memory from one step to the next, or be flushed to the host's state and read again.

#include "distance_engine/frame/cells.h"
#include "distance_engine/frame/run_state.h"

#include <array>
#include <optional>
#include <span>

namespace vexa::fmm {

// Reads all inputs of cells that come from the inputs.
void CreateEngineBlock(Tiles& tiles);

struct RunRequest {
    bool first = true;                                      // the first run of this block: its own sources spread
    std::span<const StatePixels* const> changedNeighbours;  // whose better values are taken over before the run
    // Set when four blocks were joined to this one: the corner in which they met. Their old borders are crossed anew.
    std::optional<Position> centre;
};

struct RunReport {
    bool changed = false;
    bool valueWarning = false;  // see FmmRunState
    // Cells changed within reach of a neighbour: to the west, north, east, south, north-west, north-east, south-east
    // and south-west. The strips to hand over are twice as wide as the margin.
    std::array<std::int64_t, 8> changes{};
};

RunReport RunDistance(Tiles& tiles, const RunRequest& request);

// Writes the results of the block without its margins.
void WriteEngineOutputs(Tiles& tiles);

}  // namespace vexa::fmm

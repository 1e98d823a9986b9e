#pragma once
// Network distance: the way from a source leads from cell to neighbouring cell, in eight directions.

#include "distance_engine/frame/run_state.h"

namespace vexa::fmm {

// Spreads the values of the cells that wait in `run.queue` until the run ends.
void PropagateNetworkDistance(FmmRunState& run);

}  // namespace vexa::fmm

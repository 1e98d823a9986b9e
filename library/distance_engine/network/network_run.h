#pragma once
// Network distance: paths lead from cell to neighbouring cell, in eight directions.

#include "distance_engine/frame/run_state.h"

namespace vexa::fmm {

// Spreads the values of the cells in `run.queue` until the run ends.
void PropagateNetworkDistance(FmmRunState& run);

}  // namespace vexa::fmm

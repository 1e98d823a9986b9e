#pragma once
// Fast marching (Sethian 1996): the front crosses the ground between cells instead of moving from neighbour to
// neighbour, so distances are right in all directions, not only in eight.

#include "distance_engine/frame/run_state.h"

namespace vexa::fmm {

// Spreads the values of the cells in `run.queue` until the run ends. The settings of `run.tiles` determine the rule:
// planar or geodesic, with or without a surface or factors.
void propagateFastMarching(FmmRunState& run);

}  // namespace vexa::fmm

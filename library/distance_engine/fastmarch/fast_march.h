#pragma once
// Distance by fast marching: instead of hopping from neighbour to neighbour the front crosses the ground between them,
// so that distances hold in every direction and not only in eight.

#include "distance_engine/frame/run_state.h"

namespace vexa::fmm {

// Spreads the values of the cells that wait in `run.queue` until the run ends. The settings of `run.tiles` say which
// of the rules applies: in the plane or on the spheroid, with or without a surface or factors.
void PropagateFastMarching(FmmRunState& run);

}  // namespace vexa::fmm

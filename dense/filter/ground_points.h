// Tells the ground apart from what stands on it. The lowest points of larger cells show the ground below all objects up to
// the size that the task names; then all points that lie on this ground belong to it.
#pragma once

#include "dense/task.h"

namespace vexa {

// Writes all points in the extent of the task with their new classes. The clouds may reach beyond it, so that the ground
// goes on in the next tile.
void classifyGround(const Task& task);

}  // namespace vexa

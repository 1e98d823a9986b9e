// Writes the ground that photos show as a point cloud. The task names one pair ("limage" and "rimage"), or many photos
// ("images") with the pairs among them ("stereoPairs"), whose clouds are joined.
#pragma once

#include "dense/task.h"

namespace vexa {

void matchPhotos(const Task& task);

}  // namespace vexa

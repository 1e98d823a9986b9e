// Tells which set of datum transformations has changed, beside the count of all changes (`transformationChanges`).
#pragma once

#include <vexa/spatial_reference.h>

#include <cstdint>

namespace vexa {

// The count of all changes when this set last changed. Null stands for the set of the process.
uint64_t lastChangeOf(IGeoTransformationOperationSet* set);

}  // namespace vexa

// Finds out the interior of cameras from the images themselves, as far as these settle it: photos that look straight down from one
// height fit any focal length.
#pragma once

#include "adjustment_engine/bundle.h"

namespace vexa {

struct InteriorPart {
    const char* name;
    int first, end;  // among BundleOptions::Interior
};
inline constexpr InteriorPart focalLengthPart{"focal length", BundleOptions::focalLength, BundleOptions::principalX},
    principalPointPart{"principal point", BundleOptions::principalX, BundleOptions::k1},
    lensPart{"lens", BundleOptions::k1, BundleOptions::interiorCount},
    radialPart{"lens", BundleOptions::k1, BundleOptions::p1};

// Lets a part of a camera move as far as a real one might be off.
void release(const InteriorPart& part, const BlockCamera& camera, BundleOptions::Freedom& freedom);

struct Unsettled {
    size_t camera;
    const char* part;  // that goes back to what was told, and is fixed in the options now
};
// Adjusts the block with those cameras that the options let move. They may have moved before: `told` is how they began.
// A focal length that the images contradict stays as they have it, however roughly they tell it.
std::vector<Unsettled> calibrate(Block& block, BundleOptions& options, const std::vector<BlockCamera>& told);

}  // namespace vexa

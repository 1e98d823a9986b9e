// Finds out the interior of cameras from the images themselves, as far as these settle it: photos that look straight down from one
// height fit any focal length.
#pragma once

#include "adjustment_engine/bundle.h"

namespace vexa {

struct InteriorPart {
    const char* name;
    int first, end;  // among BundleTerms::Interior
};
inline constexpr InteriorPart focalLengthPart{"focal length", BundleTerms::focalLength, BundleTerms::principalX},
    principalPointPart{"principal point", BundleTerms::principalX, BundleTerms::k1},
    lensPart{"lens", BundleTerms::k1, BundleTerms::interiorCount}, radialPart{"lens", BundleTerms::k1, BundleTerms::p1};

// Lets a part of a camera move as far as a real one might be off.
void release(const InteriorPart& part, const BlockCamera& camera, BundleTerms::Freedom& freedom);

struct Unsettled {
    size_t camera;
    const char* part;  // that goes back to what was told, and is fixed in the terms now
};
// Adjusts the block with those cameras that the terms let move. They may have moved before: `told` is how they began.
// A focal length that the images contradict stays as they have it, however roughly they tell it.
std::vector<Unsettled> calibrate(Block& block, BundleTerms& terms, const std::vector<BlockCamera>& told);

}  // namespace vexa

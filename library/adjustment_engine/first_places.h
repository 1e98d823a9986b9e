// Finds the approximate orientations from which the adjustment of a block starts. Most images record where they were
// taken and how the camera was turned, and an adjustment gets from there to the truth. When it leads some images
// astray, or headings weren't recorded, the orientations are found from shared points alone.
#pragma once

#include "adjustment_engine/bundle.h"

namespace vexa {

// A heading with a larger standard deviation, in radians, counts as unknown.
inline constexpr double unknownHeading = 1.5;

// Images whose recorded angles, places or heights contradict what they see.
struct Contradictions {
    std::vector<int32_t> turns, places, heights;
    // Whether the block may be tilted as a whole, as its heights contradict the angles.
    bool isTiltOpen = false;
};

// At first the block's images have their recorded orientations, and the options say how exact these are. Afterwards the
// images are near their true places; those that can't be tied to others aren't `placed`. Recorded values that
// contradict what the images see no longer count in the options.
Contradictions findPlaces(Block& block, BundleOptions& options);

}  // namespace vexa

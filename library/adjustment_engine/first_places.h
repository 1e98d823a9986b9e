// Where the images of a block are to begin with. Most say where they were and how they were turned, and an adjustment gets from there to
// the truth. Where it leads some of them astray, or nobody told of a heading, the places are found from what the images see alone.
#pragma once

#include "adjustment_engine/bundle.h"

namespace vexa {

// Headings known no better than this aren't known at all. Radians.
inline constexpr double unknownHeading = 1.5;

// Images that tell wrong angles, a wrong place, or heights that drift.
struct Contradictions {
    std::vector<int32_t> turns, places, heights;
    // Heights contradict angles, and a flight of one heading doesn't tell how its camera was mounted, either.
    bool isTiltOpen = false;
};

// The block's images stand where they were told to be, and the options say how sure that is. Afterwards they are near their true places;
// those that can't be tied to others aren't `placed`. What was told and contradicts what the images see counts no more in the options.
Contradictions findPlaces(Block& block, BundleOptions& options);

}  // namespace vexa

// Structure from motion: builds a network from nothing but the points that images share. The cameras need no recorded
// places, and all that can be tied to others get one. Position, rotation and scale of the whole network are arbitrary
// until `fitToPlaces` transforms it into a map.
#pragma once

#include "adjustment_engine/bundle.h"

namespace vexa {

struct NetworkOptions {
    std::vector<BundleOptions::Freedom> cameras;  // how far interiors may move, as in BundleOptions
    double tolerance = 4;                         // pixels by which good sights may miss while the network grows
    // Called regularly during the work, which an exception from it ends.
    std::function<void(size_t placed)> checkpoint = [](size_t) {};
    std::function<void()> lastRound = [] {};  // the same, during the last adjustment of all
};

// Returns how many images are `placed`, or 0 without a network. A network has at least three images, or all images of a
// smaller block. Sights that contradict the rest are out of use afterwards.
size_t buildNetwork(Block& block, const NetworkOptions& options = {});

// Fits a network to the `recordedImages` places of its images, as far as these are `placed`. False when they don't determine the
// transformation.
bool fitToPlaces(Block& block, const std::vector<BlockImage>& recordedImages);

}  // namespace vexa

// Builds a block from nothing but what its images see: no camera has a place before, and all that can be tied to others have one
// after. Where the whole lies, how it is turned and how large it is, is by chance; `bringToPlaces` brings it into a map.
#pragma once

#include "adjustment_engine/bundle.h"

namespace vexa {

struct NetworkOptions {
    std::vector<BundleOptions::Freedom> cameras;  // as in BundleOptions: lenses to find out, too
    double tolerance = 4;                         // pixels by which good sights may miss while the network grows
    std::function<void(size_t placed)> checkpoint = [](size_t) {};  // raises what shall end the work
    std::function<void()> lastRound = [] {};  // the same, while all are adjusted that have a place
};

// Gives how many images have a place (`placed`); 0 where there is no network, which takes three
// of them or all that there are. Sights that contradict the rest are out of use.
size_t buildNetwork(Block& block, const NetworkOptions& options = {});

// Moves a network to the places that `known` has for its images, as far as these are `placed`. False when these don't settle it.
bool bringToPlaces(Block& block, const std::vector<BlockImage>& known);

}  // namespace vexa

// Builds a network of images that needs no known places, and reports progress.
#pragma once

#include "adjustment_engine/network.h"
#include "registration/orientation/network_input.h"

namespace vexa {

// Returns how many images have a place in the network, which has a frame of its own. `message` is the number of the
// text beside the progress bar.
size_t buildNetwork(const Job& job, Block& block, int32_t message, std::vector<BundleOptions::Freedom> cameras = {});

// Frees all cameras whose lens isn't known yet: what bends the pictures would also bend the network. Cameras with few
// images have too little to calibrate by.
std::vector<BundleOptions::Freedom> withoutLens(const Block& block);

// The checkpoint of a further adjustment, which moves the progress bar in each of its rounds.
std::function<void()> checkpointOf(const Job& job, int32_t message);

// Chooses the rows of orientation tables that get results.
inline constexpr auto ofImages = "ImageID > 0";
inline constexpr auto withoutRows = "The table of orientations has no row for any of these images.";

HRESULT reportNothingDone(const std::string& why);  // S_FALSE, with a text that callers can ask for

}  // namespace vexa

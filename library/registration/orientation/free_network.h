// A network of images that needs no place before, with its progress.
#pragma once

#include "adjustment_engine/network.h"
#include "registration/orientation/network_input.h"

namespace vexa {

// How many images have a place in it, in a frame of their own. Tells progress under the message of this number.
size_t buildNetwork(const Job& job, Block& block, int32_t message, std::vector<BundleOptions::Freedom> cameras = {});

// What a further adjustment asks in each of its rounds, which its bar counts.
std::function<void()> checkpointOf(const Job& job, int32_t message);

// Of tables of orientations, into which the results come.
inline constexpr auto ofImages = "ImageID > 0";
inline constexpr auto withoutRows = "The table of orientations has no row for any of these images.";

HRESULT nothingDone(const std::string& why);  // S_FALSE, with the text for who asks

}  // namespace vexa

// A network of images that needs no place before, brought to where their devices say that they were.
#pragma once

#include "adjustment_engine/network.h"
#include "registration/orientation/network_input.h"

namespace vexa {

// How many images have a place in it, in a frame of their own. Tells progress under the message of this number.
size_t buildNetwork(const Job& job, Block& block, int32_t message, std::vector<BundleTerms::Freedom> cameras = {});

// Moves all to the places that `known` has for the images. False when these don't settle it.
bool bringToPlaces(Block& block, const std::vector<BlockImage>& known);

HRESULT nothingDone(const std::string& why);  // S_FALSE, with the text for who asks

}  // namespace vexa

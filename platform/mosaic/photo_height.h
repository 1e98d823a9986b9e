// Estimates the ground height below photos that don't contain it: they are taken to be as high above the ground as the
// nearest adjusted photo. Without an adjusted neighbour, a photo keeps a default height. Its footprint may then be
// several times too large until the photo is adjusted.
#pragma once

#include "platform/mosaic/mosaic_store.h"

namespace vexa {

// Property of a camera model (IFrameXform3::SetCustomProperty) that marks its ground height as a guess.
inline constexpr auto groundIsGuessed = "GroundIsGuessed";

// Sets the ground height of `photo`, whose `footprint` follows from a guess. False if it stays as it is.
bool guessGroundHeight(ItemRecord& photo, const Shape& footprint, const MosaicStore& catalog);

}  // namespace vexa

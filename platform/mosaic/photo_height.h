// How high photos were taken that don't tell it: as high above the ground as one that was adjusted at the same place. Without such a
// neighbour they keep the usual height, and may be drawn several times too large until they are adjusted themselves.
#pragma once

#include "platform/mosaic/mosaic_store.h"

namespace vexa {

// The property of a camera's model (IFrameXform3::SetCustomProperty) that says that its ground is a guess.
inline constexpr auto groundIsGuessed = "GroundIsGuessed";

// Whether the photo, whose footprint follows from its guessed ground, got another ground.
bool learnHeight(ItemRecord& photo, const Shape& footprint, const MosaicStore& catalog);

}  // namespace vexa

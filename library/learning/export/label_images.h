// Draws labels as images of the chip's size.
#pragma once

#include "learning/export/chip_labels.h"
#include "platform/raster_core/owned_plane.h"

namespace vexa {

// Each pixel gets the class of the feature there; the last one where features overlap. Without classes it gets 1.
OwnedPlane imageOfClasses(const std::vector<ChipLabel>& labels, bool haveClasses, int32_t background, int32_t width,
                          int32_t height);

// Draws each label with a number of its own. Overlapping labels go into separate bands, so that none covers another.
// Numbers start at 1 in each band. Labels that cover no pixel are left out.
std::vector<OwnedPlane> imageOfEach(const std::vector<const ChipLabel*>& labels, int32_t width, int32_t height);

bool hasContent(std::span<const Plane> planes);  // whether any valid pixel differs from 0

}  // namespace vexa

// Labels as images of a chip's size.
#pragma once

#include "learning/export/chip_labels.h"
#include "platform/raster_core/owned_plane.h"

namespace vexa {

// Each pixel has the class of what it shows, the last one where several lie; or 1 where there are no classes.
OwnedPlane imageOfClasses(const std::vector<ChipLabel>& labels, bool haveClasses, int32_t background, int32_t width,
                          int32_t height);

// Each label has a number, from 1 on in every band: as many bands as it takes for none to hide a pixel of another. Those that
// cover no pixel have no number.
std::vector<OwnedPlane> imageOfEach(const std::vector<const ChipLabel*>& labels, int32_t width, int32_t height);

bool hasContent(std::span<const Plane> planes);  // a valid pixel that isn't 0

}  // namespace vexa

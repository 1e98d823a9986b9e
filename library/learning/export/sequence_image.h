// The part of an image in a sequence that is cut into chips. It is limited to the requested extent, to the surroundings
// of labelled features, and to the ground that all images of a chip show.
#pragma once

#include <vexa/raster.h>

#include "learning/export/chip_options.h"
#include "learning/export/feature_source.h"

namespace vexa {

struct SequenceImage {
    // `others` show the same ground, or have the same pixels if images are exported in their own coordinates.
    SequenceImage(const Args& args, const ChipOptions& options, IRaster* image,
                  const std::vector<Ref<IRaster>>& others = {});

    ImagePlace wholeImage;
    GridGeometry cells;  // the grid that is cut into chips; empty if nothing is to be exported
    Box2 area;           // features in this area get centred chips
};

}  // namespace vexa

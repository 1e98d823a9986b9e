// What of an image of a sequence is cut into chips: what the environment asks for, near labelled features, where all images
// of a chip show something.
#pragma once

#include <vexa/raster.h>

#include "learning/export/chip_options.h"
#include "learning/export/feature_source.h"

namespace vexa {

struct SequenceImage {
    // `others` show the same ground, or the same pixels where images are taken in their own space.
    SequenceImage(const Args& args, const ChipOptions& options, IRaster* image,
                  const std::vector<Ref<IRaster>>& others = {});

    ImagePlace whole;
    GridGeometry cells;  // that chips are cut from; none where nothing is asked for
    Box2 area;           // in which features get chips of their own
};

}  // namespace vexa

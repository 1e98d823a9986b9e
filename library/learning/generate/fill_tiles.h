// A raster made tile by tile into one that is there: what fails is tried again, and what still fails is kept with the output, so
// that a later run makes just that.
#pragma once

#include "learning/generate/tile_settings.h"

#include <optional>

namespace vexa {

struct TileFilling {
    Ref<IRasterDataset> input, output;
    Ref<IEnvelope> extent;  // only tiles that it touches; null: all
    std::optional<int32_t>
        mosaicOperator;  // how the input is merged with what the output holds; none: it replaces that
};
void fillTiles(const TileSettings& settings, const TileFilling& job, ITrackCancel* cancel);

}  // namespace vexa

// Generates a raster tile by tile into an existing output. Failed tiles are tried again. The tiles that still fail are
// logged with the output, so that a later run can fill just these.
#pragma once

#include "learning/generate/tile_settings.h"

#include <optional>

namespace vexa {

struct TileFilling {
    Ref<IRasterDataset> input, output;
    Ref<IEnvelope> extent;                  // restricts the run to tiles that it touches; null: all
    std::optional<int32_t> mosaicOperator;  // how the input is merged with existing pixels; none: it replaces them
};
void fillTiles(const TileSettings& settings, const TileFilling& job, ITrackCancel* cancel);

}  // namespace vexa

// Pyramids and statistics of a dataset, for the commands that do this and for those that end with it. `args` say how, by
// the same names everywhere: "Levels", "Resampling", "Compression", "Quality"; "SkipX", "SkipY", "IgnoreValues".
#pragma once

#include <vexa/raster_dataset.h>

#include "command/args.h"

namespace vexa {

Variant nameOf(const Ref<IRasterDataset>& dataset);  // what such commands answer
void buildPyramidsOf(const Ref<IRasterDataset>& dataset, const Args& args);
void computeStatisticsOf(const Ref<IRasterDataset>& dataset, const Args& args);

}  // namespace vexa

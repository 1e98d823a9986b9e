// Pyramids and statistics of a dataset, for the commands that do this and for those that end with it. `args` say how, by
// the same names everywhere.
#pragma once

#include <vexa/raster_dataset.h>

#include "command/args.h"

namespace vexa {

inline constexpr char pyramidArguments[] =
    "[Levels:number Resampling:0=nearest|1=bilinear|2=cubic|3=majority "
    "Compression:JPEG|LZW|DEFLATE|ZSTD|PACKBITS|LERC|WEBP|NONE Quality:number]";
inline constexpr char statisticsArguments[] = "[SkipX:number SkipY:number IgnoreValues:numbers]";

Variant nameOf(const Ref<IRasterDataset>& dataset);  // what such commands answer
void buildPyramidsOf(const Ref<IRasterDataset>& dataset, const Args& args);
void computeStatisticsOf(const Ref<IRasterDataset>& dataset, const Args& args);
// Those that somebody has found already, an IStatsHistogram3 a band, finished. False when a band has none, as none of its
// pixels is valid; the others' are kept.
bool keepStatistics(const Ref<IRasterDataset>& dataset, IArray* found, int32_t skipX, int32_t skipY,
                    const std::vector<double>& ignored);

}  // namespace vexa

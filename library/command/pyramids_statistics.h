// Builds pyramids and computes statistics of a dataset, for the commands with this task and for others that end with
// it. The options in `args` have the same names in all of them.
#pragma once

#include <vexa/raster_dataset.h>

#include "command/args.h"

namespace vexa {

inline constexpr char pyramidArguments[] =
    "[Levels:number Resampling:0=nearest|1=bilinear|2=cubic|3=majority "
    "Compression:JPEG|LZW|DEFLATE|ZSTD|PACKBITS|LERC|WEBP|NONE Quality:number]";
inline constexpr char statisticsArguments[] = "[SkipX:number SkipY:number IgnoreValues:numbers]";

Variant nameOf(const Ref<IRasterDataset>& dataset);  // the result of these commands
void buildPyramidsOf(const Ref<IRasterDataset>& dataset, const Args& args);
void computeStatisticsOf(const Ref<IRasterDataset>& dataset, const Args& args);
// Stores statistics that were computed elsewhere, a finished IStatsHistogram3 for each band. A band without valid
// pixels has none: then the result is false, and the other bands are stored.
bool keepStatistics(const Ref<IRasterDataset>& dataset, IArray* found, int32_t skipX, int32_t skipY,
                    const std::vector<double>& ignored);

}  // namespace vexa

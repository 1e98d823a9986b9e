// Reads a whole raster tile by tile, with progress that hosts can see and cancel.
#pragma once

#include <vexa/raster.h>

#include "platform/core/messages.h"
#include "platform/core/progress.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_core/read_tiles.h"
#include "platform/raster_store/filled_windows.h"

namespace vexa {

constexpr int32_t statisticsTileWidth = 4096, statisticsTileHeight = 256;

inline SourceBands bandsToRead(IRaster* raster) {
    if (!raster) fail(E_FAIL, "There is no raster to read.");
    return pixelsOf(raster);
}
inline int64_t tileCountOf(const SourceBands& bands) {
    return static_cast<int64_t>(tilesToRead(*bands.source, statisticsTileWidth, statisticsTileHeight,
                                            {.filledWindows = filledWindowsOf(*bands.source)})
                                    .size());
}
inline void startStatistics(RasterStatusHelper& status, int64_t tiles) {
    status.FireStart(tiles, tiles > 4 ? messageText(message::computingStatistics) : "");
}

// Calls work(planes) for each tile that may have valid pixels, row by row, until it returns false.
template<class Work> void readTiles(IRaster* raster, Work&& work) {
    const SourceBands bands = bandsToRead(raster);
    RasterStatusHelper status;
    startStatistics(status, tileCountOf(bands));
    status.FirePosition(0);
    readTiles(*bands.source, statisticsTileWidth, statisticsTileHeight,
              [&](const CellWindow&, std::span<const Plane> planes) {
                  const bool goesOn = work(planes);
                  status.FireSteps();
                  return goesOn;
              },
              {.filledWindows = filledWindowsOf(*bands.source)});
}

}  // namespace vexa

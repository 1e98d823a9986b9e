// A raster read from its first pixel to its last, with progress that hosts see and may stop.
#pragma once

#include <vexa/raster.h>

#include "platform/core/messages.h"
#include "platform/core/progress.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_core/read_tiles.h"

namespace vexa {

// work(planes) for tile after tile, row by row, until it answers false.
template<class Work> void readTiles(IRaster* raster, Work&& work) {
    constexpr int32_t tileWidth = 4096, tileHeight = 256;
    if (!raster) fail(E_FAIL, "There is no raster to read.");
    const SourceBands bands = pixelsOf(raster);
    const size_t tiles = tilesOf(bands.source->shape()->grid, tileWidth, tileHeight).size();
    RasterStatusHelper status;
    status.FireStart(static_cast<int64_t>(tiles), tiles > 4 ? messageText(message::computingStatistics) : "");
    status.FirePosition(0);
    readTiles(*bands.source, tileWidth, tileHeight, [&](const CellWindow&, std::span<const Plane> planes) {
        const bool goesOn = work(planes);
        status.FireSteps();
        return goesOn;
    });
}

}  // namespace vexa

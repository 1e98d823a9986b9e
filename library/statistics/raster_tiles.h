// A raster read from its first pixel to its last, with progress that hosts see and may stop.
#pragma once

#include <vexa/raster.h>

#include "platform/core/messages.h"
#include "platform/core/progress.h"
#include "platform/raster_core/block_planes.h"

namespace vexa {

// work(planes) for tile after tile, row by row, until it answers false.
template<class Work> void readTiles(IRaster* raster, Work&& work) {
    constexpr int32_t tileWidth = 4096, tileHeight = 256;
    const auto properties = queryAs<IRasterImpl>(raster);
    if (!properties) fail(E_FAIL, "There is no raster to read.");
    int32_t width = 0, height = 0;
    check(properties->get_Width(&width));
    check(properties->get_Height(&height));
    if (width <= 0 || height <= 0) fail(E_FAIL, "The raster has no pixels.");
    const int64_t tiles = int64_t{(width - 1) / tileWidth + 1} * ((height - 1) / tileHeight + 1);
    RasterStatusHelper status;
    status.FireStart(tiles, tiles > 4 ? messageText(630) : "");
    Ref<IPixelBlock> block;
    for (int32_t y = 0, done = 0; y < height; y += tileHeight)
        for (int32_t x = 0; x < width; x += tileWidth) {
            status.FirePosition(done++);
            const int32_t columns = std::min(tileWidth, width - x), rows = std::min(tileHeight, height - y);
            const BlockShape shape = block ? shapeOf(block.get()) : BlockShape();
            if (shape.width != columns || shape.height != rows)
                check(raster->CreatePixelBlock(newPnt(columns, rows).get(), block.out()));
            check(raster->Read(newPnt(x, y).get(), block.get()));
            if (!work(planesOf(block.get()))) return;
        }
}

}  // namespace vexa

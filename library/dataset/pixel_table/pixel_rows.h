// Cells of a raster as the rows and cursors that hosts hold.
#pragma once

#include "dataset/pixel_table/pixel_search.h"
#include "platform/tables/objects.h"

namespace vexa {

// What all rows of a search share.
struct PixelHome {
    Ref<ITable> table;
    SourceBands pixels;
    GridGeometry grid;
    Ref<ISpatialReference> reference, output;  // of the raster; in which shapes are given, if another
};

Ref<IRow> newPixelRow(const std::shared_ptr<const PixelHome>& home, int64_t id);
Ref<ICursor> newPixelCursor(const std::shared_ptr<const PixelHome>& home, const PixelSearch& search);

}  // namespace vexa

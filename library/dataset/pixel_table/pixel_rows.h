// Rows and cursors over the cells of a raster, as hosts hold them.
#pragma once

#include "dataset/pixel_table/pixel_search.h"
#include "platform/tables/objects.h"

namespace vexa {

// The data that all rows of a search share.
struct PixelHome {
    Ref<ITable> table;
    SourceBands pixels;
    GridGeometry grid;
    Ref<ISpatialReference> reference, output;  // that of the raster, and that of the shapes if it differs
};

Ref<IRow> newPixelRow(const std::shared_ptr<const PixelHome>& home, int64_t id);
Ref<ICursor> newPixelCursor(const std::shared_ptr<const PixelHome>& home, const PixelSearch& search);

}  // namespace vexa

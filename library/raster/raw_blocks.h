// Pixels in the blocks in which they are kept, and what there is to know of them. A class says how its blocks lie
// and how one is read and written; levels above 0 are pyramids, each half the size of the one before.
#pragma once

#include <vexa/raster.h>

#include "platform/com/give.h"
#include "platform/com/object.h"
#include "platform/com/variant.h"
#include "platform/geometry/spatial_reference.h"
#include "platform/raster_core/grid_geometry.h"
#include "platform/raster_core/pixel_type.h"

namespace vexa {

struct BlockLayout {
    GridGeometry grid;
    SpatialReference reference;
    rstPixelType type = PT_U8;
    int32_t bands = 0, blockWidth = 0, blockHeight = 0;
    int32_t levels = 0;  // of pyramids
    Variant noData;

    GridGeometry at(int32_t level) const;
};
Ref<IRasterInfo> newRasterInfo(const BlockLayout& layout);

class RawBlocks : public IRawBlocks {
public:
    using Interfaces = Answers<IRawBlocks>;

    HRESULT get_RasterInfo(IRasterInfo** info) override;
    HRESULT CreatePixelBlock(IPixelBlock** block) override;
    HRESULT ReadBlock(int32_t level, int32_t column, int32_t row, int32_t band, IPixelBlock* block) override;
    HRESULT WriteBlock(int32_t level, int32_t column, int32_t row, int32_t band, IPixelBlock* block) override;
    HRESULT Flush() override;

protected:
    virtual BlockLayout layout() = 0;
    // (x, y): the block's upper left cell at its level; a band below 0 stands for all.
    virtual void readBlock(const BlockLayout& layout, int32_t level, int32_t x, int32_t y, int32_t band,
                           IPixelBlock* block) = 0;
    virtual void writeBlock(int32_t x, int32_t y, int32_t band, IPixelBlock* block) = 0;
    virtual void flushBlocks() = 0;
};

}  // namespace vexa

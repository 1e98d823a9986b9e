// Access to pixels in the blocks in which they are stored. A derived class says how the blocks lie and how one is read
// and written. Levels above 0 are pyramid levels, each half the size of the one before.
#pragma once

#include <vexa/raster.h>

#include "platform/com/object.h"
#include "platform/raster_core/pixel_source.h"

namespace vexa {

GridGeometry gridOfLevel(const GridGeometry& grid, int32_t level);

class RawBlocks : public IRawBlocks {
public:
    OBJECT_PART(IRawBlocks);

    HRESULT get_RasterInfo(IRasterInfo** info) override;
    HRESULT CreatePixelBlock(IPixelBlock** block) override;
    HRESULT ReadBlock(int32_t level, int32_t column, int32_t row, int32_t band, IPixelBlock* block) override;
    HRESULT WriteBlock(int32_t level, int32_t column, int32_t row, int32_t band, IPixelBlock* block) override;
    HRESULT Flush() override;

protected:
    virtual std::shared_ptr<const SourceShape> blocksShape() = 0;
    // (x, y): the block's upper left cell at its level; a negative band stands for all.
    virtual void readBlock(int32_t level, int32_t x, int32_t y, int32_t band, IPixelBlock* block) = 0;
    virtual void writeBlock(int32_t x, int32_t y, int32_t band, IPixelBlock* block) = 0;
    virtual void flushBlocks() = 0;
};

}  // namespace vexa

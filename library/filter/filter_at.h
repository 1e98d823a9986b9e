// Filters at work on many threads. Ours are read-only once they are set up, and are told with each block where it lies; one
// that can't do so says it. Those of hosts are told beforehand, so that only one block at a time is in them.
#pragma once

#include "filter/filter_reach.h"
#include "platform/geometry/spatial_reference.h"
#include "platform/raster_core/grid_geometry.h"

#include <functional>
#include <memory>

namespace vexa {

// The block that is filtered.
struct BlockPlace {
    GridGeometry raster;
    SpatialReference reference;
    int32_t column = 0, row = 0;  // in the raster; a margin may lie before it
    FilterReach margin;           // belongs to other blocks

    // Any other part of the raster, as it is before this filter; for those that a block doesn't tell enough. None where only
    // blocks are known. What was found holds as long as `pixels` lives and the revision stays.
    std::function<void(int32_t column, int32_t row, IPixelBlock* block)> readBefore;
    std::weak_ptr<const void> pixels;
    uint64_t revision = 0;
};

struct IFilterAt : IUnknown {
    static constexpr Guid iid{"B0D1C6E2-5A0E-4C8B-9B54-7C1C2E6F4D13"};
    virtual bool IsSerial() = 0;  // blocks have to come one after the other, in order
    virtual HRESULT FilterAt(const BlockPlace& place, IPixelBlock* block) = 0;
};

bool isSerial(IPixelFilter* filter);
void filterAt(IPixelFilter* filter, const BlockPlace& place, IPixelBlock* block);

}  // namespace vexa

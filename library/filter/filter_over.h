// A filter as a source of pixels. Each of ours gives one over another source, with the settings that it has at that moment;
// the source is read-only, so that many threads may read it, and a chain is one over the other. Filters of hosts, and those
// that count what they see, get one block after the other instead.
#pragma once

#include <vexa/pixel_filter.h>
#include <vexa/raster.h>

#include "filter/filter_reach.h"
#include "filter/open_source.h"

namespace vexa {

struct IFilterOver : IUnknown {
    static constexpr Guid iid{"B0D1C6E2-5A0E-4C8B-9B54-7C1C2E6F4D14"};
    // Null: it wants blocks. `method` is for filters that lay other rasters over the source.
    virtual OpenPixels Over(const OpenPixels& source, rstResamplingTypes method) = 0;
    virtual uint64_t GetRevision() = 0;  // another one after each change of what it does
};

// Null as above; no filter leaves the source as it is. And what is made by blocks.
OpenPixels sourceOver(const OpenPixels& source, IPixelFilter* filter, rstResamplingTypes method);
OpenPixels blocksThrough(IPixelFilter* filter, const OpenPixels& source);

// What a filter does is the same as long as this is.
struct FilterState {
    uint64_t revision = 0;
    FilterReach reach;
    static FilterState of(IPixelFilter* filter);
    bool operator==(const FilterState&) const = default;
};

// Changes planes in place: bands from `first` on, which lie in these cells of the source.
using WorkOnPlanes = std::function<void(int32_t first, const CellWindow& cells, std::span<const Plane> planes)>;
enum class FilteredBands { each, together };  // whether it needs to see them all
// Work that looks around mixes what it sees, whatever `kept` says.
OpenPixels changedBy(WorkOnPlanes work, const OpenPixels& source, const FilterReach& reach = {},
                     FilteredBands bands = FilteredBands::each, Kept kept = Kept::values);

}  // namespace vexa

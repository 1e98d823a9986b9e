// Filters as pixel sources. A filter of this library makes a read-only source over another source, with a copy of its
// present settings. Many threads may read it, and chains are sources over sources. Filters of hosts, and filters that
// count pixels, get one block after the other instead.
#pragma once

#include <vexa/pixel_filter.h>
#include <vexa/raster.h>

#include "filter/filter_reach.h"
#include "filter/open_source.h"

namespace vexa {

struct IFilterOver : IUnknown {
    static constexpr Guid iid{"B0D1C6E2-5A0E-4C8B-9B54-7C1C2E6F4D14"};
    // Null for filters that need blocks. `method` is the resampling for filters that combine the source with other
    // rasters.
    virtual OpenPixels Over(const OpenPixels& source, rstResamplingTypes method) = 0;
    virtual uint64_t GetRevision() = 0;  // changes whenever the filter's settings change
};

// `sourceOver` returns null for filters that need blocks, and the source itself without a filter. `blocksThrough` makes
// a source that runs the filter block by block.
OpenPixels sourceOver(const OpenPixels& source, IPixelFilter* filter, rstResamplingTypes method);
OpenPixels blocksThrough(IPixelFilter* filter, const OpenPixels& source);

// Two equal states mean that the filter hasn't changed in between.
struct FilterState {
    uint64_t revision = 0;
    FilterReach reach;
    static FilterState of(IPixelFilter* filter);
    bool operator==(const FilterState&) const = default;
};

// Changes planes in place: bands from `first` on, whose pixels are the given cells of the source.
using WorkOnPlanes = std::function<void(int32_t first, const CellWindow& cells, std::span<const Plane> planes)>;
enum class FilteredBands { each, together };  // whether the work needs one band at a time or all bands
// Work with a window (`reach`) mixes neighbouring values, so it never keeps single values, whatever `kept` is.
OpenPixels changedBy(WorkOnPlanes work, const OpenPixels& source, const FilterReach& reach = {},
                     FilteredBands bands = FilteredBands::each, Kept kept = Kept::values);

}  // namespace vexa

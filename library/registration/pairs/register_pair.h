// Two images of one ground that lie on it more or less well: what one shows is found in the other.
//
//     const std::vector<MapLink> links = matchImages(*shownIn(raster, map), *shownIn(reference, map));
//
// First as wholes, in coarse cells, however far the first one is off and turned; then piece by piece in their own cells.
#pragma once

#include <vexa/ref.h>

#include "platform/raster_core/pixel_source.h"

#include <vector>

namespace vexa {

struct IRaster;
struct ISpatialReference;

Ref<ISpatialReference> referenceShown(IRaster* raster);  // raises E_INVALIDARG without a raster

// One grey band of a raster as it is shown, in a map, in cells of this size or in its own; the raster stays as it is. `extractBand`
// as in GrayOptions.
std::shared_ptr<const PixelSource> shownIn(IRaster* raster, const SpatialReference& map, bool extractBand,
                                           Coord cell = {0, 0});

struct PairOptions {
    int32_t blockSize = 512, blockCount = 9;  // pieces that are compared: pixels a side, and how many
    double density = 1;                       // corners in each ninth of a piece that are looked for; 0: all
    int32_t expand = -1;  // how far off the first image may be where no coarse look tells; -1: a quarter block
    bool looksCoarse = true;
    bool coarseIsEnough = false;
    Coord coarseCell{0, 0};  // 0: as large as two blocks need
    bool extractBand = false;
};

struct MapLink {
    Coord from, to;  // on the map by the first image and by the second
    double correlation = 0;
};
// Raises E_FAIL when the two have no ground in common or nothing was found.
std::vector<MapLink> matchImages(IRaster* first, IRaster* second, const SpatialReference& map,
                                 const PairOptions& options = {});

}  // namespace vexa

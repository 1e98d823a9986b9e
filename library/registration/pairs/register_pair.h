// Finds what one image shows in another, when both lie on the ground more or less well.
//
//     const std::vector<MapLink> links = matchImages(raster, reference, map).links;
//
// The images are first compared as wholes, in coarse cells, however far the first one is off and rotated. Then they are
// compared piece by piece in their own cells.
#pragma once

#include <vexa/ref.h>

#include "platform/raster_core/pixel_source.h"
#include "registration/base/gray_band.h"

#include <vector>

namespace vexa {

struct IRaster;
struct ISpatialReference;

Ref<ISpatialReference> referenceShown(IRaster* raster);  // raises E_INVALIDARG without a raster

// One grey band of a raster as it is shown, in the given map, with cells of the given size or of its own. The raster
// stays as it is.
std::shared_ptr<const PixelSource> shownIn(IRaster* raster, const SpatialReference& map, const GrayOptions& options,
                                           Coord cell = {0, 0});

struct PairOptions {
    int32_t blockSize = 512, blockCount = 9;  // pieces that are compared: pixels along a side, and how many
    double density = 1;                       // corners that are searched in each ninth of a piece; 0: all
    // How far off the first image may be when the coarse comparison fails; -1: a quarter block.
    int32_t expand = -1;
    bool looksCoarse = true;
    bool coarseIsEnough = false;
    Coord coarseCell{0, 0};  // 0: so large that an image takes at most two blocks along a side
    bool extractBand = false;
};

struct MapLink {
    Coord from, to;  // the place on the map by the first image and by the second
    double correlation = 0;
};
struct ImageLinks {
    std::vector<MapLink> links;
    // Few details matched, so the place may be wrong: two map sheets with the same frame match in this way, too.
    bool hasFewDetails = false;
};
// Raises E_FAIL when the images have no ground in common, or nothing was found.
ImageLinks matchImages(IRaster* first, IRaster* second, const SpatialReference& map, const PairOptions& options = {});

}  // namespace vexa

// What balancing has to know of the pixels of one image: how bright it is around each place, and what it adds to the
// brightness of the whole mosaic. It depends on nothing but its arguments, so any number of images may be measured at
// once.
#pragma once

#include "color/color_settings.h"
#include "color/image_colors.h"
#include "color/level_map.h"
#include "color/local_surface.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_core/plane_correction.h"

#include <functional>
#include <optional>

namespace vexa {

struct ImageMeasures {
    std::optional<LevelMap> preStretch;
    std::vector<BandColors> stretched;  // what the image has then, band after band; none: as it had
    LocalSurface local;                 // without holes; no means: nothing that counts was seen
    CellWindow touched;                 // of the mosaic's grid
    std::vector<Moments> parts;  // of these cells, row after row, band after band; pixels that have been stretched
};

// Of an image's own values and the mosaic's: what joined later may be brighter than all before.
ValueRange ownRange(const ImageColors& image, const MosaicColors& mosaic);
// Nothing when the settings ask for none.
std::optional<LevelMap> preStretchOf(const ImageColors& image, const MosaicColors& mosaic,
                                     const ColorSettings& settings);
// `grid` lies over the whole mosaic. Where a mask covers the image and has no valid pixel, the image counts for nothing.
// `goesOn` is called every so often, and raises what shall end it.
ImageMeasures measureImage(const SourceBands& pixels, const ImageColors& image, const MosaicColors& mosaic,
                           const GridGeometry& grid, const ColorSettings& settings, const SourceBands& mask = {},
                           const std::function<void()>& goesOn = {});

// How wide the surroundings are, in the map, by which the brightness of an image is told at a place.
double surroundingsOf(const Box2& extent, double cellSize);

// What the pixels of an image have as a correction shows them.
std::vector<BandColors> shownColors(const SourceBands& pixels, const ImageColors& image, const MosaicColors& mosaic,
                                    const PlaneCorrection& correction);

}  // namespace vexa

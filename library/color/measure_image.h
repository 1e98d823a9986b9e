// Measures one image for balancing: its brightness around each place, and its contribution to the brightness of the
// whole mosaic. The result depends on the arguments only, so any number of images may be measured in parallel.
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
    std::vector<BandColors> stretchedColors;  // statistics of each band after the stretch; empty without a stretch
    LocalSurface localSurface;                // gaps are filled; without means if no pixel counted
    CellWindow touchedCells;                  // cells of the mosaic's grid that the image touches
    // Contributions to these cells, band by band and row by row, measured after the stretch.
    std::vector<Moments> parts;
};

// The mosaic's range, extended by the image's own values: an image that is added later may be brighter.
ValueRange ownRange(const ImageColors& image, const MosaicColors& mosaic);
// The stretch before all measuring; empty if the settings ask for none.
std::optional<LevelMap> preStretchOf(const ImageColors& image, const MosaicColors& mosaic,
                                     const ColorSettings& settings);
// `grid` covers the whole mosaic. Pixels that `mask` excludes don't count. `goesOn` is called regularly, and may throw
// to cancel.
ImageMeasures measureImage(const SourceBands& pixels, const ImageColors& image, const MosaicColors& mosaic,
                           const GridGeometry& grid, const ColorSettings& settings, const SourceBands& mask = {},
                           const std::function<void()>& goesOn = {});

// Width, in map units, of the area over which the brightness around a place is averaged.
double surroundingsOf(const Box2& extent, double cellSize);

// Statistics of an image's pixels after `correction`, by band.
std::vector<BandColors> shownColors(const SourceBands& pixels, const ImageColors& image, const MosaicColors& mosaic,
                                    const PlaneCorrection& correction);

}  // namespace vexa

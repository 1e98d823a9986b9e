// Brings images of any grid and reference into a common grid: their extents there, their cell size, and their pixels.
#pragma once

#include <vexa/raster.h>

#include "platform/raster_core/pixel_source_object.h"

#include <optional>
#include <vector>

namespace vexa {

// The extents of the images in a reference. Empty for an image without a source, or one that can't be projected.
// Projecting runs on all cores.
std::vector<Box2> extentsIn(const SpatialReference& reference, std::span<const SourceBands> images);
std::pair<double, double> cellIn(const SourceBands& image, const SpatialReference& reference);

// The window of `grid` that a raster with (nearly) the same cells covers.
CellWindow windowOf(const GridGeometry& own, const GridGeometry& grid);

// The first images of a list, as far as they lie in one grid. `shape` is that of all together; it is empty for a single
// image, and for images that already lie in the cells of `grid`.
struct TilesOfOneGrid {
    size_t count = 1;
    std::optional<SourceShape> shape;
};
TilesOfOneGrid firstTiles(const GridGeometry& grid, const SpatialReference& reference,
                          std::span<const SourceBands> images);

// An image in the cells of a grid. In a geographic grid an image appears in each turn of longitude that the grid
// reaches.
struct ImageInGrid {
    SourceBands pixels;
    size_t image;  // its index in the list of images
    Box2 extent;   // in this turn of longitude
};
// The images in the grid's cells, in the same order. Images that already lie in such cells are read directly, all
// others are resampled. Those outside of the grid or without a source are left out.
std::vector<ImageInGrid> broughtInto(const GridGeometry& grid, const SpatialReference& reference,
                                     std::span<const SourceBands> images, std::span<const Box2> extents,
                                     rstResamplingTypes method);

}  // namespace vexa

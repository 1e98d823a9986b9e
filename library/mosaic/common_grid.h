// How images of any grid and reference come into one: the area that they take there, their cells, and the images themselves.
#pragma once

#include <vexa/raster.h>

#include "platform/raster_core/pixel_source_object.h"

#include <optional>
#include <vector>

namespace vexa {

// Empty for an image without a source, or one that can't be shown there. Those of other references are found on all cores.
std::vector<Box2> extentsIn(const SpatialReference& reference, std::span<const SourceBands> images);
std::pair<double, double> cellIn(const SourceBands& image, const SpatialReference& reference);

// The cells of a grid in which a raster with cells as large lies, or nearly.
CellWindow windowOf(const GridGeometry& own, const GridGeometry& grid);

// What the images are together where they all lie in one grid as they are, but not in this one.
std::optional<SourceShape> togetherElsewhere(const GridGeometry& grid, const SpatialReference& reference,
                                             std::span<const SourceBands> images, rstResamplingTypes method);

// In the cells of a grid. Longitudes go round: an image is there in each turn that the grid reaches.
struct ImageInGrid {
    SourceBands pixels;
    size_t image;  // its place among all
    Box2 extent;   // in this turn
};
// In the images' order. Those that lie in such cells already are read as they are; those that lie outside of the grid, or had no
// source, are left out.
std::vector<ImageInGrid> broughtInto(const GridGeometry& grid, const SpatialReference& reference,
                                     std::span<const SourceBands> images, std::span<const Box2> extents,
                                     rstResamplingTypes method);

}  // namespace vexa

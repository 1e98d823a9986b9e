// Bands that a camera took through lenses of their own, brought onto each other: each is read from a little elsewhere. The raster keeps
// its cells and its place.
#pragma once

#include <vexa/raster_dataset.h>

#include "platform/geometry/planar.h"

namespace vexa {

// Its arguments: the raster, and six numbers for each band, an Affine from cells of the result to those of the band, both counted
// from the centre of the first.
inline constexpr Guid BandAlignmentFunctionId{"5B1F3C62-8D0E-4C7A-9F54-3E6A2D9B7C18"};
inline constexpr auto alignmentOfBands = "Coefficients";

}  // namespace vexa

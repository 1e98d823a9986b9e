// Band alignment: the bands of a camera with one lens per band are resampled onto each other. The raster keeps its grid
// and its place.
#pragma once

#include <vexa/raster_dataset.h>

#include "platform/geometry/planar.h"

namespace vexa {

// Arguments of the function: the raster, and six numbers for each band. The six are an Affine from cells of the result
// to cells of the band, both counted from the centre of the first cell.
inline constexpr Guid BandAlignmentFunctionId{"5B1F3C62-8D0E-4C7A-9F54-3E6A2D9B7C18"};
inline constexpr auto alignmentOfBands = "Coefficients";

}  // namespace vexa

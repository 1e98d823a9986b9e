// What the library does for each resampling method that hosts choose by a code. Whoever needs to know something about a
// method asks here: a new one then needs a row in the table and its kernel in `resample`, and no other code can take it
// for the nearest pixel.
//
// Codes are also stored with rasters, resamplers and storage definitions, which accept any number. Use the function
// with a fallback for these, so that they open and read whatever is stored.
#pragma once

#include <vexa/raster.h>

#include "platform/raster_core/sample_plane.h"

namespace vexa {

// How a pixel is computed when some of the four around its place are invalid or lie beyond the source.
enum class Gaps {
    mean,     // the mean of the valid ones
    nearest,  // the nearest one
    keep,     // the target pixel stays as it is
    filled,   // invalid pixels hold a fill value, which is used as if it were valid; at least one must be valid
};

struct ResamplingMethod {
    rstResamplingTypes code;
    Resampling sampling;     // the kernel; pixel sources, which know no other differences, are read with it
    int32_t kernelSize;      // pixels of the source along each side that a pixel depends on
    Gaps gaps = Gaps::mean;  // of the bilinear kernel
    bool hasBlur = false;    // whether the source is blurred by a Gaussian first, if it is much finer
};

// Raises E_INVALIDARG for an unknown code.
const ResamplingMethod& resamplingMethod(rstResamplingTypes code);
// Takes the method with the code `fallback` for an unknown code.
const ResamplingMethod& resamplingMethod(rstResamplingTypes code, rstResamplingTypes fallback);
// The plain method for what a caller wants of a pixel source.
const ResamplingMethod& resamplingMethod(Resampling sampling);

}  // namespace vexa

// Turns any image into one band from 0 to 1, as matching needs it. Three or more bands are mixed to grey, an opacity
// band is dropped, and the codes of a palette count as its colours. Values are stretched from the darkest to the
// brightest pixel without the outermost thousandth, so that a hot pixel of 16 bits doesn't leave all others black.
// Pixels from all over the image are read for that, which takes seconds in a large one.
//
//     const auto gray = grayBand(Variant(dataset));   // in the image's own cells; of a raster as it is shown
//     gray->read(1, area, plane);                     // of floats, or of bytes from 0 to 255
#pragma once

#include "platform/com/variant.h"
#include "platform/raster_core/pixel_source.h"

namespace vexa {

// The key property in which a dataset names the band that stands for all.
inline constexpr auto referenceBandProperty = "ReferenceBandName";
inline constexpr auto panchromaticBand = "Panchromatic";  // the fine band below pansharpened images

struct GrayOptions {
    bool extractBand = false;  // takes the band that the dataset names, if it exists
    bool bytes = false;        // values from 0 to 255
    bool keepsValues = false;  // doesn't stretch them, for scores that ignore brightness and contrast
    std::optional<Box2> part;  // of the image, in pixels; the rest has no data
};
std::shared_ptr<const PixelSource> grayBand(const Variant& image, const GrayOptions& options = {});

}  // namespace vexa

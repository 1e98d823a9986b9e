// What matching sees of an image: one band from 0 to 1, whatever the image has. Three bands and more become grey, and of grey with an
// opacity the opacity goes. Codes of a palette count as its colours. Values reach from the darkest to the brightest but for
// the outermost thousandth, so that one hot pixel of 16 bits doesn't leave all others black.
//
//     const auto gray = grayBand(Variant(dataset));   // in the image's own cells; of a raster as it is shown
//     gray->read(1, area, plane);                     // of floats, or of bytes from 0 to 255
#pragma once

#include "platform/com/variant.h"
#include "platform/raster_core/pixel_source.h"

namespace vexa {

// By which a dataset tells, among its key properties, the band that stands for all.
inline constexpr auto referenceBandProperty = "ReferenceBandName";
inline constexpr auto panchromaticBand = "Panchromatic";  // of pansharpened images: the fine band below them

struct GrayOptions {
    bool extractBand = false;  // the one that the dataset names, if it names one that is there
    bool bytes = false;        // from 0 to 255
    std::optional<Box2> part;  // of the image, in pixels; all around it isn't there
};
std::shared_ptr<const PixelSource> grayBand(const Variant& image, const GrayOptions& options = {});

}  // namespace vexa

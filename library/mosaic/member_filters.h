// What is done to the pixels of single members before they are put together.
#pragma once

#include <vexa/color_correction.h>

#include "platform/raster_core/pixel_source_object.h"

#include <mutex>

namespace vexa {

// In the image's own cells.
SourceBands throughFilter(const SourceBands& image, rstPixelType type, const Ref<IPixelFilter>& filter);

struct ColorCorrection {
    Ref<IRasterColorCorrection> object;
    std::mutex mutex;  // it serves one thread at a time
};
// The one that a filter holds, or the last one that does in a list of filters; null: none. The filter itself leaves all pixels
// as they are from then on.
std::shared_ptr<ColorCorrection> takeCorrection(IPixelFilter* filter);
Ref<IPixelFilter> newMemberCorrection(const std::shared_ptr<ColorCorrection>& correction, const Ref<IRaster>& member);

}  // namespace vexa

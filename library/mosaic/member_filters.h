// What is done to the pixels of single members before they are put together.
#pragma once

#include <vexa/color_correction.h>

#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_core/plane_correction.h"

#include <mutex>

namespace vexa {

// In the image's own cells.
SourceBands throughFilter(const SourceBands& image, rstPixelType type, const Ref<IPixelFilter>& filter);

struct ColorCorrection {
    Ref<IRasterColorCorrection> object;
    Ref<IItemCorrections> items;  // null: it only knows rasters, not the rows of a catalog
    std::mutex mutex;             // the object serves one thread at a time
};
// The one that a filter holds, or the last one that does in a list of filters; null: none. The filter itself leaves all pixels
// as they are from then on.
std::shared_ptr<ColorCorrection> takeCorrection(IPixelFilter* filter);
SourceBands correctedImage(const SourceBands& image, rstPixelType type,
                           const std::shared_ptr<ColorCorrection>& correction, const Ref<IRaster>& member);
// The image of a row, in the mosaic's grid already; `turned` by so much from where it lies, as longitudes go round.
SourceBands correctedItem(const SourceBands& image, const Ref<IItemCorrections>& corrections, int64_t row,
                          double turned);

// An image whose band of this number tells how opaque its pixels are: where it is 0 there is none, and others show.
SourceBands withoutTransparent(const SourceBands& image, int32_t opacity);
// A picture in which a hole has the value for that in all bands: a single band that has it shows it.
SourceBands withWholePixels(const SourceBands& image);
std::vector<int32_t> colorRolesOf(IRaster* raster);  // of its bands, as BandInfo has them; none: nobody knows

}  // namespace vexa

// Filters for the pixels of single members, applied before the mosaic is put together.
#pragma once

#include <vexa/color_correction.h>

#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_core/plane_correction.h"

#include <mutex>

namespace vexa {

// Filters an image in its own cells, before any resampling.
SourceBands throughFilter(const SourceBands& image, rstPixelType type, const Ref<IPixelFilter>& filter);

struct ColorCorrection {
    Ref<IRasterColorCorrection> object;
    Ref<IItemCorrections> items;  // null: the correction only knows rasters, not the rows of a catalog
    std::mutex mutex;             // the object serves one thread at a time
};
// The colour correction in a filter, or the last one in a list of filters; null if there is none. The correction is
// taken out: the filter itself doesn't change pixels any more.
std::shared_ptr<ColorCorrection> takeCorrection(IPixelFilter* filter);
SourceBands correctedImage(const SourceBands& image, rstPixelType type,
                           const std::shared_ptr<ColorCorrection>& correction, const Ref<IRaster>& member);
// Corrects the image of a row, which is already in the mosaic's grid. `turned`: by how much its longitudes were moved.
SourceBands correctedItem(const SourceBands& image, const Ref<IItemCorrections>& corrections, int64_t row,
                          double turned);

// Uses the band number `opacity` as a mask: pixels with opacity 0 are NoData, and images below show.
SourceBands withoutTransparent(const SourceBands& image, int32_t opacity);
// Makes a pixel NoData only if all bands have the NoData value, as a colour may have that value in a single band.
SourceBands withWholePixels(const SourceBands& image);
std::vector<int32_t> colorRolesOf(IRaster* raster);  // of its bands, as in BandInfo; empty if unknown

}  // namespace vexa

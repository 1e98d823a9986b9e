// Finds the pixel source of a band or raster object. Objects of this system implement IPixelSource; those of a host are
// read through their public interfaces, by one thread at a time.
#pragma once

#include <vexa/ref.h>

#include "platform/raster_core/pixel_source.h"

namespace vexa {

// A range of bands in a source: a single one for a band object, or all bands of a raster.
struct SourceBands {
    std::shared_ptr<const PixelSource> source;
    int32_t firstBand = 1, count = 0;

    void read(const CellArea& area, std::span<const Plane> planes, Resampling resampling = Resampling::nearest) const {
        source->read(firstBand, area, planes, resampling);
    }
    SourceShape shape() const;  // the source's shape with these bands only
};

// Only for use between this system's own libraries, as it passes C++ objects. Change its id when their layout changes.
struct IPixelSource : IUnknown {
    static constexpr Guid iid{"7A0C3C52-3E0B-4B6B-8F49-0E1B6D2C5A01"};
    // Gives the object's present state: later changes of its properties don't affect the source.
    virtual HRESULT GetPixelSource(SourceBands* bands) = 0;
};

SourceBands pixelsOf(IUnknown* bandOrRaster);  // raises E_FAIL for an object without pixels

}  // namespace vexa

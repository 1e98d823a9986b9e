// The source behind a band or a raster object. Objects of either library answer IPixelSource; those of a host are read
// through their public interfaces, by one thread at a time.
#pragma once

#include <vexa/ref.h>

#include "platform/raster_core/pixel_source.h"

namespace vexa {

// Bands of a source: the one that a band object stands for, or all that a raster shows.
struct SourceBands {
    std::shared_ptr<const PixelSource> source;
    int32_t first = 1, count = 0;

    void read(const CellArea& area, std::span<const Plane> planes, Resampling resampling = Resampling::nearest) const {
        source->read(first, area, planes, resampling);
    }
    SourceShape shape() const;  // with these bands alone
};

// Between our own libraries alone: it hands over C++ objects. Its id changes with what they look like.
struct IPixelSource : IUnknown {
    static constexpr Guid iid{"7A0C3C52-3E0B-4B6B-8F49-0E1B6D2C5A01"};
    // The object as it is now: later changes of its properties don't reach the source.
    virtual HRESULT GetPixelSource(SourceBands* bands) = 0;
};

SourceBands pixelsOf(IUnknown* bandOrRaster);  // raises E_FAIL for an object that gives no pixels

}  // namespace vexa

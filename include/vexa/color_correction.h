// Colours of images that shall look alike side by side.
#pragma once

#include <vexa/pixel_filter.h>

namespace vexa {

struct IRasterColorCorrection : IUnknown {
    static constexpr Guid iid{"861A381C-9AD0-4EC4-8C1E-08BE27180846"};
    // Changes a block of the raster's pixels, of which the upper left one stands at `topLeft`, where it lies.
    virtual HRESULT CorrectNamedRasterBlock(IRaster* raster, IPnt* topLeft, IPixelBlock* block) = 0;
};

// A filter that corrects blocks of one raster. In the filter of a mosaic it serves all members, each as itself.
struct IColorCorrectionFilter : IUnknown {
    static constexpr Guid iid{"BEB8D59C-DA5A-40F6-83A6-4F9F8AC53B79"};
    virtual HRESULT get_ColorCorrection(IRasterColorCorrection** correction) = 0;
    virtual HRESULT putref_ColorCorrection(IRasterColorCorrection* correction) = 0;
    virtual HRESULT put_Raster(
        IRaster* raster) = 0;  // whose blocks come; not kept alive; null: it leaves them as they are
};

}  // namespace vexa

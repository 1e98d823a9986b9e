// Reads rasters through their geodata transform, in any grid of the map.
#pragma once

#include <vexa/pixel_access.h>
#include <vexa/raster.h>

namespace vexa {

struct IRasterXformer : IUnknown {
    static constexpr Guid iid{"22803C42-60F8-46B6-9B2C-B0A282CD7324"};
    virtual HRESULT Init(IUnknown* raster) = 0;
    virtual HRESULT Update(IRaster* raster) = 0;  // the same raster after a change; E_UNEXPECTED for another one
    // `topLeft` is a pixel of the grid that Extent and CellSize define.
    virtual HRESULT Read(IPnt* topLeft, IPixelBlock* block) = 0;
    virtual HRESULT get_Extent(IEnvelope** extent) = 0;
    virtual HRESULT put_Extent(IEnvelope* extent) = 0;
    virtual HRESULT get_Width(int32_t* width) = 0;
    virtual HRESULT get_Height(int32_t* height) = 0;
    virtual HRESULT get_CellSize(IPnt** size) = 0;
    virtual HRESULT put_CellSize(IPnt* size) = 0;
    virtual HRESULT get_GeodataXform(IGeodataXform** xform) = 0;
    virtual HRESULT putref_GeodataXform(IGeodataXform* xform) = 0;  // S_FALSE: it was set already
    virtual HRESULT get_PixelResampler(IPixelResampler** resampler) = 0;
    virtual HRESULT putref_PixelResampler(IPixelResampler* resampler) = 0;  // only its resampling method is used
};
struct IRasterXformer2 : IRasterXformer {
    using Base = IRasterXformer;
    static constexpr Guid iid{"9DDCE4E9-D076-4DFC-B157-0924DE623897"};
    // The tolerance of transforms that interpolate (see IGeodataXformApproximation), in pixels of the image.
    virtual HRESULT get_ToleranceFactor(double* factor) = 0;
    virtual HRESULT put_ToleranceFactor(double factor) = 0;
    // By default the bands are read in their own grid. Any other reader has to tell extent, cell size and levels.
    virtual HRESULT get_PixelReader(IPixelReader2** reader) = 0;
    virtual HRESULT putref_PixelReader(IPixelReader* reader) = 0;  // S_FALSE: it was set already
};

namespace classes {
// Answers IRasterXformer2.
inline constexpr Guid RasterXformer{"779BCAAD-7557-4AAE-A2A9-1A4B19573AD4"};
}  // namespace classes

}  // namespace vexa

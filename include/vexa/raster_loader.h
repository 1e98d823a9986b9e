// Rasters loaded into datasets that exist already.
//
//     const auto loader = create<IRasterLoader>(classes::RasterLoader);
//     check(loader->put_ColormapMode(MatchColormaps));  // the codes of other colours are brought into the target's
//     VARIANT black{.vt = VT_I4};
//     check(loader->put_Background(black));  // the black edges of a scan don't cover anything
//     check(loader->Load(dataset.get(), raster.get()));
//
// A load is whole or didn't happen: whatever fails, the dataset is as it was.
#pragma once

#include <vexa/containers.h>
#include <vexa/raster_dataset.h>

namespace vexa {

// What becomes of colours, which only rasters of one band have.
enum LoadColormapMode : int32_t {
    RefuseColormaps = 0,  // where one has some, nothing is loaded
    KeepColormap = 1,     // of the dataset; an empty one takes the raster's
    TakeColormap = 2,     // of the raster, for all pixels
    MatchColormaps =
        3,  // the raster's values become those that have its colours in the dataset, which gets the new ones
};

struct IRasterLoader : IUnknown {
    static constexpr Guid iid{"DDAF901C-90E5-4CD5-845E-7B19CC57B629"};
    virtual HRESULT get_MosaicTolerance(double* tolerance) = 0;  // handed to the dataset
    virtual HRESULT put_MosaicTolerance(double tolerance) = 0;
    virtual HRESULT get_Background(VARIANT* value) = 0;  // at the raster's edges, where it isn't data; empty: none
    virtual HRESULT put_Background(VARIANT value) = 0;
    virtual HRESULT get_NoData(VARIANT* value) = 0;  // that the value 1 of the raster becomes; empty: it stays
    virtual HRESULT put_NoData(VARIANT value) = 0;
    virtual HRESULT get_ColormapMode(int32_t* mode) = 0;
    virtual HRESULT put_ColormapMode(int32_t mode) = 0;
    virtual HRESULT Load(IRasterDataset* target, IRaster* source) = 0;
    virtual HRESULT LoadRasters(IRasterDataset* target, IArray* sources) = 0;  // as one; the first lies on top
};
struct IRasterLoaderImpl : IUnknown {
    static constexpr Guid iid{"2BB7FC6E-5F4C-4260-84B9-E2A0E4C5E224"};
    virtual HRESULT get_Context(IUnknown** context) = 0;
    virtual HRESULT putref_Context(IUnknown* context) = 0;
};

namespace classes {
// Answers IRasterLoader, IRasterLoaderImpl.
inline constexpr Guid RasterLoader{"4A8E08B2-A38C-4CBE-8278-85B313A63FA7"};
}  // namespace classes

}  // namespace vexa

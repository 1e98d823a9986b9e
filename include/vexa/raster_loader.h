// Loads rasters into existing datasets.
//
//     const auto loader = create<IRasterLoader>(classes::RasterLoader);
//     check(loader->put_ColormapMode(MatchColormaps));  // converts pixels to the target's colour map
//     VARIANT black{.vt = VT_I4};
//     check(loader->put_Background(black));  // the black edges of a scan count as NoData
//     check(loader->Load(dataset.get(), raster.get()));
//
// A load happens as a whole or not at all: after any failure the dataset is as it was.
#pragma once

#include <vexa/containers.h>
#include <vexa/raster_dataset.h>

namespace vexa {

// What happens to colour maps, which only rasters of one band have.
enum LoadColormapMode : int32_t {
    RefuseColormaps = 0,  // nothing is loaded when the raster or the dataset has one
    KeepColormap = 1,     // the dataset's stays; an empty dataset takes the raster's
    TakeColormap = 2,     // the raster's replaces the dataset's for all pixels
    // Pixels get the values that their colours have in the dataset, to which missing colours are added.
    MatchColormaps = 3,
};

struct IRasterLoader : IUnknown {
    static constexpr Guid iid{"DDAF901C-90E5-4CD5-845E-7B19CC57B629"};
    virtual HRESULT get_MosaicTolerance(double* tolerance) = 0;  // passed to IRasterDatasetEdit::Mosaic
    virtual HRESULT put_MosaicTolerance(double tolerance) = 0;
    // The value that counts as NoData where it is connected to the raster's edges; empty: none does.
    virtual HRESULT get_Background(VARIANT* value) = 0;
    virtual HRESULT put_Background(VARIANT value) = 0;
    virtual HRESULT get_NoData(VARIANT* value) = 0;  // replaces the value 1 of the raster; empty: 1 stays
    virtual HRESULT put_NoData(VARIANT value) = 0;
    virtual HRESULT get_ColormapMode(int32_t* mode) = 0;
    virtual HRESULT put_ColormapMode(int32_t mode) = 0;
    virtual HRESULT Load(IRasterDataset* target, IRaster* source) = 0;
    virtual HRESULT LoadRasters(IRasterDataset* target, IArray* sources) = 0;  // as one mosaic; the first lies on top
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

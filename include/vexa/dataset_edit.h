// Changes of what a raster dataset keeps with its pixels.
#pragma once

#include <vexa/colormap.h>
#include <vexa/raster.h>

namespace vexa {

struct IRasterDatasetEdit : IUnknown {
    static constexpr Guid iid{"BA86A917-98EC-4994-B692-760ABEDCC306"};
    virtual HRESULT Mosaic(IRaster* source, int32_t option) = 0;  // E_NOTIMPL so far
    virtual HRESULT Reserved1() = 0;
    virtual HRESULT Reserved2() = 0;
    virtual HRESULT ComputeStatistics(int32_t pyramidLevel) = 0;  // of all bands, and stores them
    virtual HRESULT Reserved3() = 0;
};
// Colours and tables belong to the one band of a dataset: S_FALSE for colours where there are several.
struct IRasterDatasetEdit2 : IRasterDatasetEdit {
    using Base = IRasterDatasetEdit;
    static constexpr Guid iid{"24217915-7F69-4317-B0E0-908400E578C4"};
    virtual HRESULT AlterColormap(IRasterColormap* colormap) = 0;
    virtual HRESULT DeleteColormap() = 0;
    virtual HRESULT Reserved4() = 0;
    virtual HRESULT AlterAttributeTable(ITable* table) = 0;  // a copy of it, which has to have a field "Value"
    virtual HRESULT DeleteAttributeTable() = 0;
    virtual HRESULT CanHaveAttributeTable(VARIANT_BOOL* can) = 0;
    virtual HRESULT BuildAttributeTable() = 0;  // of the pixels: a row for each value, with its count
};

}  // namespace vexa

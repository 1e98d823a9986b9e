// Changes of what a raster dataset keeps with its pixels.
#pragma once

#include <vexa/colormap.h>
#include <vexa/raster.h>

namespace vexa {

struct IRasterDatasetEdit : IUnknown {
    static constexpr Guid iid{"BA86A917-98EC-4994-B692-760ABEDCC306"};
    // Writes a raster of as many bands into the dataset, which grows where that lies outside; its cells, reference, pixel
    // type and colours stay. Where both have a pixel, the raster's is taken; a mosaic brings a rule of its own.
    virtual HRESULT Mosaic(IRaster* source, double tolerance) = 0;  // the tolerance is for stores that have one
    virtual HRESULT Reserved1() = 0;
    virtual HRESULT Reserved2() = 0;
    // Of all bands, and stores them. Level 1 looks at every second column and row, 2 at every fourth, ...
    virtual HRESULT ComputeStatistics(int32_t pyramidLevel) = 0;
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

// More of a dataset, for parts of this system.
struct IRasterDatasetImpl : IUnknown {
    static constexpr Guid iid{"38D0C7E1-18CB-49B2-B197-03E4F069EA10"};
    // Writes all of it into another dataset. An empty one becomes like this one; others take the pixels as a mosaic does.
    virtual HRESULT CopyTo(IUnknown* target) = 0;
    virtual HRESULT get_IsGeoreferenced(VARIANT_BOOL* is) = 0;  // its coordinates aren't just columns and rows
    virtual HRESULT GetTableLocation(BSTR* name, IWorkspace** workspace) = 0;
    virtual HRESULT get_AttributeTable(ITable** table) = 0;  // of its only band; null where there is none
    virtual HRESULT get_Reserved1(VARIANT_BOOL* nothing) = 0;
    virtual HRESULT Reserved2() = 0;
    virtual HRESULT Reserved3() = 0;
    virtual HRESULT Reserved4() = 0;
    virtual HRESULT Reserved5() = 0;
    virtual HRESULT Reserved6() = 0;
    virtual HRESULT get_Reserved7(VARIANT_BOOL* nothing) = 0;
    virtual HRESULT Reserved8() = 0;
    virtual HRESULT GetInputDataset(int32_t index, IUnknown** dataset) = 0;  // that this one is computed from
    virtual HRESULT Reserved9() = 0;
};

}  // namespace vexa

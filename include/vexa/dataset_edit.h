// Edits a raster dataset: its pixels, statistics, colour map and attribute table.
#pragma once

#include <vexa/colormap.h>
#include <vexa/raster.h>

namespace vexa {

struct IRasterDatasetEdit : IUnknown {
    static constexpr Guid iid{"BA86A917-98EC-4994-B692-760ABEDCC306"};
    // Writes a raster with the same number of bands into the dataset, which grows where the raster lies outside. The
    // dataset keeps its cell size, reference, pixel type and colours. Where both have a valid pixel, the raster's wins;
    // if the source is a mosaic, its mosaic operator decides instead.
    virtual HRESULT Mosaic(IRaster* source, double tolerance) = 0;  // `tolerance` is ignored for files
    virtual HRESULT Reserved1() = 0;
    virtual HRESULT Reserved2() = 0;
    // Computes and stores the statistics of all bands. Level 1 reads every second column and
    // row, level 2 every fourth, ...
    virtual HRESULT ComputeStatistics(int32_t pyramidLevel) = 0;
    virtual HRESULT Reserved3() = 0;
};
// Colour maps and attribute tables exist only for datasets of one band. With more bands, colour maps answer S_FALSE.
struct IRasterDatasetEdit2 : IRasterDatasetEdit {
    using Base = IRasterDatasetEdit;
    static constexpr Guid iid{"24217915-7F69-4317-B0E0-908400E578C4"};
    virtual HRESULT AlterColormap(IRasterColormap* colormap) = 0;
    virtual HRESULT DeleteColormap() = 0;
    virtual HRESULT Reserved4() = 0;
    virtual HRESULT AlterAttributeTable(ITable* table) = 0;  // copies the table, which needs a field "Value"
    virtual HRESULT DeleteAttributeTable() = 0;
    virtual HRESULT CanHaveAttributeTable(VARIANT_BOOL* can) = 0;
    virtual HRESULT BuildAttributeTable() = 0;  // from the pixels: a row for each value, with its count
};

// Further operations of a dataset, for other parts of this system.
struct IRasterDatasetImpl : IUnknown {
    static constexpr Guid iid{"38D0C7E1-18CB-49B2-B197-03E4F069EA10"};
    // Writes all pixels into another dataset. An empty target takes over the properties of this one; others
    // are written to as by Mosaic.
    virtual HRESULT CopyTo(IUnknown* target) = 0;
    virtual HRESULT get_IsGeoreferenced(VARIANT_BOOL* is) = 0;  // false when its coordinates are just columns and rows
    virtual HRESULT GetTableLocation(BSTR* name, IWorkspace** workspace) = 0;
    virtual HRESULT get_AttributeTable(ITable** table) = 0;  // of its only band; null when there is none
    virtual HRESULT get_Reserved1(VARIANT_BOOL* nothing) = 0;
    virtual HRESULT Reserved2() = 0;
    virtual HRESULT Reserved3() = 0;
    virtual HRESULT Reserved4() = 0;
    virtual HRESULT Reserved5() = 0;
    virtual HRESULT Reserved6() = 0;
    virtual HRESULT get_Reserved7(VARIANT_BOOL* nothing) = 0;
    virtual HRESULT Reserved8() = 0;
    virtual HRESULT GetInputDataset(int32_t index, IUnknown** dataset) = 0;  // a dataset that this one is computed from
    virtual HRESULT Reserved9() = 0;
};

}  // namespace vexa

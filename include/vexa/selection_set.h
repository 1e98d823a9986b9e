// Rows of a raster's attribute table that were selected, together with the raster: saved as a raster they keep the
// cells that have their values, and nothing else.
#pragma once

#include <vexa/raster.h>
#include <vexa/table.h>

namespace vexa {

// Class RasterSelectionSet; it is itself an ISelectionSet of the same rows, and saves through ISaveAs2.
struct IRasterSelectionSet : IUnknown {
    static constexpr Guid iid{"53C73615-EBA6-4A45-A583-24A6DC783AE3"};
    virtual HRESULT get_Raster(IRaster** raster) = 0;
    virtual HRESULT putref_Raster(IRaster* raster) = 0;
    virtual HRESULT get_SelectionSet(ISelectionSet** selection) = 0;
    virtual HRESULT putref_SelectionSet(ISelectionSet* selection) = 0;  // null: the whole raster is saved
    virtual HRESULT get_QueryFilter(IQueryFilter** filter) = 0;
    virtual HRESULT putref_QueryFilter(IQueryFilter* filter) = 0;  // which of the selected rows are saved; null: all
};

namespace classes {
// Answers IRasterSelectionSet, ISaveAs2, ISaveAsImpl, ISelectionSet2.
inline constexpr Guid RasterSelectionSet{"8D9B6DB8-1C61-4A9B-825E-7BB515C0D816"};
}  // namespace classes

}  // namespace vexa

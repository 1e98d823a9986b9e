// Selected rows of a raster's attribute table, together with the raster. When the set is saved as a raster, cells whose
// values are in these rows are kept and all others left out.
#pragma once

#include <vexa/raster.h>
#include <vexa/table.h>

namespace vexa {

// Class RasterSelectionSet. The object is also an ISelectionSet of the same rows, and is saved by ISaveAs2.
struct IRasterSelectionSet : IUnknown {
    static constexpr Guid iid{"53C73615-EBA6-4A45-A583-24A6DC783AE3"};
    virtual HRESULT get_Raster(IRaster** raster) = 0;
    virtual HRESULT putref_Raster(IRaster* raster) = 0;
    virtual HRESULT get_SelectionSet(ISelectionSet** selection) = 0;
    virtual HRESULT putref_SelectionSet(ISelectionSet* selection) = 0;  // null: the whole raster is saved
    virtual HRESULT get_QueryFilter(IQueryFilter** filter) = 0;
    // Saves only those selected rows that match; null: all of them.
    virtual HRESULT putref_QueryFilter(IQueryFilter* filter) = 0;
};

namespace classes {
// Answers IRasterSelectionSet, ISaveAs2, ISaveAsImpl, ISelectionSet2.
inline constexpr Guid RasterSelectionSet{"8D9B6DB8-1C61-4A9B-825E-7BB515C0D816"};
}  // namespace classes

}  // namespace vexa

// The global grid: rasters in the reference "World_Cube" are aligned with it, and have the cell size of one of its
// levels. Each level halves the cells of the one before.
#pragma once

#include <vexa/geometry.h>

namespace vexa {

struct IRasterStorageDef;

// In any other reference these operations answer S_FALSE and change nothing.
struct IGlobeRasterDef : IUnknown {
    static constexpr Guid iid{"CC69D475-C88B-4AF2-974F-78FC1953EAC2"};
    virtual HRESULT get_Origin(IPoint** origin) = 0;  // the upper left corner of the grid
    virtual HRESULT IsGlobeSpatialReference(ISpatialReference* reference, VARIANT_BOOL* is) = 0;
    virtual HRESULT SnapCellSize(ISpatialReference* reference, double* width, double* height) = 0;
    virtual HRESULT AdjustExtent(ISpatialReference* reference, IEnvelope* extent, int32_t* columns, int32_t* rows) = 0;
    // Adjusts the size and extent of a raster. `storage` may be null; else its tiles begin at the grid's origin.
    virtual HRESULT AdjustRaster(IUnknown* raster, IRasterStorageDef* storage) = 0;
};

namespace classes {
// Answers IGlobeRasterDef.
inline constexpr Guid GlobeRasterDef{"A6A5E261-9597-4E50-95CE-5E497386A5B3"};  // one object per thread
}  // namespace classes

}  // namespace vexa

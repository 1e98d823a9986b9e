// The grid of the globe: rasters in the reference "World_Cube" have cells of its levels, each half as large as those of the
// one before, and begin on it.
#pragma once

#include <vexa/geometry.h>

namespace vexa {

struct IRasterStorageDef;

// S_FALSE, and nothing changed, in any other reference.
struct IGlobeRasterDef : IUnknown {
    static constexpr Guid iid{"CC69D475-C88B-4AF2-974F-78FC1953EAC2"};
    virtual HRESULT get_Origin(IPoint** origin) = 0;  // the upper left corner of the grid
    virtual HRESULT IsGlobeSpatialReference(ISpatialReference* reference, VARIANT_BOOL* is) = 0;
    virtual HRESULT SnapCellSize(ISpatialReference* reference, double* width, double* height) = 0;
    virtual HRESULT AdjustExtent(ISpatialReference* reference, IEnvelope* extent, int32_t* columns, int32_t* rows) = 0;
    // Its size and extent; the storage definition, which may be null, counts tiles from the origin.
    virtual HRESULT AdjustRaster(IUnknown* raster, IRasterStorageDef* storage) = 0;
};

namespace classes {
// Answers IGlobeRasterDef.
inline constexpr Guid GlobeRasterDef{"A6A5E261-9597-4E50-95CE-5E497386A5B3"};  // each thread has one
}  // namespace classes

}  // namespace vexa

// Functions that answer rows instead of pixels: what they find in an image (detectors), or what an image shows (classifiers).
// Hosts supply them.
//
//     class BrightSpots final : public HostObject<BrightSpots, ITableFunction> { ... Classify(where, raster, rows) ... };
//
// A function stands in a template with its arguments, as any raster function does; GenerateTableHelper (generation.h) runs it
// over rasters, catalogs and features on all cores. One that can be stored is made anew for each worker; any other runs on
// the calling thread.
#pragma once

#include <vexa/function_raster.h>

namespace vexa {

struct IFields;
struct IRect;

struct ITableFunction : IUnknown {
    static constexpr Guid iid{"9CB8B633-EF20-4103-8B28-2EDCE02AF3ED"};
    virtual HRESULT get_OutputFields(IFields** fields) = 0;
    // May tell the size of a tile in pixels ("tx", "ty"), how many features go into a call ("batch_size"), and
    // "CropSizeFixed" and "BlackenAroundFeature".
    virtual HRESULT get_Properties(IPropertySet** properties) = 0;
    // `where` (double_rect.h) is in pixels: first column and row, and those after the last. `rows` is a record set or a table; null: nothing was found.
    virtual HRESULT Classify(IRect* where, IRaster* raster, IUnknown** rows) = 0;
};

// The rasters that a function goes through one after the other. Its inner object may answer it.
struct IRasterIterator : IUnknown {
    static constexpr Guid iid{"CC5B4D3F-41EE-4BC6-B5CD-0D825401F363"};
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT get_InImageSpace(VARIANT_BOOL* inImageSpace) = 0;
    virtual HRESULT Reset() = 0;
    virtual HRESULT Next(IPropertySet** attributes, IRaster** raster) = 0;  // S_FALSE after the last one
};

}  // namespace vexa

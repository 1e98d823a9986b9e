// Runs the adjustment of a block of images, and writes a report of it. Adjustment engines are separate programs: they
// read a description of the block (".bai", or packed ".biz") and write a solution (".bao", ".boz"). The file
// BlockAdjustmentEngines.dat beside the raster library lists them.
#pragma once

#include <vexa/automation.h>

namespace vexa {

struct IFeatureClass;
struct ITable;
struct ITrackCancel;

// Finds and runs adjustment engines. Class BlockAdjustmentEngineManager, one object per thread.
struct IBlockAdjustmentEngineManager : IUnknown {
    static constexpr Guid iid{"A050219D-E127-4F8B-A90A-404E552E4D7B"};
    virtual HRESULT get_EngineCount(int32_t* count) = 0;
    virtual HRESULT get_EngineName(int32_t index, BSTR* name) = 0;
    virtual HRESULT get_EnginePath(int32_t index, BSTR* path) = 0;
    virtual HRESULT EngineExists(BSTR name, VARIANT_BOOL* exists) = 0;  // S_FALSE, with error info: it doesn't
    virtual HRESULT Execute(BSTR name, BSTR description, BSTR solution, BSTR options, ITrackCancel* cancel) = 0;
};

// Writes reports. Class AdjustmentReport.
struct IAdjustmentReport : IUnknown {
    static constexpr Guid iid{"62083873-1B90-4DCC-9979-DDB8DE191A99"};
    // `format` is "pdf", "json" or "skyjson"; any other text stands for a web page, whatever the path's extension. If it
    // is VT_EMPTY, the extension decides: .pdf, .json, .skyjson, or any other for a web page. A figure that can't be
    // drawn is left out: the answer is still S_OK, and GetErrorInfo names the missing figures.
    virtual HRESULT CreateReport(IUnknown* mosaic, IFeatureClass* catalog, ITable* solution, ITable* solutionPoints,
                                 IFeatureClass* controlPoints, const char16_t* projectName,
                                 const char16_t* scratchFolder, const char16_t* outputPath, VARIANT format) = 0;
    virtual HRESULT SaveBitmap(void* bitmap, const char16_t* path) = 0;
};

namespace classes {
// Answers IBlockAdjustmentEngineManager.
inline constexpr Guid BlockAdjustmentEngineManager{"B717DBAB-742B-40BB-BE94-ABE4241F021C"};
// Answers IAdjustmentReport.
inline constexpr Guid AdjustmentReport{"D45E5C2F-FAB6-42FE-8A47-E7A74844B200"};
}  // namespace classes

}  // namespace vexa

// Image chips with labels, for the training of detectors and classifiers.
#pragma once

#include <vexa/commands.h>

namespace vexa {

struct IName;

// The whole export. Class ExportTrainingData.
struct IExportTrainingData : IUnknown {
    static constexpr Guid iid{"96279FB9-2543-4334-B5DC-216CBB9F9415"};
    virtual HRESULT Export(IUnknown* raster, IUnknown* secondRaster, IUnknown* classifiedRaster, IUnknown* features,
                           IUnknown* instanceFeatures, IPropertySet* parameters, ITrackCancel* cancel,
                           IPropertySet** result) = 0;
    virtual HRESULT get_NumWorkers(int32_t* count) = 0;
    virtual HRESULT put_NumWorkers(int32_t count) = 0;
    virtual HRESULT get_ServerObjectName(IName** name) = 0;
    virtual HRESULT putref_ServerObjectName(IName* name) = 0;
    virtual HRESULT get_ParallelProcessingWorker(BSTR* worker) = 0;
    virtual HRESULT put_ParallelProcessingWorker(BSTR worker) = 0;
    virtual HRESULT put_Option(VARIANT_BOOL option) = 0;
    virtual HRESULT get_Option(VARIANT_BOOL* option) = 0;
};
// A command for each block of tiles. Class ExportTrainingDataCommands.
struct IExportTrainingDataCommands : IRasterCommands {
    using Base = IRasterCommands;
    static constexpr Guid iid{"34A34E8A-F6CC-4BB7-BA2A-A954166FF250"};
    virtual HRESULT Init(BSTR name, IPropertySet* parameters, IUnknown* raster, IUnknown* features,
                         int32_t workers) = 0;
    virtual HRESULT get_RunInParallel(VARIANT_BOOL* parallel) = 0;
    virtual HRESULT put_RunInParallel(VARIANT_BOOL parallel) = 0;
};
// One such command, carried out. Class ExportTrainingDataHelper.
struct IExportTrainingDataHelper : IUnknown {
    static constexpr Guid iid{"07A84829-FE6E-4AE7-B5E1-669E67EFCB33"};
    virtual HRESULT Export(VARIANT* result) = 0;
    virtual HRESULT get_Parameters(IPropertySet** parameters) = 0;
    virtual HRESULT putref_Parameters(IPropertySet* parameters) = 0;
};

namespace classes {
inline constexpr Guid ExportTrainingData{"6EC42563-B22D-4C48-ACFD-935543534691"};
inline constexpr Guid ExportTrainingDataCommands{"53AD6070-30FE-4429-A535-6A5C768C6DB7"};
inline constexpr Guid ExportTrainingDataHelper{"99D7179E-F33B-41A2-8B7E-D893C646C0FF"};
}  // namespace classes

}  // namespace vexa

// The common part of rasters and raster datasets: collections of bands that can be saved. Each class says itself how
// its bands are counted, found, added and removed, and how it is written.
#pragma once

#include <vexa/raster_dataset.h>

#include "platform/com/object.h"

namespace vexa {

class BandCollection : public IRasterBandCollection, public ISaveAs2, public ISaveAsImpl {
public:
    OBJECT_PART(IRasterBandCollection, ISaveAs2, ISaveAsImpl);

    HRESULT get_BandIndex(BSTR name, int32_t* index) override;
    HRESULT get_BandByName(BSTR name, IRasterBand** band) override;
    HRESULT get_Bands(IEnumRasterBand** bands) override;
    HRESULT AppendBand(IRasterBand* band) override;

    HRESULT SaveAs(BSTR name, IWorkspace* workspace, BSTR format, IDataset** dataset) override;
    HRESULT CanSaveAs(BSTR format, VARIANT_BOOL* can) override;
    HRESULT SaveAsRasterDataset(BSTR name, IWorkspace* workspace, BSTR format, IRasterStorageDef* storage,
                                IRasterDataset** dataset) override {
        return SaveAsRasterDatasetEx(name, workspace, format, storage, nullptr, dataset);
    }
};

}  // namespace vexa

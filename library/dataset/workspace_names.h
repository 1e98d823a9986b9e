// How a raster workspace lists its datasets and finds them by name, without opening more than it has to.
#pragma once

#include <vexa/raster_dataset.h>

#include "platform/com/object.h"

#include <string>

namespace vexa {

// The workspace tells where it lies; everything else is here.
struct WorkspaceNames : IWorkspaceImpl2, IWorkspaceNameImpl2, IRasterWorkspaceNameEnum {
    OBJECT_PART(IWorkspaceImpl2, IWorkspaceNameImpl2, IRasterWorkspaceNameEnum);

    HRESULT get_NamesIn(BSTR container, vexaDatasetType type, IEnumDatasetName** names) final;
    HRESULT FindName(BSTR container, BSTR name, vexaDatasetType type, IDatasetName** found) final;
    HRESULT FindNames(BSTR container, BSTR name, IEnumName** found) final;
    HRESULT FindDataset(BSTR container, BSTR name, vexaDatasetType type, IDataset** found) final;
    HRESULT get_SubsetNames(IUnknown* name, IEnumDatasetName** names) final;

protected:
    // Whether there can be datasets of this type; nothing else is looked for.
    static bool holds(vexaDatasetType type) {
        return type == DatasetAny || type == DatasetRaster || type == DatasetRasterBand || type == DatasetMosaic ||
               type == 3;  // whatever holds rasters
    }
    virtual IWorkspace* self() = 0;
    virtual const std::string& folder() const = 0;
};

}  // namespace vexa

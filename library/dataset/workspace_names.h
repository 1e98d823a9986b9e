// Lists the datasets of a raster workspace and finds them by name, opening no more than needed.
#pragma once

#include <vexa/raster_dataset.h>

#include "platform/com/object.h"

#include <string>

namespace vexa {

// The workspace supplies `self` and `folder`; all else is done here.
struct WorkspaceNames : IWorkspaceImpl2, IWorkspaceNameImpl2, IRasterWorkspaceNameEnum {
    OBJECT_PART(IWorkspaceImpl2, IWorkspaceNameImpl2, IRasterWorkspaceNameEnum);

    HRESULT get_NamesIn(BSTR container, vexaDatasetType type, IEnumDatasetName** names) final;
    HRESULT FindName(BSTR container, BSTR name, vexaDatasetType type, IDatasetName** found) final;
    HRESULT FindNames(BSTR container, BSTR name, IEnumName** found) final;
    HRESULT FindDataset(BSTR container, BSTR name, vexaDatasetType type, IDataset** found) final;
    HRESULT get_SubsetNames(IUnknown* name, IEnumDatasetName** names) final;

protected:
    // Whether a raster workspace can hold datasets of this type; other types aren't searched for.
    static bool holds(vexaDatasetType type) {
        return type == DatasetAny || type == DatasetRaster || type == DatasetRasterBand || type == DatasetMosaic ||
               type == 3;  // 3: containers of rasters
    }
    virtual IWorkspace* self() = 0;
    virtual const std::string& folder() const = 0;
};

}  // namespace vexa

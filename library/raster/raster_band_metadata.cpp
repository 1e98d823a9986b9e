// The description of a band. It is a document of its own beside that of the dataset, and the dataset's workspace stores
// it.
#include "platform/raster_store/dataset_files.h"
#include "raster/raster_band.h"
#include "raster/synchronize_description.h"

namespace vexa {
namespace {

// The band's workspace as another interface; null for a band whose dataset is in no workspace.
template<class I> Ref<I> workspaceOfBand(IDataset* band) {
    Ref<IWorkspace> workspace;
    return succeeded(band->get_Workspace(workspace.out())) ? queryAs<I>(workspace.get()) : Ref<I>();
}

}  // namespace

// The name is made of path and number, as bands of different rasters may share a name, and a name in a file may be any
// text.
std::string RasterBand::descriptionName() { return nameOfBand(file()->path(), number()); }

HRESULT RasterBand::get_Metadata(IPropertySet** metadata) {
    if (!metadata) return E_POINTER;
    *metadata = nullptr;
    return guarded([&] {
        const auto keeper = workspaceOfBand<IWorkspaceMetadataImpl>(this);
        return keeper ? keeper->GetMetadata(DatasetRasterBand, Bstr(descriptionName()), metadata) : S_OK;
    });
}
HRESULT RasterBand::put_Metadata(IPropertySet* metadata) {
    if (!metadata) return E_POINTER;
    return guarded([&] {
        const auto keeper = workspaceOfBand<IWorkspaceMetadataImpl>(this);
        return keeper ? keeper->PutMetadata(DatasetRasterBand, Bstr(descriptionName()), metadata) : E_NOINTERFACE;
    });
}
HRESULT RasterBand::Synchronize(int32_t action, int32_t value) {
    return guarded([&] {
        const Ref<IRasterBand> self(this);
        return synchronizeDescription(this, {&self, 1}, action, value);
    });
}
HRESULT RasterBand::get_CanEditMetadata(VARIANT_BOOL* can) {
    if (!can) return E_POINTER;
    *can = VARIANT_TRUE;
    return guarded([&] {
        const auto keeper = workspaceOfBand<IWorkspaceMetadataEditImpl>(this);
        return keeper ? keeper->CanEditMetadata(DatasetRasterBand, Bstr(descriptionName()), can) : E_NOINTERFACE;
    });
}
HRESULT RasterBand::get_NativeType(INativeType** type) {
    if (!type) return E_POINTER;
    *type = nullptr;
    return guarded([&] {
        const auto keeper = workspaceOfBand<IWorkspaceNativeTypeInfoImpl>(this);
        return keeper ? keeper->get_NativeType(DatasetRasterBand, Bstr(descriptionName()), type) : S_FALSE;
    });
}

}  // namespace vexa

// The description of a band: a document of its own beside that of its dataset, which the dataset's workspace keeps.
#include "platform/raster_store/dataset_files.h"
#include "raster/raster_band.h"
#include "raster/synchronize_description.h"

namespace vexa {
namespace {

// Null for a band of a dataset that is in no workspace.
template<class I> Ref<I> keeperOf(IDataset* band) {
    Ref<IWorkspace> workspace;
    return succeeded(band->get_Workspace(workspace.out())) ? queryAs<I>(workspace.get()) : Ref<I>();
}

}  // namespace

// Bands of different rasters may share their name; and a name may be anything that somebody wrote into a file.
std::string RasterBand::descriptionName() { return nameOfBand(file()->path(), number()); }

HRESULT RasterBand::get_Metadata(IPropertySet** metadata) {
    if (!metadata) return E_POINTER;
    *metadata = nullptr;
    return guarded([&] {
        const auto keeper = keeperOf<IWorkspaceMetadataImpl>(this);
        return keeper ? keeper->GetMetadata(DatasetRasterBand, Bstr(descriptionName()), metadata) : S_OK;
    });
}
HRESULT RasterBand::put_Metadata(IPropertySet* metadata) {
    if (!metadata) return E_POINTER;
    return guarded([&] {
        const auto keeper = keeperOf<IWorkspaceMetadataImpl>(this);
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
        const auto keeper = keeperOf<IWorkspaceMetadataEditImpl>(this);
        return keeper ? keeper->CanEditMetadata(DatasetRasterBand, Bstr(descriptionName()), can) : E_NOINTERFACE;
    });
}
HRESULT RasterBand::get_NativeType(INativeType** type) {
    if (!type) return E_POINTER;
    *type = nullptr;
    return guarded([&] {
        const auto keeper = keeperOf<IWorkspaceNativeTypeInfoImpl>(this);
        return keeper ? keeper->get_NativeType(DatasetRasterBand, Bstr(descriptionName()), type) : S_FALSE;
    });
}

}  // namespace vexa

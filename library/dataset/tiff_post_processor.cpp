// Gives a spatial reference to a TIFF file that another component has written.
#include <vexa/raster_dataset.h>

#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/com/text.h"
#include "platform/core/path.h"

namespace vexa {
namespace {

// Opens the folder of a path as a raster workspace, opens the file in it as a dataset and hands
// the reference to the dataset's schema editor, which makes the change. It is registered as a COM
// class, and its single method reports the result as an HRESULT.
class TIFFIOPostProcessor final : public Object<TIFFIOPostProcessor, ITIFFIOPostProcessor> {
public:
    static constexpr Guid clsid = classes::TIFFIOPostProcessor;
    static constexpr auto className = "TIFFIOPostProcessor";

    HRESULT PostProcess(BSTR path, ISpatialReference* reference) override {
        if (!path || !reference) return E_POINTER;
        return guarded([&] {
            const auto [folder, file] = splitPath(bstrToUtf8(path));
            Ref<IWorkspace> workspace;
            Ref<IRasterDataset> dataset;
            check(create<IWorkspaceFactory>(classes::RasterWorkspaceFactory)
                      ->OpenFromFile(Bstr(folder), 0, workspace.out()));
            const auto rasters = workspace.query<IRasterWorkspace2>();
            if (!rasters) fail(E_FAIL, "The folder holds no rasters.");
            check(rasters->OpenRasterDataset(Bstr(file), dataset.out()));
            const auto schema = dataset.query<IGeoDatasetSchemaEdit>();
            // A dataset without a schema editor gives E_FAIL; otherwise the editor's own result
            // goes back to the caller.
            return schema ? schema->AlterSpatialReference(reference) : E_FAIL;
        });
    }
};
REGISTER_CLASS(TIFFIOPostProcessor);

}  // namespace
}  // namespace vexa

#include "platform/function_rasters/lost_ground.h"

#include <vexa/dataset.h>
#include <vexa/raster_dataset.h>

#include "platform/core/path.h"
#include "platform/raster_store/path_tests.h"

#include <filesystem>

namespace vexa {

std::string groundPathOf(const Variant& ground) {
    const auto name = ground.object<IDatasetName>();
    Ref<IWorkspaceName> workspace;
    if (!name || name.query<IRasterDataset>()) return {};  // it is open already
    Bstr folder, own;
    check(name->get_WorkspaceName(workspace.out()));
    check(name->get_Name(own.out()));
    if (workspace) check(workspace->get_PathName(folder.out()));
    const std::string path = joinPath(folder.str(), own.str());
    return !path.starts_with('/') || path.starts_with("/vsi") || IsDatasetURL(own.str()) ? "" : path;
}

std::string lostGroundOf(const Variant& ground) {
    const std::string path = groundPathOf(ground);
    if (path.empty()) return {};
    // The raster may also be a part inside of a file: then it is the file that has to exist.
    std::filesystem::path found = ExtractFileName(path);
    std::error_code none;
    while (found.has_relative_path() && !std::filesystem::exists(found, none)) found = found.parent_path();
    return found != path && std::filesystem::is_directory(found, none) ? path : "";
}

}  // namespace vexa

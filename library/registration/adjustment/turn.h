// One at a time adjusts a mosaic dataset, or moves its images: two would undo each other's work.
#pragma once

#include <vexa/dataset.h>

#include "platform/com/error.h"
#include "platform/core/file.h"
#include "registration/base/catalog_images.h"

namespace vexa {

// Until it ends. Raises E_FAIL at once while another has it; a catalog in memory belongs to one alone.
inline std::optional<FileLock> turnOf(IUnknown* mosaic) {
    const Ref<IFeatureClass> catalog = catalogBehind(mosaic);
    Ref<IWorkspace> workspace;
    Bstr path;
    if (!catalog) fail(E_INVALIDARG, "This is no catalog of images.");
    check(catalog.query<IDataset>()->get_Workspace(workspace.out()));
    check(workspace->get_PathName(path.out()));
    if (!fileExists(path.str())) return std::nullopt;
    FileLock turn(path.str() + ".adjusting", FileLock::claimed);
    if (!turn) fail(E_FAIL, "Another adjustment of " + path.str() + " is running.");
    return turn;
}

}  // namespace vexa

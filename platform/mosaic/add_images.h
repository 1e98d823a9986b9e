// Adds images to a catalog, and updates the rows of those that it has already. All images are opened first, on several
// threads; their rows are then written in one transaction. A row keeps its id and what was changed in the catalog, also
// when its file was moved.
#pragma once

#include "platform/mosaic/mosaic_store.h"

namespace vexa {

// Who wants a catalog to have images as their files are now.
enum class Requester {
    // Adds images, and may lose what no longer fits their folders: rows whose files were deleted or renamed there, and
    // the adjustment of photos whose place has been corrected since.
    editor,
    // Only looks at the catalog. Files that are missing may just be being written again, and no adjustment is undone.
    viewer,
};

MosaicStore::Added addImages(MosaicStore& catalog, const std::vector<std::string>& images, Requester requester,
                             ITrackCancel* cancel = nullptr);

}  // namespace vexa

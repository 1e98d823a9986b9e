// Finds out which images of a catalog are gone. Deleting their rows also deletes their corrections, so nothing that may
// come back is taken for gone: images on servers, and those on a disk that isn't mounted now.
#pragma once

#include "platform/mosaic/mosaic_store.h"

namespace vexa {

// Tells whether no file is at an image's path any more. Images on servers are never taken for gone, nor are those in
// archives there: a server may be out of reach.
bool isGone(const std::string& image);

struct MissingImages {
    std::vector<int64_t> rows;
    std::vector<std::string> paths;
};
// Raises E_FAIL when it looks as if a disk weren't mounted.
MissingImages findMissingImages(const MosaicStore& catalog);

}  // namespace vexa

// Finds out which images of a catalog are gone. Deleting their rows also deletes their corrections, so nothing that may
// come back is taken for gone: images on servers, and those on a disk that isn't mounted now.
#pragma once

#include "platform/mosaic/mosaic_store.h"

#include <string>
#include <vector>

namespace vexa {

// Tells whether no file is at an image's path any more. Images on servers are never taken for gone, nor are those in
// archives there: a server may be out of reach.
bool isGone(const std::string& image);

// Tells whether another file has taken the old place of an image that is missing beside its moved catalog. For example,
// City.qmd, town/1.jpg and town/2.jpg were moved from /flight to /archive, and /archive/town/2.jpg was deleted. The next
// flight was saved in /flight/town, and its photos have the same names: /flight/town/2.jpg isn't the missing photo. If only
// City.qmd was moved to /archive, no photo is missing: it still shows those in /flight/town, even if they have changed.
bool isPlaceTaken(const ItemRecord& image);

struct MissingImages {
    std::vector<int64_t> rows;
    std::vector<std::string> paths;
};
// Images that were deleted from a copied folder count as well, though the original still has them. Raises E_FAIL when it
// looks as if a disk weren't mounted.
MissingImages findMissingImages(const MosaicStore& catalog);

}  // namespace vexa

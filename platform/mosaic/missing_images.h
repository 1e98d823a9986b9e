// Finds out which images of a catalog are gone. Deleting their rows also deletes their corrections, so nothing that may
// come back is taken for gone: images on servers, and those on a disk that isn't mounted now.
#pragma once

#include "platform/mosaic/mosaic_store.h"

#include <set>
#include <utility>

namespace vexa {

// Tells whether no file is at an image's path any more. Images on servers are never taken for gone, nor are those in
// archives there: a server may be out of reach.
bool isGone(const std::string& image);

// The folders of images that came along when their catalog was moved or copied. What such a folder lacks was deleted from
// the copy, or isn't copied yet. Images that were added after the move tell nothing of those from before.
class FoldersThatCame {
public:
    void add(const ItemRecord& image);  // any image of the catalog
    // `path` is where an image lay before the move, and `missingAt` where it would be now.
    bool lack(const std::string& path, const std::string& missingAt) const;

private:
    std::set<std::pair<std::string, std::string>> folders_;  // where they were, and where they are
};

// Raises STG_E_FILENOTFOUND for an image that is missing beside its moved catalog, if another file has taken its old place:
// cameras give the photos of each year the same names. A catalog that was moved without images follows their files.
void checkIsSameFile(const ItemRecord& image);

struct MissingImages {
    std::vector<int64_t> rows;
    std::vector<std::string> paths;
};
// Images that were deleted from a copied folder count as well, though the original still has them. Raises E_FAIL when it
// looks as if a disk weren't mounted.
MissingImages findMissingImages(const MosaicStore& catalog);

}  // namespace vexa

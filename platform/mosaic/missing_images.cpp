#include "platform/mosaic/missing_images.h"

#include "platform/com/error.h"
#include "platform/core/file.h"
#include "platform/core/path.h"
#include "platform/mosaic/item_source.h"
#include "platform/raster_store/path_tests.h"

#include <algorithm>
#include <filesystem>
#include <set>
#include <sys/stat.h>

namespace vexa {
namespace {

// The topmost of the folders above a missing image that are empty or gone; empty if the image's own folder has other
// files. It may be the place of a disk that isn't mounted.
std::string emptyFolderAbove(const std::string& image) {
    std::string emptyFolder;
    std::error_code none;
    for (std::filesystem::path folder = splitPath(ExtractFileName(image)).folder;
         folder.has_relative_path() &&
         (!std::filesystem::exists(folder, none) || std::filesystem::is_empty(folder, none));
         folder = folder.parent_path())
        emptyFolder = folder.string();
    return emptyFolder;
}

// Tells whether other disks are mounted in a folder.
bool holdsDisks(const std::filesystem::path& folder) {
    struct stat own;
    struct stat inner;
    if (stat(folder.c_str(), &own) != 0) return false;
    std::error_code none;
    return std::ranges::any_of(std::filesystem::directory_iterator(folder, none), [&](const auto& entry) {
        return stat(entry.path().c_str(), &inner) == 0 && S_ISDIR(inner.st_mode) && inner.st_dev != own.st_dev;
    });
}

}  // namespace

bool isGone(const std::string& image) {
    const std::string file = ExtractFileName(image);
    const size_t archive = std::min(file.rfind("/vsi"), file.size());  // in "/vsizip//vsicurl/http://..."
    std::error_code none;
    if (file.empty() || IsDatasetURL(file) || IsDatasetURL(file.substr(archive)) ||
        std::filesystem::status(file, none).type() != std::filesystem::file_type::not_found)
        return false;
    try {
        openImage(image);
        return false;
    } catch (const Failure& failure) {
        return failure.code() == STG_E_FILENOTFOUND;
    }
}

MissingImages findMissingImages(const MosaicStore& catalog) {
    MissingImages missingImages;
    std::set<std::string> emptyFolders;
    bool isAnyThere = false;
    catalog.forEachImage([&](int64_t id, const ItemRecord& image) {
        const std::string& path = image.raster.path;
        if (!isGone(path)) {
            isAnyThere = true;
            return;
        }
        missingImages.rows.push_back(id);
        missingImages.paths.push_back(path);
        if (std::string folder = emptyFolderAbove(path); !folder.empty()) emptyFolders.insert(std::move(folder));
        else isAnyThere = true;
    });
    for (const std::string& folder : emptyFolders)
        // A folder that was deleted beside others isn't the place of a disk.
        if (!isAnyThere || fileExists(folder) || holdsDisks(std::filesystem::path(folder).parent_path()))
            fail(E_FAIL, "No image is removed: " + folder +
                             " is empty or gone, as if its disk weren't mounted. If its images were deleted, put any "
                             "file into that folder, and try again.");
    return missingImages;
}

}  // namespace vexa

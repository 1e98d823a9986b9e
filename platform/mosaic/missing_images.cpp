#include "platform/mosaic/missing_images.h"

#include "platform/com/error.h"
#include "platform/core/coarse_time.h"
#include "platform/core/file.h"
#include "platform/core/path.h"
#include "platform/mosaic/item_source.h"
#include "platform/raster_store/path_tests.h"

#include <algorithm>
#include <filesystem>
#include <map>
#include <mutex>
#include <set>
#include <sys/stat.h>
#include <utility>

namespace vexa {
namespace {

// Where a path leads through its symbolic links, whether there is a file or not. Links may lead in a circle.
std::filesystem::path withoutLinks(const std::filesystem::path& path, int mostLinks = 40) {
    std::filesystem::path real;
    std::error_code none;
    for (const std::filesystem::path& part : path) {
        real /= part;
        if (mostLinks > 0 && std::filesystem::is_symlink(real, none))
            real = withoutLinks((real.parent_path() / std::filesystem::read_symlink(real, none)).lexically_normal(),
                                mostLinks - 1);
    }
    return real;
}

// The topmost of the folders above a missing image that are empty or gone; empty if the image's own folder has other
// files. It may be the place of a disk that isn't mounted. For a link, the folders are those of the file that it leads to.
std::string emptyFolderAbove(const std::string& image) {
    std::string emptyFolder;
    std::error_code none;
    for (std::filesystem::path folder = withoutLinks(ExtractFileName(image)).parent_path();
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

// The folders of images that came along when their catalog was moved or copied. What such a folder lacks was deleted from
// the copy, or isn't copied yet. For example, City.qmd was moved from /flight to /archive with town/1.jpg, but without
// town/2.jpg: then /flight/town came to /archive/town, which lacks 2.jpg. Images that were added after the move tell nothing
// of those from before.
class FoldersThatCame {
public:
    void add(const ItemRecord& image) {  // any image of the catalog
        for (const std::string& folder : image.cameFrom)
            folders_.emplace(folder, splitPath(ExtractFileName(image.raster.path)).folder);
    }
    // `path` is where an image lay before the move, and `missingAt` where it would be now.
    bool lack(const std::string& path, const std::string& missingAt) const {
        return folders_.contains({splitPath(ExtractFileName(path)).folder, splitPath(missingAt).folder});
    }

private:
    std::set<std::pair<std::string, std::string>> folders_;  // where they were, and where they are
};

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

bool isPlaceTaken(const ItemRecord& image) {
    if (image.missingAt.empty() || !IsMosaicDataset(image.movedCatalog) || !image.isReplaced()) return false;
    // Going through all rows for each image would take hours for large catalogs.
    struct Look {
        int64_t nextTime = 0;
        FoldersThatCame folders;
    };
    static std::mutex& mutex = *new std::mutex;
    static auto& looks = *new std::map<std::string, Look>;
    const int64_t now = hundredthsOfSecond();
    {
        const std::lock_guard lock(mutex);
        if (const auto last = looks.find(image.movedCatalog); last != looks.end() && now < last->second.nextTime)
            return last->second.folders.lack(image.raster.path, image.missingAt);
    }
    Look look;
    MosaicStore::open(image.movedCatalog, Database::read).forEachImage([&](int64_t, const ItemRecord& one) {
        look.folders.add(one);
    });
    look.nextTime = nextCheckAfter(now, 100);
    const bool isTaken = look.folders.lack(image.raster.path, image.missingAt);
    const std::lock_guard lock(mutex);
    looks[image.movedCatalog] = std::move(look);
    return isTaken;
}

MissingImages findMissingImages(const MosaicStore& catalog) {
    MissingImages missingImages;
    std::set<std::string> emptyFolders;
    FoldersThatCame folders;
    struct LeftImage {
        int64_t row;
        std::string path, missingAt;
    };
    std::vector<LeftImage> leftImages;  // at their old paths
    bool isAnyThere = false;
    catalog.forEachImage([&](int64_t id, const ItemRecord& image) {
        const std::string& path = image.raster.path;
        folders.add(image);
        if (!isGone(path)) {
            isAnyThere = true;
            if (!image.missingAt.empty()) leftImages.push_back({id, path, image.missingAt});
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
    for (const auto& [row, path, missingAt] : leftImages)
        if (folders.lack(path, missingAt)) {
            missingImages.rows.push_back(row);
            missingImages.paths.push_back(missingAt);
        }
    return missingImages;
}

}  // namespace vexa

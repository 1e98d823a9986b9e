#include "store/folder_walk.h"

#include "platform/core/draft.h"
#include "platform/core/path.h"
#include "platform/raster_store/files.h"
#include "store/copy_file.h"

#include <algorithm>
#include <filesystem>

namespace vexa {
namespace fs = std::filesystem;

std::string pathOf(const TransferItem& item) { return item.name.empty() ? item.base : joinPath(item.base, item.name); }

TransferItem itemOf(const std::string& path, bool isFolder) {
    std::string whole = normalPath(path);
    while (whole.size() > 1 && whole.back() == '/') whole.pop_back();
    if (isFolder && !hasExtension(whole, ".crf")) return {.base = whole, .isFolder = true};
    const size_t cut = whole.rfind('/');
    if (cut == std::string::npos) return {.base = ".", .name = whole, .isFolder = isFolder};
    return {.base = whole.substr(0, std::max<size_t>(cut, 1)), .name = whole.substr(cut + 1), .isFolder = isFolder};
}

// Whether the folder is a link to a folder above it, or to one that was already entered through a link on the way.
bool FolderWalk::isLoop(Folder& folder) const {
    const std::string path = pathOf(folder.item);
    if (isWholeName(path) || !fs::is_symlink(path)) return false;
    std::error_code unreadable;  // an unreadable folder is reported when it is listed
    const std::string target = fs::canonical(path, unreadable).string();
    const std::string place = fs::canonical(fs::path(path).parent_path(), unreadable).string();
    if (unreadable) return false;
    const bool loops = target == "/" || place == target || place.starts_with(target + "/") ||
                       std::ranges::find(folder.links, target) != folder.links.end();
    folder.links.push_back(target);
    return loops;
}

std::vector<TransferItem> FolderWalk::nextItems() {
    const Folder folder = std::move(folders_.front());
    folders_.pop_front();
    const std::string path = pathOf(folder.item);
    std::vector<TransferItem> items;
    for (const files::Entry& entry : files::list(path)) {
        if (entry.name.empty() || entry.name == "." || entry.name == ".." || isDraft(entry.name)) continue;
        TransferItem item = folder.item;
        item.name += (item.name.empty() ? "" : "/") + entry.name;
        item.isFolder = entry.facts.isFolder;
        if (!item.isFolder) {
            item.size = entry.facts.size;
            if (matchesFilter(entry.name, filter_)) items.push_back(std::move(item));
            continue;
        }
        const auto isHere = [&](const std::string& output) { return isSamePlace(output, pathOf(item)); };
        Folder below{item, folder.links};
        if (std::ranges::none_of(outputs_, isHere) && !isLoop(below)) folders_.push_back(std::move(below));
    }
    return items;
}

}  // namespace vexa

// What files there may be: each folder is listed once, in place of a look at the disk for every name. For one pass over many
// files, as it knows a folder as it was when it was listed.
#pragma once

#include "platform/com/text.h"
#include "platform/core/path.h"

#include <filesystem>
#include <string>
#include <unordered_map>
#include <unordered_set>

namespace vexa {

class FolderNames {
public:
    // False only where there is none of this name, in whatever letters: disks differ in that.
    bool mayHave(const std::string& path) {
        const PathParts parts = splitPath(path);
        Folder& folder = folders_[parts.folder];
        if (++folder.asked < 1000) return true;  // few looks take less than a long list
        if (folder.asked == 1000) folder.list(parts.folder);
        return !folder.isListed || folder.names.contains(lowerCase(parts.name));
    }

private:
    struct Folder {
        int64_t asked = 0;
        bool isListed = false;
        std::unordered_set<std::string> names;

        void list(const std::string& path) {
            std::error_code error;
            std::filesystem::directory_iterator entry(path.empty() ? "." : path, error);
            for (const std::filesystem::directory_iterator end; !error && entry != end; entry.increment(error))
                names.insert(lowerCase(entry->path().filename().string()));
            isListed = !error;
        }
    };
    std::unordered_map<std::string, Folder> folders_;
};

}  // namespace vexa

// Tells which files may exist from one listing of each folder, which is faster than asking the disk for every name. Use
// it for a single pass over many files: later changes of a folder aren't seen.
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
    // False only when the folder has no file of this name in any letter case, as disks differ in whether case counts.
    bool mayHave(const std::string& path) {
        const PathParts parts = splitPath(path);
        Folder& folder = folders_[parts.folder];
        if (++folder.lookupCount < 1000) return true;  // a few single look-ups are faster than a long listing
        if (folder.lookupCount == 1000) folder.list(parts.folder);
        return !folder.isListed || folder.names.contains(lowerCase(parts.name));
    }

private:
    struct Folder {
        int64_t lookupCount = 0;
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

// Tells which files may exist by listing their folders, which is faster than asking the disk for every name. Use it for a
// single pass over many files: later changes of a folder aren't seen.
#pragma once

#include "platform/com/text.h"
#include "platform/core/path.h"

#include <filesystem>
#include <optional>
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
        if (++folder.lookupCount > 30) folder.listFurther(parts.folder);  // a few single look-ups are faster
        return !folder.isListed || folder.names.contains(lowerCase(parts.name));
    }

private:
    struct Folder {
        int64_t lookupCount = 0;
        std::optional<std::filesystem::directory_iterator> next;
        bool isListed = false, isUnreadable = false;
        std::unordered_set<std::string> names;

        // A network drive sends some 100 names in the time of a look-up. Each look-up lists no more than these, because
        // there may be far more names in the folder than will be asked for.
        void listFurther(const std::string& path) {
            if (isListed || isUnreadable) return;
            std::error_code error;
            if (!next) next.emplace(path.empty() ? "." : path, error);
            const std::filesystem::directory_iterator end;
            for (int count = 0; count < 100 && !error && *next != end; ++count, next->increment(error))
                names.insert(lowerCase((*next)->path().filename().string()));
            isUnreadable = bool{error};
            isListed = !error && *next == end;
        }
    };
    std::unordered_map<std::string, Folder> folders_;
};

}  // namespace vexa

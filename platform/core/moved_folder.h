// Stored documents refer to files by absolute paths. When a folder was moved or copied since, this maps the old paths
// to the new folder while a document is read, for files that exist there.
#pragma once

#include <filesystem>
#include <string>
#include <utility>

namespace vexa {

class MovedFolder {
public:
    // Applies to this thread while the object lives. `onlyLost`: files that still exist at their old path stay there.
    MovedFolder(std::string from, std::string to, bool onlyLost = false);
    ~MovedFolder();
    MovedFolder(const MovedFolder&) = delete;

    static std::string newPathOf(const std::string& file);  // the path where the file lies now

private:
    const std::string oldFolder_, newFolder_;
    const bool onlyLost_;
    const MovedFolder* const outerFolder_;
};

// The uppermost folders that were moved along with a path: "/old" and "/new" for "/old/city/photos" and
// "/new/city/photos".
std::pair<std::string, std::string> uppermostMoved(std::filesystem::path from, std::filesystem::path to);

}  // namespace vexa

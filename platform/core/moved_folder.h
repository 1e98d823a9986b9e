// Stored documents refer to files by absolute paths. When a folder was moved or copied since, this maps the old paths
// to the new folder while a document is read, for files that exist there.
#pragma once

#include <string>

namespace vexa {

class MovedFolder {
public:
    MovedFolder(std::string from, std::string to);  // applies to this thread while the object lives
    ~MovedFolder();
    MovedFolder(const MovedFolder&) = delete;

    static std::string newPathOf(const std::string& file);  // the path where the file lies now

private:
    const std::string from_, to_;
    const MovedFolder* const outer_;
};

}  // namespace vexa

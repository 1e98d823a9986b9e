// Stored names lead to files by whole paths. While somebody reads what was stored before a folder was moved or copied, and knows that,
// names find their files in the new one, if they are there.
#pragma once

#include <string>

namespace vexa {

class MovedFolder {
public:
    MovedFolder(std::string from, std::string to);  // for this thread, as long as it lives
    ~MovedFolder();
    MovedFolder(const MovedFolder&) = delete;

    static std::string now(const std::string& file);  // where it lies

private:
    const std::string from_, to_;
    const MovedFolder* const outer_;
};

}  // namespace vexa

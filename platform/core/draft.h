// Unfinished files and folders have a hidden name, which contains the process id, and are locked while the process
// works on them. A finished one is renamed to its target; a draft that still has its hidden name when its object dies
// is removed. Drafts of killed processes are removed by the next draft in the same folder, on local disks only.
//
//     const Draft draft = Draft::folderFor("City.qmd");
//     ... write draft.path() + "/City.qmd", with whatever companions ...
//     renameFile(draft.path() + "/City.qmd", "City.qmd");
#pragma once

#include "platform/core/held_file.h"

#include <chrono>
#include <cstdint>
#include <string>
#include <string_view>

namespace vexa {

class Draft {
public:
    // Drafts lie beside their target, so that a rename is enough to publish them.
    static Draft fileFor(const std::string& target, uint32_t mode = 0666);
    static Draft folderFor(const std::string& target);
    // A hidden name that is free and has no owner: the next draft in this folder removes whatever is moved there.
    static std::string nameBeside(const std::string& target);
    static Draft scratchFolder(std::string_view prefix);  // in `folderOnDisk`, for its owner alone
    // The folder for temporary files that may be too large for memory. It differs from the usual one where that is a
    // file system in memory.
    static std::string folderOnDisk();

    Draft(Draft&& other) noexcept;
    Draft& operator=(Draft&& other) noexcept;
    ~Draft();

    const std::string& path() const { return path_; }

private:
    Draft(const std::string& target, std::string path, bool isFolder, uint32_t mode);
    std::string path_;
    HeldFile lock_;
};

// A hidden folder with a name that other processes can find, for as long as one of them works there. Since anybody who
// knows the name could put something there first, links aren't followed, and a folder of another user is left alone
// where everybody may write. Both cases raise an error.
class FoundFolder {
public:
    // Creates the folder if need be, and waits up to `patience` while another thread or process holds it. What a killed
    // process left is still in it. `target` is the file that is made there, which errors name.
    FoundFolder(std::string path, const std::string& target, std::chrono::milliseconds patience);
    static std::string nameBeside(const std::string& target);
    FoundFolder(const FoundFolder&) = delete;
    ~FoundFolder();  // removes the folder with all its content, unless `stay` was called

    const std::string& path() const { return path_; }
    void clear() const;
    void stay() { stays_ = true; }  // the next process that needs the folder continues with its content

private:
    std::string path_;
    HeldFile lock_;  // beside the folder, where several machines use the disk
    HeldFile file_;
    bool stays_ = false;
};

bool isDraft(std::string_view path);          // false for names that users may have chosen, such as ".old.saving"
std::string temporaryFolder();                // raises E_FAIL with the folder's name when it doesn't exist
void clearDrafts(const std::string& folder);  // removes the drafts of killed processes
// Removes the names of hidden draft folders from a text, so that users see the paths that they know.
std::string withoutDrafts(std::string text);

}  // namespace vexa

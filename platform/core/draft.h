// What isn't finished stands under a hidden name, which tells the process and is locked as long as that works on it. When it
// is whole it is renamed; what still has its hidden name in the end goes, and what killed processes left goes with the next
// draft in the same folder, on disks of this machine.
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
    // Beside the target, so that a rename is enough.
    static Draft fileFor(const std::string& target, uint32_t mode = 0666);
    static Draft folderFor(const std::string& target);
    // Free, and nobody's: what is moved there is as good as gone.
    static std::string nameBeside(const std::string& target);
    static Draft scratchFolder(std::string_view prefix);  // in the folder below, for its owner alone
    // Where temporary files lie that memory may have no room for: not always among the others, which some systems keep there.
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

// A hidden folder whose name others shall find, as long as one of them works there. Whoever knows the name can put something
// there first: a link isn't followed, nor is anything touched that another user left among everybody's files. Both are told.
class FoundFolder {
public:
    // Made if need be, and held by one at a time, thread or process. What a killed one left is still in it. `target`: what is
    // made there, by which failures are told.
    FoundFolder(std::string path, const std::string& target, std::chrono::milliseconds patience);
    static std::string nameBeside(const std::string& target);
    FoundFolder(const FoundFolder&) = delete;
    ~FoundFolder();  // gone, with all that is in it, unless it stays

    const std::string& path() const { return path_; }
    void clear() const;
    void stay() { stays_ = true; }  // for whoever comes next

private:
    std::string path_;
    HeldFile file_;
    bool stays_ = false;
};

bool isDraft(std::string_view path);          // never what a user has called so: ".old.saving"
std::string temporaryFolder();                // raises E_FAIL with its name when it isn't there
void clearDrafts(const std::string& folder);  // of killed processes
// A text that tells of files as their user knows them, not of the hidden folders where they are made.
std::string withoutDrafts(std::string text);

}  // namespace vexa

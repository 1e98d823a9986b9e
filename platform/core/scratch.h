// Unique names, and temporary files and folders that are removed at the end of a scope:
//
//     ScratchFileHelper scratch;
//     const std::string table = scratch.add(temporaryPath(GetUniqueName("points_"), "csv"));
//     const std::string folder = scratch.makeFolder();     // for its owner alone
#pragma once

#include "platform/core/draft.h"

#include <list>
#include <string>
#include <string_view>
#include <vector>

namespace vexa {

// A name unique among all calls, threads and processes: the prefix, then letters and digits.
std::string GetUniqueName(std::string_view prefix = {});
bool isUniqueName(std::string_view name);  // whether GetUniqueName made it, without a prefix

// A path in the folder for temporary files; no file is created.
std::string temporaryPath(const std::string& name, const std::string& extension = {});

// Removes the files and folders that were added, with all their content, the last added first. Missing files and
// failures are ignored.
class ScratchFileHelper {
public:
    ScratchFileHelper() = default;
    explicit ScratchFileHelper(const std::string& path) { add(path); }
    ScratchFileHelper(ScratchFileHelper&& other) noexcept { *this = std::move(other); }
    ScratchFileHelper& operator=(ScratchFileHelper&& other) noexcept {
        paths_.swap(other.paths_);
        folders_.swap(other.folders_);
        foundFolders_.swap(other.foundFolders_);
        return *this;
    }
    ~ScratchFileHelper() { Clear(); }

    std::string add(const std::string& path);              // gives the path back; the file needn't exist yet
    std::string makeFolder(std::string_view prefix = {});  // a new folder for temporary files
    // The same for files that workers read. Those on other machines only see what lies beside the data, so there it is a
    // folder beside `target`, for one owner at a time. What a killed owner left there is removed.
    std::string makeFolderForWorkers(const std::string& target, std::string_view prefix = {});
    void keep(const std::string& path);  // takes the path off the list of files to remove
    void Clear() noexcept;

private:
    std::vector<std::string> paths_;
    std::vector<Draft> folders_;
    std::list<FoundFolder> foundFolders_;
};

}  // namespace vexa

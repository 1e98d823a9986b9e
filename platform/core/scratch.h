// Names that nothing else has, and files and folders that go when a scope ends:
//
//     ScratchFileHelper scratch;
//     const std::string table = scratch.add(temporaryPath(GetUniqueName("points_"), "csv"));
//     const std::string folder = scratch.makeFolder();     // for its owner alone
#pragma once

#include "platform/core/draft.h"

#include <string>
#include <string_view>
#include <vector>

namespace vexa {

// A name unique among all calls, threads and processes: the prefix, then letters and digits.
std::string GetUniqueName(std::string_view prefix = {});
bool isUniqueName(std::string_view name);  // made so, without a prefix

// A path in the folder for temporary files; nothing is made there.
std::string temporaryPath(const std::string& name, const std::string& extension = {});

// Takes away what it was told of, folders with all that is in them, in the opposite order. What isn't there any more, or
// can't be removed, stops nobody.
class ScratchFileHelper {
public:
    ScratchFileHelper() = default;
    explicit ScratchFileHelper(const std::string& path) { add(path); }
    ScratchFileHelper(ScratchFileHelper&& other) noexcept { *this = std::move(other); }
    ScratchFileHelper& operator=(ScratchFileHelper&& other) noexcept {
        paths_.swap(other.paths_);
        folders_.swap(other.folders_);
        return *this;
    }
    ~ScratchFileHelper() { Clear(); }

    std::string add(const std::string& path);              // it need not be there yet; gives the path back
    std::string makeFolder(std::string_view prefix = {});  // a new one among the temporary files
    void keep(const std::string& path);                    // it stays after all
    void Clear() noexcept;

private:
    std::vector<std::string> paths_;
    std::vector<Draft> folders_;
};

}  // namespace vexa

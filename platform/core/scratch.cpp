/*
 * Makes unique names and temporary paths, and remembers files and folders that are to be removed
 * after the work. ScratchFileHelper collects them in three lists, which Clear empties; keep takes
 * a path off the list when its file should stay.
 */
#include "platform/core/scratch.h"

#include "platform/core/file.h"
#include "platform/core/path.h"
#include "platform/core/shared_folder.h"
#include "platform/core/trace.h"

#include <filesystem>
#include <sys/random.h>

namespace vexa {

constexpr std::string_view signs = "0123456789abcdefghijklmnopqrstuv";
constexpr size_t uniqueLength = 20;

std::string GetUniqueName(std::string_view prefix) {
    // About 100 random bits make names unique across machines, without a clock, process id or counter.
    unsigned char random[uniqueLength];
    if (::getrandom(random, sizeof random, 0) != sizeof random) failWithErrno("A unique name", "can't be made");
    std::string name(prefix);
    // 256 is a multiple of 32, so each sign is equally likely and carries 5 bits.
    for (const unsigned char byte : random) name += signs[byte % 32];
    return name;
}
// Accepts only names made without a prefix, as a prefix makes them longer than 20 signs.
bool isUniqueName(std::string_view name) {
    return name.size() == uniqueLength && name.find_first_not_of(signs) == std::string_view::npos;
}

std::string temporaryPath(const std::string& name, const std::string& extension) {
    const std::string path = joinPath(temporaryFolder(), splitPath(name).name);
    return extension.empty() ? path : path + withExtension("", extension);
}

std::string ScratchFileHelper::add(const std::string& path) {
    // An empty path is stored as it is, and Clear skips it.
    paths_.push_back(path.empty() ? path : absolutePath(path));
    return paths_.back();
}

std::string ScratchFileHelper::makeFolder(std::string_view prefix) {
    return folders_.emplace_back(Draft::scratchFolder(prefix)).path();
}

std::string ScratchFileHelper::makeFolderForWorkers(const std::string& target, std::string_view prefix) {
    if (!sharesWithMachines()) return makeFolder(prefix);
    const FoundFolder& folder =
        foundFolders_.emplace_back(FoundFolder::nameBeside(target), target, std::chrono::seconds(1));
    folder.clear();
    return folder.path();
}

// Makes the path absolute as add does, so that both spellings match, and drops duplicates too.
void ScratchFileHelper::keep(const std::string& path) { std::erase(paths_, absolutePath(path)); }

void ScratchFileHelper::Clear() noexcept {
    while (!paths_.empty()) {
        const std::string path = std::move(paths_.back());
        // The path leaves the list before the removal, so a failure is traced at most once and
        // never retried. remove_all gives 0 for a path that doesn't exist, which isn't an error.
        paths_.pop_back();
        std::error_code error;
        if (!path.empty() && std::filesystem::remove_all(path, error) == static_cast<std::uintmax_t>(-1) && traces(1))
            writeTrace("ScratchFileHelper", path + " can't be removed: " + error.message());
    }
    folders_.clear();
    foundFolders_.clear();
}

}  // namespace vexa

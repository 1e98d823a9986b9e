/*
 * Maps old paths to a moved folder through a pointer, one per thread, to the MovedFolder created
 * last.
 */
#include "platform/core/moved_folder.h"

#include "platform/core/file.h"
#include "platform/core/path.h"

#include <utility>

namespace vexa {
namespace {
thread_local const MovedFolder* currentFolder = nullptr;
}  // namespace

MovedFolder::MovedFolder(std::string from, std::string to, bool onlyLost)
    : oldFolder_(joinPath(from, "")),
      newFolder_(joinPath(to, "")),
      onlyLost_(onlyLost),
      outerFolder_(std::exchange(currentFolder, this)) {}
// Restores the outer folder, so objects must end in reverse order and on the thread that made
// them.
MovedFolder::~MovedFolder() { currentFolder = outerFolder_; }

std::string MovedFolder::newPathOf(const std::string& file) {
    // Only the innermost folder is asked; outer ones aren't tried.
    if (!currentFolder || !file.starts_with(currentFolder->oldFolder_) ||
        (currentFolder->onlyLost_ && fileExists(file)))
        return file;
    const std::string moved = currentFolder->newFolder_ + file.substr(currentFolder->oldFolder_.size());
    return fileExists(moved) ? moved : file;
}

std::pair<std::string, std::string> uppermostMoved(std::filesystem::path from, std::filesystem::path to) {
    // Stops at the root, whose parent is itself; equal paths would otherwise loop forever.
    while (from.has_relative_path() && from.filename() == to.filename()) {
        from = from.parent_path();
        to = to.parent_path();
    }
    return {from.string(), to.string()};
}

}  // namespace vexa

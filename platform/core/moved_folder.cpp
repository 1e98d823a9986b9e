#include "platform/core/moved_folder.h"

#include "platform/core/file.h"
#include "platform/core/path.h"

#include <utility>

namespace vexa {
namespace {
thread_local const MovedFolder* known = nullptr;
}  // namespace

MovedFolder::MovedFolder(std::string from, std::string to, bool onlyLost)
    : from_(joinPath(from, "")), to_(joinPath(to, "")), onlyLost_(onlyLost), outer_(std::exchange(known, this)) {}
MovedFolder::~MovedFolder() { known = outer_; }

std::string MovedFolder::newPathOf(const std::string& file) {
    if (!known || !file.starts_with(known->from_) || (known->onlyLost_ && fileExists(file))) return file;
    const std::string moved = known->to_ + file.substr(known->from_.size());
    return fileExists(moved) ? moved : file;
}

std::pair<std::string, std::string> uppermostMoved(std::filesystem::path from, std::filesystem::path to) {
    while (from.has_relative_path() && from.filename() == to.filename()) {
        from = from.parent_path();
        to = to.parent_path();
    }
    return {from.string(), to.string()};
}

}  // namespace vexa

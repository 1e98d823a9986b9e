#include "platform/core/moved_folder.h"

#include "platform/core/file.h"
#include "platform/core/path.h"

#include <utility>

namespace vexa {
namespace {
thread_local const MovedFolder* known = nullptr;
}  // namespace

MovedFolder::MovedFolder(std::string from, std::string to)
    : from_(joinPath(from, "")), to_(joinPath(to, "")), outer_(std::exchange(known, this)) {}
MovedFolder::~MovedFolder() { known = outer_; }

std::string MovedFolder::newPathOf(const std::string& file) {
    if (!known || !file.starts_with(known->from_)) return file;
    const std::string moved = known->to_ + file.substr(known->from_.size());
    return fileExists(moved) ? moved : file;
}

}  // namespace vexa

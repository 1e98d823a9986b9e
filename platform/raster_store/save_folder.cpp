#include "platform/raster_store/save_folder.h"

#include "platform/com/error.h"
#include "platform/core/file.h"
#include "platform/core/path.h"
#include "platform/raster_store/dataset_files.h"

#include <cerrno>
#include <cstdio>
#include <fcntl.h>
#include <filesystem>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

namespace vexa {
namespace fs = std::filesystem;

SaveFolder::SaveFolder(std::string target) : target_(std::move(target)) {
    const PathParts parts = splitPath(target_);
    if (parts.name.empty() || parts.name == "." || parts.name == "..")
        fail(E_INVALIDARG, "\"" + target_ + "\" is no name for a raster.");
    folder_ = joinPath(parts.folder.empty() ? "." : parts.folder, "." + parts.name + ".saving");
    path_ = joinPath(folder_, parts.name);

    for (;;) {
        if (::mkdir(folder_.c_str(), 0777) != 0 && errno != EEXIST) failWithErrno(target_, "can't be written");
        lock_ = ::open(folder_.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
        if (lock_ < 0 && errno == ENOENT) continue;  // its owner has just finished
        if (lock_ < 0) failWithErrno(target_, "can't be written");
        if (::flock(lock_, LOCK_EX | LOCK_NB) != 0) {
            ::close(lock_);
            fail(STG_E_ACCESSDENIED, target_ + " is being written by somebody else.");
        }
        struct stat held, there;
        if (::fstat(lock_, &held) == 0 && ::stat(folder_.c_str(), &there) == 0 && held.st_ino == there.st_ino) break;
        ::close(lock_);
    }
    std::error_code ignored;
    for (const fs::directory_entry& left : fs::directory_iterator(folder_, ignored))
        fs::remove_all(left.path(), ignored);
}

SaveFolder::~SaveFolder() {
    std::error_code ignored;
    fs::remove_all(folder_, ignored);
    ::close(lock_);
}

void SaveFolder::publish(bool replace) {
    if (!fileExists(path_)) fail(E_FAIL, target_ + " wasn't written.");
    const bool exists = fileExists(target_);
    if (exists && !replace) fail(E_FAIL, target_ + " exists.");
    const std::vector<std::string> old = exists ? filesOfRaster(target_) : std::vector<std::string>();

    std::vector<std::string> companions;
    for (const fs::directory_entry& entry : fs::directory_iterator(folder_))
        if (entry.path() != path_) companions.push_back(entry.path().filename().string());
    const std::string folder = splitPath(target_).folder;
    const auto moveCompanions = [&] {
        for (const std::string& name : companions)
            if (::rename(joinPath(folder_, name).c_str(), joinPath(folder, name).c_str()) != 0)
                failWithErrno(joinPath(folder, name), "can't be written");
    };

    if (!exists) {  // a raster appears whole
        // What an earlier one of this name has left behind would be taken for what belongs to this one.
        for (const std::string& file : datasetFiles(target_))
            if (file.starts_with(target_ + ".")) removeFile(file);
        moveCompanions();
        if (!renameIfFree(path_, target_)) fail(E_FAIL, target_ + " exists.");
        return;
    }
    // Folders can't take each other's place, but they can change it.
    const bool folders = fs::is_directory(target_) || fs::is_directory(path_);
    if (!folders) renameFile(path_, target_);
    else if (::renameat2(AT_FDCWD, path_.c_str(), AT_FDCWD, target_.c_str(), RENAME_EXCHANGE) != 0)
        failWithErrno(target_, "can't be replaced");
    for (const std::string& file : old) {  // companions that told of the old pixels
        bool renewed = file == target_;
        for (const std::string& name : companions) renewed = renewed || joinPath(folder, name) == file;
        if (!renewed) removeFile(file);
    }
    moveCompanions();
}

}  // namespace vexa

#include "platform/raster_store/save_folder.h"

#include "platform/com/error.h"
#include "platform/com/text.h"
#include "platform/core/draft.h"
#include "platform/core/file.h"
#include "platform/core/file_rights.h"
#include "platform/core/path.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/files.h"
#include "platform/raster_store/georeference/file_place.h"
#include "platform/raster_store/georeference/world_file.h"
#include "platform/raster_store/handle_pool.h"
#include "platform/raster_store/gdal_gaps/lost_writes.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <sys/stat.h>
#include <unistd.h>

namespace vexa {
namespace fs = std::filesystem;

namespace {

uint64_t inodeOf(const std::string& path) {
    struct stat facts;
    return ::stat(path.c_str(), &facts) == 0 ? facts.st_ino : 0;
}

// A rename can't replace an existing folder, but it can exchange two folders in one step.
void replaceFolder(const std::string& newFolder, const std::string& target) {
    if (::renameat2(AT_FDCWD, newFolder.c_str(), AT_FDCWD, target.c_str(), RENAME_EXCHANGE) == 0) return;
    if (errno != EINVAL && errno != ENOSYS && errno != EOPNOTSUPP) failWithErrno(target, "can't be replaced");
    // If the file system can't exchange folders, the old one is renamed first.
    const std::string asidePath = Draft::nameBeside(target);
    if (::rename(target.c_str(), asidePath.c_str()) != 0) failWithErrno(target, "can't be replaced");
    if (::rename(newFolder.c_str(), target.c_str()) != 0) {
        const int reason = errno;
        ::rename(asidePath.c_str(), target.c_str());
        errno = reason;
        failWithErrno(target, "can't be replaced");
    }
    std::error_code ignored;
    fs::remove_all(asidePath, ignored);
}

}  // namespace

SaveFolder::SaveFolder(std::string target, Others conflictRule) : target_(std::move(target)) {
    if (isWholeName(target_) && conflictRule == Others::refuse) {
        folder_ = scratchFile_.makeFolder();
        path_ = joinPath(folder_, target_.substr(target_.find_last_of('/') + 1));
        return;
    }
    const PathParts parts = splitPath(target_);
    if (parts.name.empty() || parts.name == "." || parts.name == "..")
        fail(E_INVALIDARG, "\"" + target_ + "\" is no name for a raster.");
    folder_ = FoundFolder::nameBeside(target_);
    path_ = joinPath(folder_, parts.name);

    clearDrafts(parts.folder.empty() ? "." : parts.folder);
    // Waits at least a second, because another process may only be clearing the folder.
    foundFolder_.emplace(folder_, target_, std::chrono::milliseconds(conflictRule == Others::wait ? 10'000 : 1'000));
    try {
        finishOld();
    } catch (...) {
        foundFolder_->stay();
        throw;
    }
    foundFolder_->clear();
}

SaveFolder::~SaveFolder() { forgetLostWrites(folder_ + "/"); }

void SaveFolder::freeRoom() const {
    std::error_code ignored;
    if (fs::is_regular_file(path_, ignored)) fs::resize_file(path_, 0, ignored);
}

void SaveFolder::publish(bool replace) {
    checkLostWrites(folder_ + "/", target_);
    if (!fileExists(path_)) fail(E_FAIL, target_ + " wasn't written.");
    if (isWholeName(target_)) return send(replace);
    const bool exists = fileExists(target_);
    if (exists && !replace) fail(E_FAIL, target_ + " exists.");
    keepPlace();
    checkOthers();
    if (!exists) {  // the companions come first, so that the raster is complete when it appears
        removeLeftBehind();
        const std::vector<std::string> made = companions();
        try {
            takePlace({});
            if (!renameIfFree(path_, target_)) fail(E_FAIL, target_ + " exists.");
        } catch (...) {
            for (const std::string& file : made) ::unlink(file.c_str());
            throw;
        }
        return;
    }
    checkKeepsParts(target_, path_);
    // Companions of the old raster that the new one doesn't have are deleted.
    std::vector<std::string> oldFiles = filesOfRaster(target_);
    const std::vector<std::string> made = companions();
    std::erase_if(oldFiles, [&](const std::string& file) {
        return file == target_ || std::ranges::count(made, file) > 0 || isShared(target_, file);
    });
    writeRecoveryNote(path_, oldFiles);
    const bool folders = fs::is_directory(target_) || fs::is_directory(path_);
    if (!folders) renameFile(path_, target_);
    else {
        giveRights(path_, target_);
        replaceFolder(path_, target_);
    }
    finish(oldFiles);
}

void SaveFolder::publishMoved(const std::string& from, const std::vector<std::string>& old) {
    checkOthers();
    if (!fileExists(target_)) removeLeftBehind();
    writeRecoveryNote(from, old);
    if (!renameIfFree(from, target_)) fail(E_FAIL, target_ + " exists.");
    finish(old);
}

// Companions that remain from an earlier raster with this name would be read for the new one.
void SaveFolder::removeLeftBehind() const {
    for (const std::string& file : datasetFiles(target_))
        if (file.starts_with(target_ + ".") && !isShared(target_, file)) removeFile(file);
}

// GDAL's drivers for these formats believe any world file with the raster's stem more than its own companion: map.wld of
// map.jpg would also place map.png. The world file with the raster's own extension, map.pgw, takes precedence.
void SaveFolder::keepPlace() const {
    constexpr std::string_view formats[] = {"BMP", "GIF", "PNG"};
    const auto inDraft = [&](const std::string& file) { return joinPath(folder_, splitPath(file).name); };
    std::vector<std::string> others = worldFilesOf(target_);
    std::erase_if(others, [&](const std::string& file) { return fileExists(inDraft(file)); });
    std::string ownFile = worldFileOf(target_);
    if (others.empty() || ownFile.empty() || std::ranges::count(formats, driverOf(path_)) == 0) return;
    const auto transform = describedAnew(path_).transform;
    if (!transform) return;                 // people place such a raster by a world file
    for (const std::string& file : others)  // one in capital letters would count as well
        if (equalNoCase(file, ownFile)) ownFile = file;
    replaceFile(inDraft(ownFile), worldFileText(*transform));
}

void SaveFolder::checkOthers() const {
    std::map<std::string, std::string> news;
    for (const std::string& file : companions()) news[file] = joinPath(folder_, splitPath(file).name);
    checkCompanions(target_, news);
}

void SaveFolder::writeRecoveryNote(const std::string& raster, const std::vector<std::string>& old) const {
    const auto folderOf = [](const std::string& file) { return splitPath(absolutePath(file)).folder; };
    std::string note = std::to_string(inodeOf(raster)) + "\n";
    for (const std::string& file : old)
        if (folderOf(file) == folderOf(target_)) note += splitPath(file).name + "\n";
    // The note is for killed processes, not for power failures, so it needn't be flushed to the disk.
    std::ofstream(notePath() + ".new") << note << std::flush;
    if (::rename((notePath() + ".new").c_str(), notePath().c_str()) != 0) failWithErrno(target_, "can't be written");
}

void SaveFolder::finish(const std::vector<std::string>& old) {
    noteNewFiles();
    try {
        takePlace(old);
        removeFile(notePath());
    } catch (...) {
        foundFolder_->stay();  // the new raster is in place already; whoever opens it next finishes the rest
        throw;
    }
}

// The raster itself is uploaded last, when all of its companions are there.
void SaveFolder::send(bool replace) const {
    if (!replace && files::exists(target_)) fail(E_FAIL, target_ + " exists.");
    for (const char* ending : {".aux.xml", ".ovr", ".msk"})
        if (!fileExists(path_ + ending) && files::exists(target_ + ending)) files::remove(target_ + ending);
    const std::string place = target_.substr(0, target_.find_last_of('/') + 1);
    for (const fs::directory_entry& entry : fs::directory_iterator(folder_))
        if (entry.path() != path_) files::copy(entry.path(), place + entry.path().filename().string());
    files::copy(path_, target_);
}

// The companions by their future paths.
std::vector<std::string> SaveFolder::companions() const {
    std::vector<std::string> files;
    for (const fs::directory_entry& entry : fs::directory_iterator(folder_))
        if (entry.path() != path_ && entry.path() != notePath())
            files.push_back(fs::path(splitPath(target_).folder) / entry.path().filename());
    return files;
}

void SaveFolder::takePlace(const std::vector<std::string>& old) {
    for (const std::string& file : old) removeFile(file);
    for (const std::string& file : companions()) {
        const std::string made = joinPath(folder_, splitPath(file).name);
        giveRights(made, file);
        if (::rename(made.c_str(), file.c_str()) != 0) failWithErrno(file, "can't be written");
    }
}

void SaveFolder::finishOld() {
    std::string note;
    if (!readFileIfThere(notePath(), note)) return;
    const std::vector<std::string> lines = splitList(note, "\n");
    const uint64_t number = inodeOf(target_);
    // The new raster wasn't moved into place, so the old one is still valid.
    if (number == 0 || lines.empty() || lines[0] != std::to_string(number)) return;
    std::vector<std::string> old;
    for (auto name = lines.begin() + 1; name != lines.end(); ++name)
        if (name->find('/') == std::string::npos) old.push_back(fs::path(splitPath(target_).folder) / *name);
    takePlace(old);
}

void SaveFolder::finishFor(const std::string& target) {
    if (isWholeName(target) || !fileExists(FoundFolder::nameBeside(target) + "/.publishing")) return;
    try {
        SaveFolder(target, Others::wait);
    } catch (const Failure&) {}  // without write access, the raster is read as it is
}

}  // namespace vexa

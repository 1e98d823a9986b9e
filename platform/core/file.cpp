#include "platform/core/file.h"

#include "platform/com/error.h"
#include "platform/core/draft.h"
#include "platform/core/file_rights.h"
#include "platform/core/path.h"

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

namespace vexa {
namespace {

class Handle {
public:
    Handle(const std::string& path, int flags, mode_t mode = 0)
        : path_(path), handle_(::open(path.c_str(), flags | O_CLOEXEC, mode)) {}
    Handle(const Draft& draft, const std::string& target)
        : path_(target), handle_(::open(draft.path().c_str(), O_WRONLY | O_CLOEXEC)) {}
    ~Handle() {
        if (handle_ >= 0) ::close(handle_);
    }
    Handle(const Handle&) = delete;
    explicit operator bool() const { return handle_ >= 0; }
    int get() const { return handle_; }

    void write(std::string_view content) {
        while (!content.empty()) {
            const ssize_t put = ::write(handle_, content.data(), content.size());
            if (put < 0 && errno != EINTR) failWithErrno(path_, "can't be written");
            if (put > 0) content.remove_prefix(static_cast<size_t>(put));
        }
    }
    void finish(bool waits) {
        if (waits && ::fsync(handle_) != 0 && errno != EINVAL) failWithErrno(path_, "can't be written");
        if (::close(std::exchange(handle_, -1)) != 0) failWithErrno(path_, "can't be written");
    }

private:
    std::string path_;
    int handle_;
};

// A rename is only durable once its folder is on the disk, too. Folders that can't be opened and systems that can't
// sync them are no failure.
void syncFolderOf(const std::string& path) {
    const std::string folder = std::filesystem::path(path).parent_path().string();
    const Handle handle(folder.empty() ? "." : folder, O_RDONLY | O_DIRECTORY);
    if (handle && ::fsync(handle.get()) != 0 && errno != EINVAL) failWithErrno(path, "may not last");
}

[[noreturn]] void failToRename(const std::string& from, const std::string& to) {
    if (isDraft(from)) failWithErrno(to, "can't be written");
    failWithErrno(from, "can't be renamed");
}

void moveTo(const std::string& from, const std::string& to, bool waits = true) {
    if (::rename(from.c_str(), to.c_str()) != 0) failToRename(from, to);
    if (waits) syncFolderOf(to);
}

bool isUnfinished(const std::string& path) { return isDraft(path) || isDraft(splitPath(path).folder); }

}  // namespace

void failWithErrno(const std::string& path, const char* problem) {
    const int error = errno;
    const HRESULT code = error == ENOENT || error == ENOTDIR                    ? STG_E_FILENOTFOUND
                         : error == EACCES || error == EPERM || error == EROFS  ? STG_E_ACCESSDENIED
                         : error == ENOSPC || error == EFBIG || error == EDQUOT ? STG_E_MEDIUMFULL
                                                                                : E_FAIL;
    fail(code, withoutDrafts(path) + " " + problem + ": " + std::strerror(error) + ".");
}

bool fileExists(const std::string& path) {
    struct stat info;
    return ::stat(path.c_str(), &info) == 0;
}

bool readFileIfThere(const std::string& path, std::string& content) {
    const Handle file(path, O_RDONLY);
    // Names of companions may get too long for the disk, which then can't have them.
    if (!file && (errno == ENOENT || errno == ENOTDIR || errno == ENAMETOOLONG)) return false;
    if (!file) failWithErrno(path, "can't be read");
    std::string newContent;
    char piece[65536];
    while (const ssize_t got = ::read(file.get(), piece, sizeof piece)) {
        if (got < 0 && errno != EINTR) failWithErrno(path, "can't be read");
        if (got > 0) newContent.append(piece, static_cast<size_t>(got));
    }
    content = std::move(newContent);
    return true;
}

std::string readFile(const std::string& path) {
    std::string content;
    errno = ENOENT;
    if (!readFileIfThere(path, content)) failWithErrno(path, "can't be read");
    return content;
}

namespace {

// Writes to devices and pipes directly, as they must not be replaced by a file.
bool writeToDevice(const std::string& path, std::string_view content) {
    struct stat facts;
    if (::stat(path.c_str(), &facts) != 0 || S_ISREG(facts.st_mode) || S_ISDIR(facts.st_mode)) return false;
    Handle target(path, O_WRONLY);
    if (!target) failWithErrno(path, "can't be written");
    target.write(content);
    target.finish(false);
    return true;
}

void replace(const std::string& path, std::string_view content, uint32_t mode, bool waits) {
    if (writeToDevice(path, content)) return;
    const Draft draft = Draft::fileFor(path, mode);
    Handle file(draft, path);
    if (!file) failWithErrno(path, "can't be written");
    if (mode == 0666 || fileExists(path)) giveRights(draft.path(), path);  // before it holds anything to read
    file.write(content);
    file.finish(waits);
    moveTo(draft.path(), path, waits);
}

}  // namespace

void replaceFile(const std::string& path, std::string_view content, uint32_t mode) {
    replace(path, content, mode, true);
}
void writeSmallFile(const std::string& path, std::string_view content) { replace(path, content, 0666, false); }

void renameFile(const std::string& from, const std::string& to) {
    if (isUnfinished(from)) giveRights(from, to);
    moveTo(from, to);
}

bool renameIfFree(const std::string& from, const std::string& to) {
    if (isUnfinished(from) && !fileExists(to)) giveRights(from, to);
    if (::renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0) {
        syncFolderOf(to);
        return true;
    }
    if (errno == EEXIST) return false;
    if (errno != EINVAL && errno != ENOSYS && errno != EOPNOTSUPP) failToRename(from, to);
    // A hard link serves file systems that can't rename without replacing: it fails when the name is taken.
    if (::link(from.c_str(), to.c_str()) == 0) {
        if (::unlink(from.c_str()) != 0) failToRename(from, to);
        syncFolderOf(to);
        return true;
    }
    if (errno == EEXIST) return false;
    // Folders can't have hard links, and some file systems have none. Then an empty file or folder is created to
    // reserve the name.
    const bool isFolder = std::filesystem::is_directory(std::filesystem::symlink_status(from));
    const int made =
        isFolder ? ::mkdir(to.c_str(), 0700) : ::open(to.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    if (made < 0 && errno == EEXIST) return false;
    if (made < 0) failToRename(from, to);
    if (!isFolder) ::close(made);
    if (::rename(from.c_str(), to.c_str()) != 0) {
        const int reason = errno;
        isFolder ? ::rmdir(to.c_str()) : ::unlink(to.c_str());
        errno = reason;
        failToRename(from, to);
    }
    syncFolderOf(to);
    return true;
}

void copyFile(const std::string& from, const std::string& to) {
    const Handle source(from, O_RDONLY);
    struct stat facts;
    if (!source || ::fstat(source.get(), &facts) != 0) failWithErrno(from, "can't be read");
    Handle target(to, O_WRONLY | O_CREAT | O_TRUNC, 0600);
    if (!target) failWithErrno(to, "can't be written");
    // Some disks give all files a fixed mode and owner, and refuse the change. That is no failure.
    if (::fchmod(target.get(), facts.st_mode & 0777) != 0 && errno != EPERM && errno != ENOTSUP && errno != ENOSYS)
        failWithErrno(to, "can't be written");
    // File systems with copy-on-write share the blocks of both files, which takes no time even for large ones.
    ssize_t put = 1;
    while (put > 0 || (put < 0 && errno == EINTR))  // a host's timer signals interrupt the call
        put = ::copy_file_range(source.get(), nullptr, target.get(), nullptr, size_t{1} << 30, 0);
    const bool unable = put < 0 && (errno == EXDEV || errno == EINVAL || errno == ENOSYS || errno == EOPNOTSUPP);
    if (put < 0 && !unable) failWithErrno(to, "can't be written");
    std::vector<char> piece(unable ? size_t{1} << 20 : 0);
    while (const ssize_t got = unable ? ::read(source.get(), piece.data(), piece.size()) : 0) {
        if (got < 0 && errno != EINTR) failWithErrno(from, "can't be read");
        if (got > 0) target.write({piece.data(), static_cast<size_t>(got)});
    }
    target.finish(false);  // file servers report an exceeded quota only when the file is closed
}

void removeFile(const std::string& path) {
    if (::unlink(path.c_str()) != 0 && errno != ENOENT) failWithErrno(path, "can't be removed");
}

void makeFolders(const std::string& path, uint32_t mode) {
    if (path.empty() || fileExists(path)) return;
    makeFolders(std::filesystem::path(path).parent_path().string(), mode);
    if (::mkdir(path.c_str(), mode) != 0 && errno != EEXIST) failWithErrno(path, "can't be made");
}

FileLock::FileLock(const std::string& path, Way way) {
    const bool waits = way == waiting;
    for (;;) {
        HeldFile file(::open(path.c_str(), O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0666));
        if (!file) failWithErrno(path, "can't be locked");
        if (!file.lock(waits ? LOCK_EX : LOCK_EX | LOCK_NB) && !knowsNoLocks(errno)) {
            if (errno == EWOULDBLOCK && !waits) return;
            failWithErrno(path, "can't be locked");
        }
        // A claim that ended meanwhile has removed the file: a lock on the removed file keeps nobody out, so try again.
        struct stat ours, there;
        if (::fstat(file.get(), &ours) == 0 && ::stat(path.c_str(), &there) == 0 && ours.st_ino == there.st_ino &&
            ours.st_dev == there.st_dev) {
            file_ = std::move(file);
            if (way == claimed) claimedPath_ = path;
            return;
        }
    }
}
FileLock::FileLock(FileLock&& other) noexcept
    : claimedPath_(std::exchange(other.claimedPath_, {})), file_(std::move(other.file_)) {}
FileLock& FileLock::operator=(FileLock&& other) noexcept {
    std::swap(claimedPath_, other.claimedPath_);
    std::swap(file_, other.file_);
    return *this;
}
FileLock::~FileLock() {
    // The lock's file is removed while it is still locked: no other process can have created a new one of this name
    // yet.
    if (file_ && !claimedPath_.empty()) ::unlink(claimedPath_.c_str());
}

}  // namespace vexa

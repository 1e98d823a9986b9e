#include "platform/core/draft.h"

#include "platform/com/error.h"
#include "platform/core/file.h"
#include "platform/core/path.h"
#include "platform/core/progress.h"
#include "platform/core/scratch.h"
#include "platform/core/shared_folder.h"

#include <algorithm>
#include <cerrno>
#include <dirent.h>
#include <fcntl.h>
#include <filesystem>
#include <linux/magic.h>
#include <map>
#include <memory>
#include <mutex>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <thread>
#include <unistd.h>
#include <utility>

namespace vexa {
namespace fs = std::filesystem;
namespace {

constexpr std::string_view besideTarget = ".saving", amongTemporary = ".scratch";
// Names of drafts contain either this mark or "-" and a unique name before the endings above, so no user's file is
// taken for a draft.
constexpr std::string_view foundMark = "-vexa";
// Names with this mark belong to drafts that nobody can lock.
constexpr std::string_view unlockedMark = "-unlocked-";

std::string hiddenName(std::string_view prefix, std::string_view ending) {
    return GetUniqueName("." + std::string(prefix) + std::to_string(::getpid()) + "-") + std::string(ending);
}
std::string folderOf(const std::string& path) {
    const std::string folder = splitPath(path).folder;
    return folder.empty() ? "." : folder;
}

// On network disks the lock of another machine may be invisible here, so drafts there are never removed. The machine that
// has the disk can't see whether others still work on theirs, either, but knows these by their names.
bool isOnLocalDisk(const std::string& folder) {
    struct statfs disk;
    constexpr int64_t local[] = {EXT4_SUPER_MAGIC, XFS_SUPER_MAGIC,       BTRFS_SUPER_MAGIC,
                                 TMPFS_MAGIC,      OVERLAYFS_SUPER_MAGIC, F2FS_SUPER_MAGIC};
    return ::statfs(folder.c_str(), &disk) == 0 && std::ranges::find(local, int64_t{disk.f_type}) != std::end(local);
}

// Files in such folders take up memory instead of disk space.
bool isInMemory(const std::string& folder) {
    struct statfs disk;
    return ::statfs(folder.c_str(), &disk) == 0 && (disk.f_type == TMPFS_MAGIC || disk.f_type == RAMFS_MAGIC);
}

bool isStillAt(const std::string& path, const struct stat& held) {
    struct stat there;
    return ::lstat(path.c_str(), &there) == 0 && held.st_ino == there.st_ino && held.st_dev == there.st_dev;
}

// The lock of a folder stays on its machine. Where several machines use the disk, its owner also locks a file beside it.
std::string lockBeside(const std::string& folder) { return folder + ".lock"; }

// Whether the file was free to lock, and is still at its path.
bool claim(HeldFile& file, const std::string& path) {
    struct stat facts;
    return (file.lockByte(0, F_WRLCK, false) || knowsNoLocks(errno)) && ::fstat(file.get(), &facts) == 0 &&
           isStillAt(path, facts);
}

// Removes a draft of a killed process. It must belong to this user, as everybody may write in the folder, and be free
// to lock. A half-published raster stays, as it is finished by the process that opens it next. `isStillAt` checks that
// the name still leads to the locked file: another process may have removed it and begun a new draft of that name.
void clearDraft(const std::string& path) {
    HeldFile file(::open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
    if (!file) return;
    struct stat facts;
    std::error_code ignored;
    if (::fstat(file.get(), &facts) != 0 || facts.st_uid != ::geteuid() || !file.lock(LOCK_EX | LOCK_NB) ||
        !isStillAt(path, facts) || fileExists(path + "/.publishing"))
        return;
    HeldFile lock(::open(lockBeside(path).c_str(), O_RDWR | O_NOFOLLOW | O_CLOEXEC));
    if (lock && !claim(lock, lockBeside(path))) return;
    fs::remove_all(path, ignored);
    if (lock) ::unlink(lockBeside(path).c_str());
}

}  // namespace

std::string Draft::nameBeside(const std::string& target) {
    return joinPath(folderOf(target), hiddenName("", besideTarget));
}
Draft Draft::fileFor(const std::string& target, uint32_t mode) {
    clearDrafts(folderOf(target));
    return {target, nameBeside(target), false, mode};
}
Draft Draft::folderFor(const std::string& target) {
    clearDrafts(folderOf(target));
    return {target, nameBeside(target), true, 0777};
}
std::string Draft::folderOnDisk() {
    const std::string usual = temporaryFolder();
    for (const std::string& folder : {usual, std::string("/var/tmp")})
        if (!isInMemory(folder) && ::access(folder.c_str(), W_OK | X_OK) == 0) return folder;
    return usual;
}
Draft Draft::scratchFolder(std::string_view prefix) {
    const std::string folder = folderOnDisk();
    clearDrafts(folder);
    const std::string path = joinPath(folder, hiddenName(prefix, amongTemporary));
    return {path, path, true, 0700};
}

Draft::Draft(const std::string& target, std::string path, bool isFolder, uint32_t mode) : path_(std::move(path)) {
    const bool hasLock = isOnLocalDisk(folderOf(path_));
    if (!hasLock) path_.replace(path_.rfind('-'), 1, unlockedMark);
    const int flags = O_CLOEXEC | (isFolder ? O_RDONLY | O_DIRECTORY : O_RDWR | O_CREAT | O_EXCL);
    for (;;) {
        if (isFolder && ::mkdir(path_.c_str(), mode) != 0) failWithErrno(target, "can't be written");
        lock_ = HeldFile(::open(path_.c_str(), flags, mode));
        if (!lock_ && !(isFolder && errno == ENOENT)) failWithErrno(target, "can't be written");
        // Another process may have removed the draft before it was locked: then the loop makes it again. On network
        // disks nobody removes drafts, and some file servers let nobody write a locked file through another handle, so
        // no lock is taken there.
        if (lock_ && hasLock) lock_.lock(LOCK_EX);
        if (lock_ && fileExists(path_)) return;
    }
}
Draft::Draft(Draft&& other) noexcept : path_(std::exchange(other.path_, {})), lock_(std::move(other.lock_)) {}
Draft& Draft::operator=(Draft&& other) noexcept {
    std::swap(path_, other.path_);
    std::swap(lock_, other.lock_);
    return *this;
}
Draft::~Draft() {
    if (!lock_) return;
    std::error_code ignored;
    fs::remove_all(path_, ignored);
}

namespace {

// Removes names relative to the open folder, so a folder or link that has taken its place in the meantime isn't
// touched.
void clearFolder(int folder) {
    const int all = ::openat(folder, ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    const std::unique_ptr<DIR, int (*)(DIR*)> entries(all < 0 ? nullptr : ::fdopendir(all), ::closedir);
    while (const dirent* const entry = entries ? ::readdir(entries.get()) : nullptr) {
        const std::string_view name = entry->d_name;
        if (name == "." || name == ".." || ::unlinkat(folder, entry->d_name, 0) == 0) continue;
        const int below = ::openat(folder, entry->d_name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
        if (below < 0) continue;
        clearFolder(below);
        ::close(below);
        ::unlinkat(folder, entry->d_name, AT_REMOVEDIR);
    }
}

// Whether a folder of another user may be used. In a folder without the sticky bit, everybody who can write there can
// change all files in it anyway, so members of a group may finish each other's work. There are also disks on which all
// files belong to one user, whoever made them: the owner of a new file shows this.
bool isTrusted(const struct stat& facts, const std::string& target) {
    if (facts.st_uid == ::geteuid()) return true;
    struct stat around, made;
    if (::stat(folderOf(target).c_str(), &around) == 0 && !(around.st_mode & S_ISVTX)) return true;
    try {
        return ::lstat(Draft::fileFor(target).path().c_str(), &made) == 0 && made.st_uid == facts.st_uid;
    } catch (const Failure&) {
        return false;
    }
}

}  // namespace

std::string FoundFolder::nameBeside(const std::string& target) {
    const std::string name = "." + splitPath(target).name;
    return joinPath(folderOf(target), name + std::string(foundMark) + std::string(besideTarget));
}
FoundFolder::FoundFolder(std::string path, const std::string& target, std::chrono::milliseconds patience)
    : path_(std::move(path)) {
    const auto refuse = [&](const char* why) {
        fail(STG_E_ACCESSDENIED, target + " can't be written: " + path_ + " " + why + ".");
    };
    const auto end = std::chrono::steady_clock::now() + patienceForWriters(patience);
    const auto waitForOthers = [&](bool hasLocks) {
        if (sharesWithMachines() && RasterStatusHelper().IsCancelled()) fail(E_CANCELLED);
        const bool isOver = std::chrono::steady_clock::now() > end;
        if (isOver && !hasLocks) refuse("is in its way");
        if (isOver) fail(STG_E_ACCESSDENIED, target + " is being written by somebody else.");
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    };
    struct stat fileFacts;
    while (sharesWithMachines()) {
        lock_ = HeldFile(::open(lockBeside(path_).c_str(), O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0666));
        if (!lock_) failWithErrno(target, "can't be written");
        if (claim(lock_, lockBeside(path_))) break;
        lock_ = {};
        waitForOthers(true);
    }
    for (;;) {
        const bool isNew = ::mkdir(path_.c_str(), 0777) == 0;
        if (!isNew && errno != EEXIST) failWithErrno(target, "can't be written");
        file_ = HeldFile(::open(path_.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
        if (!file_ && errno == ENOENT) continue;  // its owner has just removed it
        if (!file_ && (errno == ENOTDIR || errno == ELOOP)) refuse("is in its way");
        if (!file_) failWithErrno(target, "can't be written");
        // Some clusters have no locks. There the folder belongs to the process that created it, and nobody can tell
        // whether that process still runs.
        const bool isLocked = file_.lock(LOCK_EX | LOCK_NB), hasNoLocks = !isLocked && knowsNoLocks(errno);
        const bool isOurs = isLocked || (hasNoLocks && isNew);
        if (isOurs && ::fstat(file_.get(), &fileFacts) == 0 && isStillAt(path_, fileFacts)) break;
        file_ = {};
        if (!isOurs) waitForOthers(!hasNoLocks);
    }
    if (isTrusted(fileFacts, target)) return;
    refuse("belongs to another user");
}
FoundFolder::~FoundFolder() {
    if (!stays_) {
        clear();
        ::rmdir(path_.c_str());
    }
    if (lock_) ::unlink(lockBeside(path_).c_str());
}
void FoundFolder::clear() const { clearFolder(file_.get()); }

std::string temporaryFolder() {
    std::error_code error;
    const fs::path folder = fs::temp_directory_path(error);
    if (!error) return folder.string();
    // The first of these variables that is set names the folder, as for the standard library.
    for (const char* name : {"TMPDIR", "TMP", "TEMP", "TEMPDIR"})
        if (const char* chosen = std::getenv(name))
            fail(E_FAIL, std::string(name) + " names " + chosen + " for temporary files, which is no folder.");
    fail(E_FAIL, "There is no folder for temporary files.");
}

bool isDraft(std::string_view path) {
    const size_t slash = path.rfind('/');
    const std::string_view name = slash == std::string_view::npos ? path : path.substr(slash + 1);
    const size_t end = name.rfind('.');
    if (!name.starts_with('.') || (name.substr(end) != besideTarget && name.substr(end) != amongTemporary))
        return false;
    const std::string_view begin = name.substr(0, end);
    const size_t mark = begin.rfind('-');
    return begin.ends_with(foundMark) || (mark != std::string_view::npos && isUniqueName(begin.substr(mark + 1)));
}

void clearDrafts(const std::string& folder) {
    using Clock = std::chrono::steady_clock;
    static std::mutex& mutex = *new std::mutex;
    static auto& turns = *new std::map<std::string, Clock::time_point>;
    {
        const std::lock_guard guard(mutex);
        if (const auto turn = turns.find(folder); turn != turns.end() && Clock::now() < turn->second) return;
    }
    if (!isOnLocalDisk(folder)) return;
    int64_t files = 0;
    std::error_code none;  // the folder may not be readable
    for (fs::directory_iterator entry(folder, none), end; !none && entry != end; entry.increment(none), ++files)
        if (const std::string name = entry->path().filename(); isDraft(name) && name.find(unlockedMark) == name.npos)
            clearDraft(entry->path());
    if (files < 100) return;
    // Searching a folder with many files again is put off, so that it takes at most a hundredth of the time.
    const std::lock_guard guard(mutex);
    if (turns.size() > 1000) turns.clear();
    turns[folder] = Clock::now() + std::chrono::microseconds(100) * files;
}

std::string withoutDrafts(std::string text) {
    const std::string ending = std::string(besideTarget) + "/";
    for (size_t end = text.find(ending); end != std::string::npos; end = text.find(ending, end)) {
        const size_t slash = text.rfind('/', end), begin = slash == std::string::npos ? 0 : slash + 1;
        const size_t next = end + ending.size();
        if (isDraft(std::string_view(text).substr(begin, next - 1 - begin))) {
            text.erase(begin, next - begin);
            end = begin;
        } else end = next;
    }
    return text;
}

}  // namespace vexa

#include "platform/raster_store/gdal_gaps/lost_writes.h"

#include "platform/core/file.h"
#include "platform/core/path.h"
#include "platform/raster_store/gdal_classes.h"
#include "platform/raster_store/gdal_gaps/read_file.h"

#include <gdal_priv.h>

#include <atomic>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <map>
#include <memory>
#include <mutex>
#include <new>
#include <pthread.h>
#include <string>
#include <unistd.h>
#include <utility>

namespace vexa {
namespace {

// Error codes by the paths of files. Never destroyed: files may be closed after main.
std::mutex& lostMutex = *new std::mutex;
auto& lostFiles = *new std::map<std::string, int>;
std::atomic<size_t> lostCount = 0;  // usually 0, which avoids the lock

void keepLost(const std::string& path, int reason) {
    const std::lock_guard lock(lostMutex);
    lostFiles.emplace(path, reason ? reason : EIO);
    lostCount = lostFiles.size();
}

void forget(const std::string& file) {  // the file was emptied
    if (lostCount == 0) return;
    const std::lock_guard lock(lostMutex);
    lostFiles.erase(file);
    lostCount = lostFiles.size();
}

template<class Work> void forEachLost(const std::string& path, Work&& work) {
    if (lostCount == 0) return;
    std::filesystem::path start = absolutePath(path);
    if (!path.ends_with('/')) start.replace_extension();
    const std::string& stem = start.native();
    const std::lock_guard lock(lostMutex);
    for (auto one = lostFiles.lower_bound(stem); one != lostFiles.end() && one->first.starts_with(stem);) {
        const char next = one->first.c_str()[stem.size()];
        one = next == 0 || next == '.' || next == '/' ? work(one) : std::next(one);
    }
    lostCount = lostFiles.size();
}

class WatchedFile;
auto& beingWritten = *new std::multimap<std::string, WatchedFile*>;  // guarded by `lostMutex`

class WatchedFile final : public PassingFile {
public:
    WatchedFile(std::string path, std::unique_ptr<VSIVirtualHandle> file, bool isChange)
        : PassingFile(std::move(file)), path_(std::move(path)), linkSize_(isChange ? findLinkSize() : 0) {
        const std::lock_guard lock(lostMutex);
        place_ = beingWritten.emplace(path_, this);
    }
    ~WatchedFile() override { WatchedFile::Close(); }

    // A change of the position may first write bytes that were held back.
    int Seek(vsi_l_offset to, int from) override {
        return watch([&] { return PassingFile::Seek(to, from); }, [](int result) { return result != 0; });
    }
    size_t Read(void* to, size_t size) override {
        if (Tell() < 2 * linkSize_) writeLink();
        return watch([&] { return PassingFile::Read(to, size); },
                     [&](size_t got) { return got < size && errno != 0 && errno != EBADF; });
    }
    size_t Write(const void* from, size_t size) override {
        if (linkSize_ != 0 && size == linkSize_ && Tell() == size && PassingFile::Seek(2 * size, SEEK_SET) == 0) {
            link_.assign(static_cast<const char*>(from), size);
            return size;
        }
        return watch([&] { return PassingFile::Write(from, size); }, [&](size_t put) { return put < size; });
    }
    int Flush() override {
        writeLink();
        return watch([&] { return PassingFile::Flush(); }, [](int result) { return result != 0; });
    }
    int Close() override {
        if (!file_) return 0;
        {
            const std::lock_guard lock(lostMutex);
            beingWritten.erase(place_);
        }
        writeLink();
        const int result = watch([&] { return PassingFile::Close(); }, [](int closed) { return closed != 0; });
        file_.reset();
        return result;
    }
    int Truncate(vsi_l_offset size) override {
        return watch([&] { return PassingFile::Truncate(size); }, [](int result) { return result != 0; });
    }

    // Calls before and after a fork. What the stream holds back is written only once, and each process has a position of its own.
    void beforeFork() {
        if (PassingFile::Flush() != 0) lostFiles.emplace(path_, errno);
    }
    void afterFork() {
        link_.clear();  // the parent writes it
        const int file = descriptor();
        const off_t position = ::lseek(file, 0, SEEK_CUR);
        if (file <= 0 || position < 0) return;  // no file, or a pipe
        const std::string name = "/proc/self/fd/" + std::to_string(file);
        const int own = ::open(name.c_str(), ::fcntl(file, F_GETFL) | O_CLOEXEC);
        if (own < 0) return;  // the process has fewer rights now, and goes on sharing the position
        ::lseek(own, position, SEEK_SET);
        ::dup3(own, file, O_CLOEXEC);
        ::close(own);
    }

private:
    // libtiff leads the header of a TIFF file to a new directory before it writes that. If the process is killed in between,
    // nobody can read the file any more. So this link is written last, and the old directory counts until then. It stands
    // at place 4 and has 4 bytes, or at place 8 and has 8. Other formats, and new files, have none.
    size_t findLinkSize() {
        char start[4]{};
        // Not by the stream, which would go on showing what it has read ahead.
        if (descriptor() <= 0 || ::pread(descriptor(), start, sizeof start, 0) != sizeof start) return 0;
        const std::string_view kind(start, sizeof start);
        const auto isOne = [&](char version) {
            return kind == std::string{'I', 'I', version, 0} || kind == std::string{'M', 'M', 0, version};
        };
        return isOne('*') ? 4 : isOne('+') ? 8 : 0;
    }
    int descriptor() { return static_cast<int>(reinterpret_cast<intptr_t>(GetNativeFileDescriptor())); }
    bool putLink() {
        const vsi_l_offset place = Tell();
        const std::string link = std::exchange(link_, {});
        return PassingFile::Seek(link.size(), SEEK_SET) == 0 &&
               PassingFile::Write(link.data(), link.size()) == link.size() && PassingFile::Seek(place, SEEK_SET) == 0;
    }
    void writeLink() {
        if (!link_.empty()) watch([&] { return putLink(); }, [](bool isWritten) { return !isWritten; });
    }

    // After a success, errno keeps the reason of an earlier failure for code that reports it.
    template<class Call, class IsFailure> std::invoke_result_t<Call> watch(Call&& call, IsFailure&& isFailure) {
        const int before = std::exchange(errno, 0);
        const auto result = call();
        if (!isFailure(result)) errno = before;
        else if (errno != EINVAL) {  // EINVAL: the position is invalid, nothing was lost
            keepLost(path_, errno);
            link_.clear();  // the new directory may be incomplete
        }
        return result;
    }

    const std::string path_;
    const size_t linkSize_;
    std::string link_;  // held back
    decltype(beingWritten.begin()) place_;
};

thread_local ChangesBeside* changesBeside = nullptr;

// The real path of the folder, with links resolved. The file itself may be a link to anywhere, which its user has made.
std::string realFolderOf(const std::string& path) {
    std::error_code none;
    const std::filesystem::path folder = std::filesystem::path(absolutePath(path)).parent_path();
    return (std::filesystem::weakly_canonical(folder, none) / "").string();
}

}  // namespace

ChangesBeside::ChangesBeside(const std::string& raster)
    : folder_(realFolderOf(raster)), outerGuard_(std::exchange(changesBeside, this)) {}
ChangesBeside::~ChangesBeside() { changesBeside = outerGuard_; }
bool ChangesBeside::allows(const char* path) {
    if (realFolderOf(path).starts_with(folder_)) return true;
    refusedPath_ = path;
    errno = EACCES;
    return false;
}

namespace {

// Replaces GDAL's access to local files. GDAL's interface for this in C doesn't do: its files can't be read by several
// threads at once, and those that offer to read many ranges get none of GDAL's threads.
class WatchedFiles final : public PassingFiles {
public:
    using PassingFiles::PassingFiles;

    std::unique_ptr<VSIVirtualHandle> open(const char* path, const char* access, bool tellsErrors,
                                           CSLConstList options) override {
        const bool isToRead = !strpbrk(access, "wa+");
        if (isToRead && !CPLTestBool(CPLGetConfigOption("VSI_CACHE", "NO")))
            if (auto file = openToRead(path)) return file;
        const bool isChange = !isToRead && !strchr(access, 'w');
        // GDAL also tries names that are no files, such as NETCDF:"a.nc":Band1.
        const bool isFile = *access == 'a' || fileExists(path);
        if (isChange && isFile && changesBeside && !changesBeside->allows(path)) return nullptr;
        auto file = PassingFiles::open(path, access, tellsErrors, options);
        if (!file || isToRead) return file;
        std::string whole = absolutePath(path);
        if (strchr(access, 'w')) forget(whole);
        return std::make_unique<WatchedFile>(std::move(whole), std::move(file), isChange && *access == 'r');
    }
};

}  // namespace

void watchWrites() {
    replaceLocalFiles<WatchedFiles>();
    // A forked process that reads a file which its parent is changing would move the position at which this writes.
    static const int forksAreKnown = ::pthread_atfork(
        [] {
            lostMutex.lock();
            for (const auto& [path, file] : beingWritten) file->beforeFork();
            lostCount = lostFiles.size();
        },
        [] { lostMutex.unlock(); },
        [] {
            for (const auto& [path, file] : beingWritten) file->afterFork();
            lostMutex.unlock();
        });
    if (forksAreKnown != 0) throw std::bad_alloc();
}

void markAllWritesLost(int reason) {
    const std::lock_guard lock(lostMutex);
    for (const auto& [path, file] : beingWritten) lostFiles.emplace(path, reason);
    lostCount = lostFiles.size();
}

void forgetLostWrites(const std::string& path) {
    forEachLost(path, [](auto one) { return lostFiles.erase(one); });
}

void checkLostWrites(const std::string& path, const std::string& name) {
    int reason = 0;
    forEachLost(path, [&](auto one) {
        if (fileExists(one->first)) reason = one->second;  // otherwise the file was deleted
        return std::next(one);
    });
    if (reason == 0) return;
    errno = reason;
    failWithErrno(name, "can't be written");
}

bool hasLostWrites(const std::string& path) {
    bool any = false;
    forEachLost(path, [&](auto one) { return any = true, std::next(one); });
    return any;
}

bool isWatched(const std::string& name) {
    GDALDriver* const driver = GetGDALDriverManager()->GetDriverByName(name.c_str());
    // The netCDF library writes files itself, though it can read them through GDAL. So its writes aren't watched. The
    // driver of block stores, which is our own, reports each failed write.
    return name == "CRF" || (driver && driver->GetMetadataItem(GDAL_DCAP_VIRTUALIO) && name != "netCDF");
}

}  // namespace vexa

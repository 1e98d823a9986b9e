#include "platform/raster_store/gdal_gaps/lost_writes.h"

#include "platform/core/file.h"
#include "platform/core/path.h"
#include "platform/raster_store/gdal_gaps/read_file.h"

#include <cpl_vsi_virtual.h>
#include <gdal_priv.h>

#include <atomic>
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <utility>

namespace vexa {
namespace {

// Error codes by the paths of files. Never destroyed: files may be closed after main.
std::mutex& lostMutex = *new std::mutex;
auto& lost = *new std::map<std::string, int>;
std::atomic<size_t> lostCount = 0;  // usually 0, which avoids the lock

void keepLost(const std::string& path, int reason) {
    const std::lock_guard lock(lostMutex);
    lost.emplace(path, reason ? reason : EIO);
    lostCount = lost.size();
}

void forget(const std::string& file) {  // the file was emptied
    if (lostCount == 0) return;
    const std::lock_guard lock(lostMutex);
    lost.erase(file);
    lostCount = lost.size();
}

template<class Work> void forEachLost(const std::string& path, Work&& work) {
    if (lostCount == 0) return;
    std::filesystem::path start = absolutePath(path);
    if (!path.ends_with('/')) start.replace_extension();
    const std::string& stem = start.native();
    const std::lock_guard lock(lostMutex);
    for (auto one = lost.lower_bound(stem); one != lost.end() && one->first.starts_with(stem);) {
        const char next = one->first.c_str()[stem.size()];
        one = next == 0 || next == '.' || next == '/' ? work(one) : std::next(one);
    }
    lostCount = lost.size();
}

auto& beingWritten = *new std::multiset<std::string>;  // guarded by `lostMutex`

class WatchedFile final : public VSIVirtualHandle {
public:
    WatchedFile(std::string path, VSIVirtualHandle* file) : path_(std::move(path)), file_(file) {
        const std::lock_guard lock(lostMutex);
        beingWritten.insert(path_);
    }
    ~WatchedFile() override {
        WatchedFile::Close();
        const std::lock_guard lock(lostMutex);
        beingWritten.erase(beingWritten.find(path_));
    }

    // A change of the position may first write bytes that were held back.
    int Seek(vsi_l_offset to, int from) override {
        return watched([&] { return file_->Seek(to, from); }, [](int result) { return result != 0; });
    }
    vsi_l_offset Tell() override { return file_->Tell(); }
    size_t Read(void* to, size_t size, size_t count) override {
        return watched([&] { return file_->Read(to, size, count); },
                       [&](size_t got) { return got < count && errno != 0 && errno != EBADF; });
    }
    int ReadMultiRange(int ranges, void** to, const vsi_l_offset* from, const size_t* sizes) override {
        return file_->ReadMultiRange(ranges, to, from, sizes);
    }
    size_t Write(const void* from, size_t size, size_t count) override {
        return watched([&] { return file_->Write(from, size, count); }, [&](size_t put) { return put < count; });
    }
    int Eof() override { return file_->Eof(); }
    int Flush() override {
        return watched([&] { return file_->Flush(); }, [](int result) { return result != 0; });
    }
    int Close() override {
        if (!file_) return 0;
        const int result = watched([&] { return file_->Close(); }, [](int closed) { return closed != 0; });
        file_.reset();
        return result;
    }
    int Truncate(vsi_l_offset size) override {
        return watched([&] { return file_->Truncate(size); }, [](int result) { return result != 0; });
    }
    void* GetNativeFileDescriptor() override { return file_->GetNativeFileDescriptor(); }
    VSIRangeStatus GetRangeStatus(vsi_l_offset from, vsi_l_offset length) override {
        return file_->GetRangeStatus(from, length);
    }
    bool HasPRead() const override { return file_->HasPRead(); }
    size_t PRead(void* to, size_t size, vsi_l_offset from) const override { return file_->PRead(to, size, from); }

private:
    // After a success, errno keeps the reason of an earlier failure for code that reports it.
    template<class Call, class IsFailure> std::invoke_result_t<Call> watched(Call&& call, IsFailure&& isFailure) {
        const int before = std::exchange(errno, 0);
        const auto result = call();
        if (!isFailure(result)) errno = before;
        else if (errno != EINVAL) keepLost(path_, errno);  // EINVAL: the position is invalid, nothing was lost
        return result;
    }

    const std::string path_;
    std::unique_ptr<VSIVirtualHandle> file_;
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
    : folder_(realFolderOf(raster)), around_(std::exchange(changesBeside, this)) {}
ChangesBeside::~ChangesBeside() { changesBeside = around_; }
bool ChangesBeside::allows(const char* path) {
    if (realFolderOf(path).starts_with(folder_)) return true;
    refused_ = path;
    errno = EACCES;
    return false;
}

namespace {

// Replaces GDAL's access to local files, and passes all work on to it.
class WatchedFiles final : public VSIFilesystemHandler {
public:
    explicit WatchedFiles(VSIFilesystemHandler* files) : files_(files) {}

    VSIVirtualHandle* Open(const char* path, const char* access, bool tellsErrors, CSLConstList options) override {
        const bool isToRead = !strpbrk(access, "wa+");
        if (isToRead && !CPLTestBool(CPLGetConfigOption("VSI_CACHE", "NO")))
            if (auto file = openToRead(path)) return file.release();
        const bool isChange = !isToRead && !strchr(access, 'w');
        // GDAL also tries names that are no files, such as NETCDF:"a.nc":Band1.
        const bool isFile = *access == 'a' || fileExists(path);
        if (isChange && isFile && changesBeside && !changesBeside->allows(path)) return nullptr;
        VSIVirtualHandle* const file = files_->Open(path, access, tellsErrors, options);
        if (!file || isToRead) return file;
        std::string whole = absolutePath(path);
        if (strchr(access, 'w')) forget(whole);
        return new WatchedFile(std::move(whole), file);
    }
    int Stat(const char* path, VSIStatBufL* facts, int flags) override { return files_->Stat(path, facts, flags); }
    int Unlink(const char* path) override { return files_->Unlink(path); }
    int Mkdir(const char* path, long mode) override { return files_->Mkdir(path, mode); }
    int Rmdir(const char* path) override { return files_->Rmdir(path); }
    int RmdirRecursive(const char* path) override { return files_->RmdirRecursive(path); }
    char** ReadDir(const char* path) override { return files_->ReadDir(path); }
    char** ReadDirEx(const char* path, int most) override { return files_->ReadDirEx(path, most); }
    char** SiblingFiles(const char* path) override { return files_->SiblingFiles(path); }
    int Rename(const char* from, const char* to) override { return files_->Rename(from, to); }
    int IsCaseSensitive(const char* path) override { return files_->IsCaseSensitive(path); }
    GIntBig GetDiskFreeSpace(const char* path) override { return files_->GetDiskFreeSpace(path); }
    int SupportsSparseFiles(const char* path) override { return files_->SupportsSparseFiles(path); }
    VSIDIR* OpenDir(const char* path, int depth, const char* const* options) override {
        return files_->OpenDir(path, depth, options);
    }
    bool IsLocal(const char* path) override { return files_->IsLocal(path); }
    bool SupportsSequentialWrite(const char* path, bool allowsTemporary) override {
        return files_->SupportsSequentialWrite(path, allowsTemporary);
    }
    bool SupportsRandomWrite(const char* path, bool allowsTemporary) override {
        return files_->SupportsRandomWrite(path, allowsTemporary);
    }

private:
    const std::unique_ptr<VSIFilesystemHandler> files_;
};

}  // namespace

void watchWrites() { VSIFileManager::InstallHandler("", new WatchedFiles(VSIFileManager::GetHandler(""))); }

void markAllWritesLost(int reason) {
    const std::lock_guard lock(lostMutex);
    for (const std::string& path : beingWritten) lost.emplace(path, reason);
    lostCount = lost.size();
}

void forgetLostWrites(const std::string& path) {
    forEachLost(path, [](auto one) { return lost.erase(one); });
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

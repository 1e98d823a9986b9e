// Bases for the datasets, bands and files of our own that GDAL uses. GDAL's classes change with its releases: functions
// get other parameters and results. Classes that derive from these bases are written for the newest release, and the
// bases pass the calls of older ones on to them.
#pragma once

#include <cpl_vsi_virtual.h>
#include <gdal_pam.h>
#include <gdal_proxy.h>

#include <algorithm>
#include <memory>
#include <utility>

namespace vexa {

#if GDAL_VERSION_NUM < GDAL_COMPUTE_VERSION(3, 12, 0)
struct GDALGeoTransform {
    double numbers[6] = {0, 1, 0, 0, 0, 1};
    double* data() { return numbers; }
    const double* data() const { return numbers; }
};
#endif

class OwnDataset : public GDALPamDataset {
public:
#if GDAL_VERSION_NUM < GDAL_COMPUTE_VERSION(3, 12, 0)
    virtual CPLErr GetGeoTransform(GDALGeoTransform& to) const {
        return const_cast<OwnDataset*>(this)->GDALPamDataset::GetGeoTransform(to.data());
    }
    virtual CPLErr SetGeoTransform(const GDALGeoTransform& from) {
        return GDALPamDataset::SetGeoTransform(const_cast<double*>(from.data()));
    }
    CPLErr GetGeoTransform(double* to) final {
        GDALGeoTransform found;
        const CPLErr result = GetGeoTransform(found);
        std::copy_n(found.data(), 6, to);
        return result;
    }
    CPLErr SetGeoTransform(double* from) final {
        GDALGeoTransform given;
        std::copy_n(from, 6, given.data());
        return SetGeoTransform(given);
    }
#endif

    // In place of FlushCache, which had no result once.
    virtual CPLErr flush(bool closing) {
#if GDAL_VERSION_NUM < GDAL_COMPUTE_VERSION(3, 7, 0)
        GDALPamDataset::FlushCache(closing);
        return CE_None;
    }
    void FlushCache(bool closing) final { flush(closing); }
#else
        return GDALPamDataset::FlushCache(closing);
    }
    CPLErr FlushCache(bool closing) final { return flush(closing); }
#endif
};

class OwnProxyBand : public GDALProxyRasterBand {
protected:
    virtual GDALRasterBand* RefUnderlyingRasterBand(bool opens) const = 0;

#if GDAL_VERSION_NUM < GDAL_COMPUTE_VERSION(3, 10, 0)
private:
    GDALRasterBand* RefUnderlyingRasterBand() const final { return RefUnderlyingRasterBand(true); }
#endif
};

class OwnFile : public VSIVirtualHandle {
public:
    virtual size_t Read(void* to, size_t size) = 0;
    virtual size_t Write(const void* from, size_t size) = 0;
    virtual int Error() = 0;
    virtual void ClearErr() = 0;

#if GDAL_VERSION_NUM < GDAL_COMPUTE_VERSION(3, 13, 0)
    size_t Read(void* to, size_t size, size_t count) final { return size == 0 ? 0 : Read(to, size * count) / size; }
    size_t Write(const void* from, size_t size, size_t count) final {
        return size == 0 ? 0 : Write(from, size * count) / size;
    }
#endif
};

// Passes all work on to another file.
class PassingFile : public OwnFile {
public:
    explicit PassingFile(std::unique_ptr<VSIVirtualHandle> file) : file_(std::move(file)) {}

    int Seek(vsi_l_offset to, int from) override { return file_->Seek(to, from); }
    vsi_l_offset Tell() override { return file_->Tell(); }
    size_t Read(void* to, size_t size) override { return file_->Read(to, 1, size); }
    int ReadMultiRange(int ranges, void** to, const vsi_l_offset* from, const size_t* sizes) override {
        return file_->ReadMultiRange(ranges, to, from, sizes);
    }
    size_t Write(const void* from, size_t size) override { return file_->Write(from, 1, size); }
    int Eof() override { return file_->Eof(); }
#if GDAL_VERSION_NUM < GDAL_COMPUTE_VERSION(3, 10, 0)
    int Error() override { return 0; }
    void ClearErr() override {}
#else
    int Error() override { return file_->Error(); }
    void ClearErr() override { file_->ClearErr(); }
#endif
    int Flush() override { return file_->Flush(); }
    int Close() override { return file_->Close(); }
    int Truncate(vsi_l_offset size) override { return file_->Truncate(size); }
    void* GetNativeFileDescriptor() override { return file_->GetNativeFileDescriptor(); }
    VSIRangeStatus GetRangeStatus(vsi_l_offset from, vsi_l_offset length) override {
        return file_->GetRangeStatus(from, length);
    }
    bool HasPRead() const override { return file_->HasPRead(); }
    size_t PRead(void* to, size_t size, vsi_l_offset from) const override { return file_->PRead(to, size, from); }

protected:
    std::unique_ptr<VSIVirtualHandle> file_;
};

// Passes all work on to GDAL's own access to files.
class PassingFiles : public VSIFilesystemHandler {
public:
    explicit PassingFiles(std::shared_ptr<VSIFilesystemHandler> files) : files_(std::move(files)) {}

    virtual std::unique_ptr<VSIVirtualHandle> open(const char* path, const char* access, bool tellsErrors,
                                                   CSLConstList options) {
#if GDAL_VERSION_NUM < GDAL_COMPUTE_VERSION(3, 13, 0)
        return std::unique_ptr<VSIVirtualHandle>(files_->Open(path, access, tellsErrors, options));
    }
    VSIVirtualHandle* Open(const char* path, const char* access, bool tellsErrors, CSLConstList options) final {
        return open(path, access, tellsErrors, options).release();
    }
    int Rename(const char* from, const char* to) final { return files_->Rename(from, to); }
    bool IsLocal(const char* path) final { return files_->IsLocal(path); }
#else
        return std::unique_ptr<VSIVirtualHandle>(files_->Open(path, access, tellsErrors, options).release());
    }
    VSIVirtualHandleUniquePtr Open(const char* path, const char* access, bool tellsErrors, CSLConstList options) final {
        return VSIVirtualHandleUniquePtr(open(path, access, tellsErrors, options).release());
    }
    int Rename(const char* from, const char* to, GDALProgressFunc progress, void* data) final {
        return files_->Rename(from, to, progress, data);
    }
    bool IsLocal(const char* path) const final { return files_->IsLocal(path); }
#endif
    int Stat(const char* path, VSIStatBufL* facts, int flags) final { return files_->Stat(path, facts, flags); }
    int Unlink(const char* path) final { return files_->Unlink(path); }
    int Mkdir(const char* path, long mode) final { return files_->Mkdir(path, mode); }
    int Rmdir(const char* path) final { return files_->Rmdir(path); }
    int RmdirRecursive(const char* path) final { return files_->RmdirRecursive(path); }
    char** ReadDirEx(const char* path, int most) final { return files_->ReadDirEx(path, most); }
    char** SiblingFiles(const char* path) final { return files_->SiblingFiles(path); }
    int IsCaseSensitive(const char* path) final { return files_->IsCaseSensitive(path); }
    GIntBig GetDiskFreeSpace(const char* path) final { return files_->GetDiskFreeSpace(path); }
    int SupportsSparseFiles(const char* path) final { return files_->SupportsSparseFiles(path); }
    VSIDIR* OpenDir(const char* path, int depth, const char* const* options) final {
        return files_->OpenDir(path, depth, options);
    }
    bool SupportsSequentialWrite(const char* path, bool allowsTemporary) final {
        return files_->SupportsSequentialWrite(path, allowsTemporary);
    }
    bool SupportsRandomWrite(const char* path, bool allowsTemporary) final {
        return files_->SupportsRandomWrite(path, allowsTemporary);
    }

private:
    const std::shared_ptr<VSIFilesystemHandler> files_;
};

#if GDAL_VERSION_NUM >= GDAL_COMPUTE_VERSION(3, 13, 0)
// GDAL deletes its own access to files when another one takes its place, unless somebody shares it. It is private, and
// only explicit instantiations of templates may name private members.
template<auto manager, auto files> struct SharedFiles {
    friend std::shared_ptr<VSIFilesystemHandler> gdalsOwnFiles() { return manager()->*files; }
};
std::shared_ptr<VSIFilesystemHandler> gdalsOwnFiles();
template struct SharedFiles<&VSIFileManager::Get, &VSIFileManager::m_poDefaultHandler>;
#else
inline std::shared_ptr<VSIFilesystemHandler> gdalsOwnFiles() {
    return std::shared_ptr<VSIFilesystemHandler>(VSIFileManager::GetHandler(""));
}
#endif

// From now on, `Files` has the access to local files. It derives from PassingFiles.
template<class Files> void replaceLocalFiles() {
#if GDAL_VERSION_NUM >= GDAL_COMPUTE_VERSION(3, 13, 0)
    VSIFileManager::InstallHandler("", std::make_shared<Files>(gdalsOwnFiles()));
#else
    VSIFileManager::InstallHandler("", new Files(gdalsOwnFiles()));
#endif
}

}  // namespace vexa

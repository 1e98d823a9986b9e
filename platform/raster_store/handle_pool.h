// The handles through which one raster file is read. Each is used by one thread at a time and kept open for the next; a
// process with many rasters keeps only as many files open as the system lets it.
#pragma once

#include "platform/raster_store/gdal.h"

#include <mutex>
#include <utility>
#include <vector>

namespace vexa {

class HandlePool {
public:
    explicit HandlePool(std::string path);
    ~HandlePool();
    HandlePool(const HandlePool&) = delete;

    class Use {
    public:
        Use(HandlePool& pool, DatasetHandle handle, uint64_t generation)
            : pool_(pool), handle_(std::move(handle)), generation_(generation) {}
        ~Use() { pool_.giveBack(std::move(handle_), generation_); }
        Use(const Use&) = delete;
        GDALDataset& operator*() const { return *handle_; }
        GDALDataset* operator->() const { return handle_.get(); }

    private:
        HandlePool& pool_;
        DatasetHandle handle_;
        uint64_t generation_;
    };
    Use take();
    void forget();  // the file has changed: handles from before aren't used again

    const std::string& path() const { return path_; }

private:
    void giveBack(DatasetHandle handle, uint64_t generation);
    std::vector<DatasetHandle> takeIdle(uint64_t olderThan);
    static void closeOldest();

    const std::string path_;
    std::mutex mutex_;
    std::vector<DatasetHandle> idle_;
    uint64_t generation_ = 0;
    uint64_t lastUse_ = 0;
    std::pair<uint64_t, uint64_t> file_{};  // device and number: another file under this name isn't ours
};

// Opens what counts as a raster here; raises the reason when it doesn't.
DatasetHandle openRasterFile(const std::string& path, bool forUpdate);

}  // namespace vexa

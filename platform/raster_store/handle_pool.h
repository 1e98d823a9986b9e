// The open GDAL datasets ("handles") of one raster file. Each is used by one thread at a time and kept open for the
// next. All pools together keep no more files open than the system allows.
//
// A handle shows the file and its companions as they were when it was opened. When one of them changes, the pool is
// outdated. RasterSource then describes the file anew and calls forget(), which closes the old handles. Until then
// nothing is read.
#pragma once

#include "platform/raster_store/gdal.h"
#include "platform/raster_store/gdal_gaps/pretended_thread.h"
#include "platform/raster_store/raster_stamp.h"

#include <array>
#include <atomic>
#include <condition_variable>
#include <mutex>
#include <utility>
#include <vector>

namespace vexa {

class HandlePool {
    struct Handle {
        DatasetHandle dataset;
        bool isStraight = false;
        GIntBig threadNumber = 0;  // for PretendedThread, whenever the dataset is used
        bool mayShowFiles = false;
    };

public:
    explicit HandlePool(std::string path);
    ~HandlePool();
    HandlePool(const HandlePool&) = delete;

    class Use {
    public:
        Use(HandlePool& pool, Handle handle, uint64_t generation)
            : pool_(pool),
              handle_(std::move(handle)),
              generation_(generation),
              thread_(handle_.threadNumber),
              virtualThreads_("VRT_NUM_THREADS", handle_.mayShowFiles ? "1" : nullptr),
              indexThreads_("GTI_NUM_THREADS", handle_.mayShowFiles ? "1" : nullptr) {}
        ~Use() { pool_.giveBack(std::move(handle_), generation_); }
        Use(const Use&) = delete;
        GDALDataset& operator*() const { return *handle_.dataset; }
        GDALDataset* operator->() const { return handle_.dataset.get(); }
        explicit operator bool() const { return handle_.dataset != nullptr; }
        // Closes the handle after an error: GDAL might return damaged blocks from its cache at the next read.
        void drop();

    private:
        HandlePool& pool_;
        Handle handle_;
        uint64_t generation_;
        const PretendedThread thread_;
        const KeepingNoPictures noPictures_;
        // GDAL's own threads would open the files that a raster shows under their own numbers.
        const ThreadOption virtualThreads_, indexThreads_;
    };
    // `isStraight`: a handle for large parts that are read once (FileUse::readOnce). Uncompressed files are read three
    // times as fast by it; small parts take three times as long.
    // The result is empty while `isClosed` is set: a caller who sets it and waits for the readers gets no new ones. It is
    // also empty when the file has been replaced since the pool was last up to date.
    Use acquire(const std::atomic<bool>& isClosed, bool isStraight = false);
    Use acquire();  // opens whatever file is there now, to describe it
    // Call it after the file has changed: existing handles aren't used again. `isOfOthers`: another program changed it,
    // and may still be writing. Two changes may have the same time, so the pool is then checked once more.
    void forget(bool isOfOthers = false);
    // True if any of the files has changed without a call of forget().
    bool isOutdated() { return isOutdated(std::chrono::milliseconds(100)); }
    // Checks only the raster's own file, which is faster.
    bool isRewritten(std::chrono::milliseconds age = std::chrono::milliseconds(100));
    // Checks all files, but only at intervals, because a check takes longer than a read. The first read always checks.
    bool seemsOutdated(bool isToRead);
    // True if NAME.ovr existed when the pool was last up to date. Pyramids that another program is still writing don't
    // count.
    bool hasPyramidsBeside() const;
    // True while several threads use the file. Between their reads, one often has it for itself, so this stays true for
    // the next few uses.
    bool areShared() const;
    // Returns after 5 seconds even if a handle is still in use: its reader may be waiting for the caller.
    void waitForReaders();
    // Closes the handles of all pools for an earlier file of this name. Call it before the new file is opened: the
    // netCDF library would return the old file, which is still open, for any of its variables.
    void closeOlder() const;

    const std::string& path() const { return path_; }

private:
    using Files = std::array<FileStamp, 5>;  // the raster's own file first, then its companions
    Files filesNow(std::chrono::milliseconds age = std::chrono::milliseconds(100)) const;
    Files wholeFiles() const;
    bool isOutdated(std::chrono::milliseconds age);  // `age`: how old the answer of a server may be
    Use acquire(const std::atomic<bool>& isClosed, bool isStraight, bool isAny);
    void giveBack(Handle handle, uint64_t generation);
    std::vector<Handle> takeIdle(uint64_t olderThan);
    static void closeOldest();

    const std::string path_;
    const std::string sharedFile_;  // a file that other pools may also have open; empty for most rasters
    const std::string placeFile_;   // a text file with the georeference, such as a world file
    mutable std::mutex mutex_;
    std::condition_variable resting_;
    std::vector<Handle> idleHandles_;
    uint64_t generation_ = 0;
    uint64_t lastUse_ = 0;
    size_t inUse_ = 0;
    size_t sharedUsesLeft_ = 0;
    // When the files were last checked, in hundredths of a second; negative until the first read after the raster was
    // described.
    std::atomic<int64_t> lastLook_ = 0;
    std::atomic<int64_t> nextLookBeside_ = 0;
    std::atomic<uint64_t> newFilesSeen_ = 0;
    std::atomic<bool> isKnownOutdated_ = false;
    Files files_;
    bool isYoung_ = false;
};

// Call it after this process has replaced files: all pools check their files before the next read.
void noteNewFiles();

}  // namespace vexa

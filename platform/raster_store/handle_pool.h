// The handles through which one raster file is read. Each is used by one thread at a time and kept open for the next; a
// process with many rasters keeps only as many files open as the system lets it.
//
// A handle knows the file, and what lies beside it, as they were when it was opened. Who finds the pool outdated looks at the
// file again and then lets the old handles be forgotten. Until then the pool stays outdated, and nobody reads what was there
// before.
#pragma once

#include "platform/raster_store/gdal.h"
#include "platform/raster_store/raster_stamp.h"

#include <array>
#include <atomic>
#include <condition_variable>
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
        Use(HandlePool& pool, DatasetHandle handle, uint64_t generation, bool isStraight)
            : pool_(pool), handle_(std::move(handle)), generation_(generation), isStraight_(isStraight) {}
        ~Use() { pool_.giveBack({std::move(handle_), isStraight_}, generation_); }
        Use(const Use&) = delete;
        GDALDataset& operator*() const { return *handle_; }
        GDALDataset* operator->() const { return handle_.get(); }
        explicit operator bool() const { return handle_ != nullptr; }
        void drop();  // after a failure: GDAL may take blocks that it couldn't unpack for whole ones the next time

    private:
        HandlePool& pool_;
        DatasetHandle handle_;
        uint64_t generation_;
        bool isStraight_;
    };
    // `isStraight`: one for large parts that are read once (FileUse::readOnce). What isn't packed comes three times as fast by
    // it, small parts a third.
    // Nothing while `closed` is set: who sets it and then waits for readers has nobody come in behind his back. Nothing, either,
    // when another file has come since the pool was last up to date.
    Use take(const std::atomic<bool>& closed, bool isStraight = false);
    Use take();  // of whatever is there now, to find out what it is
    // The file has changed: handles from before aren't used again. Where another program did it, which may be at it still, the pool
    // is outdated once more when the next change gets another time.
    void forget(bool isOfOthers = false);
    bool isOutdated() { return isOutdated(std::chrono::milliseconds(100)); }  // it has, and nobody told
    // The file itself has, whatever lies beside it: that takes less.
    bool isRewritten(std::chrono::milliseconds age = std::chrono::milliseconds(100));
    // Any of them, but it looks only now and then: a look takes longer than a read. The first one who reads is sure.
    bool seemsOutdated(bool isToRead);
    // In NAME.ovr, when the pool was last up to date. Those that another program only began to write don't count.
    bool hasPyramidsBeside() const;
    size_t readers() const;  // who have a handle now
    void waitForReaders();   // until no handle is in use, but not for ever: a reader may wait for the caller
    // Before another file that came by this name is opened: netCDF's library gives out the one that is still open by it, for
    // whichever of its variables.
    void closeOlder() const;

    const std::string& path() const { return path_; }

private:
    using Files = std::array<FileStamp, 5>;  // the raster's own, then those beside it
    Files filesNow(std::chrono::milliseconds age = std::chrono::milliseconds(100)) const;
    Files wholeFiles() const;
    bool isOutdated(std::chrono::milliseconds age);  // of what a server said
    struct Idle {
        DatasetHandle handle;
        bool isStraight;
    };
    Use take(const std::atomic<bool>& closed, bool isStraight, bool isAny);
    void giveBack(Idle idle, uint64_t generation);
    std::vector<Idle> takeIdle(uint64_t olderThan);
    static void closeOldest();

    const std::string path_;
    const std::string sharedFile_;  // that other pools may have open, too; empty for most rasters
    const std::string placeFile_;   // a text that tells where the raster lies
    mutable std::mutex mutex_;
    std::condition_variable resting_;
    std::vector<Idle> idle_;
    uint64_t generation_ = 0;
    uint64_t lastUse_ = 0;
    size_t inUse_ = 0;
    std::atomic<int64_t> lastLook_ = 0;  // below 0: the raster was described then, and hasn't been read yet
    std::atomic<int64_t> nextLookBeside_ = 0;
    std::atomic<uint64_t> newFilesSeen_ = 0;
    std::atomic<bool> isKnownOutdated_ = false;
    Files files_;
    bool isYoung_ = false;
};

// This process has let files take the place of others: readers look at theirs before they go on.
void noteNewFiles();

}  // namespace vexa

#include "platform/raster_store/handle_pool.h"

#include "platform/core/coarse_time.h"
#include "platform/core/file.h"
#include "platform/core/path.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/gdal_classes.h"
#include "platform/raster_store/gdal_gaps/shown_files.h"
#include "platform/raster_store/open_raster.h"
#include "platform/raster_store/path_tests.h"
#include "platform/raster_store/slices/variable_path.h"
#include "platform/raster_store/write_claim.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <cmath>
#include <fcntl.h>
#include <iterator>
#include <set>
#include <span>
#include <sys/resource.h>
#include <thread>
#include <unistd.h>

namespace vexa {
namespace {

std::atomic<uint64_t> clock_ = 0;    // counts uses of handles
std::atomic<int64_t> idleCount = 0;  // in all pools
std::atomic<uint64_t> newFiles = 0;

// Never destroyed: sources may outlive main.
std::mutex& poolsMutex = *new std::mutex;
std::set<HandlePool*>& pools = *new std::set<HandlePool*>;
std::mutex& closingMutex = *new std::mutex;  // locked before poolsMutex

int64_t idleLimit() {
    static const int64_t limit = [] {
        rlimit files{};
        if (::getrlimit(RLIMIT_NOFILE, &files) != 0 || files.rlim_cur == RLIM_INFINITY) return int64_t{1000};
        return std::clamp<int64_t>(static_cast<int64_t>(files.rlim_cur) / 4, 8, 1000);
    }();
    return limit;
}

// Tells whether the process has opened most of the files that it may have open. The host has its own, and rasters with
// pyramids and masks beside them consist of several. A new file gets the lowest free number.
bool areFilesScarce() {
    rlimit files{};
    if (::getrlimit(RLIMIT_NOFILE, &files) != 0) return false;
    const int number = ::open("/", O_PATH | O_CLOEXEC);
    if (number < 0) return errno == EMFILE;
    ::close(number);
    return static_cast<rlim_t>(number) > files.rlim_cur / 4 * 3;
}

// Two changes of a file may get the same time, since the clock of the file system advances in steps of a few
// milliseconds.
bool mayChangeUnseen(std::span<const FileStamp> files) {
    return std::ranges::any_of(files, [](const FileStamp& file) { return secondsSince(file) < 0.01; });
}

// Tells whether another program is still writing pyramids or a mask. They are written in place, the coarsest level
// last, and GDAL reads zeros where nothing is written yet. `rest`: seconds without a change before the file is
// examined.
bool isUnfinished(const std::string& path, const FileStamp& file, double rest) {
    const double seconds = secondsSince(file);
    if (std::abs(seconds) > 60) return false;  // a sparse file may never get its last block, or the clocks differ
    if (seconds < rest) return true;
    setUpGdal();
    const GdalErrors unheard(path);
    const DatasetHandle levels = openByContent(path, GDAL_OF_RASTER | GDAL_OF_READONLY);
    if (!levels || levels->GetRasterCount() == 0) return true;
    GDALRasterBand* lastLevel = levels->GetRasterBand(1);
    if (const int more = lastLevel->GetOverviewCount()) lastLevel = lastLevel->GetOverview(more - 1);
    int width = 0, height = 0;
    lastLevel->GetBlockSize(&width, &height);
    const std::string block = std::to_string((lastLevel->GetXSize() - 1) / width) + "_" +
                              std::to_string((lastLevel->GetYSize() - 1) / height);
    return !lastLevel->GetMetadataItem(("BLOCK_OFFSET_" + block).c_str(), "TIFF");
}
// Pyramids of the mask are written after those of the raster. Until they exist, all of the raster would look like
// NoData.
bool arePyramidsUnfinished(const std::string& raster, const FileStamp& own, double rest) {
    const std::string ofMask = raster + ".msk.ovr";
    return isUnfinished(raster + ".ovr", own, rest) || isUnfinished(ofMask, stampOf(ofMask), rest);
}
constexpr double atOnce = -60, whenSettled = 0.1;

// The first text file with a georeference that exists, or else the name that is most likely to be written.
std::string placeFileOf(const std::string& path) {
    if (isWholeName(path)) return "";
    const std::vector<std::string> files = placeFilesOf(path);
    const auto found = std::ranges::find_if(files, fileExists);
    return found == files.end() ? files[0] : *found;
}

}  // namespace

HandlePool::HandlePool(std::string path)
    : path_(std::move(path)),
      sharedFile_(IsSubDataset(path_)                                         ? ExtractFileName(path_)
                  : hasExtension(path_, ".nc") || hasExtension(path_, ".nc4") ? path_
                                                                              : ""),
      placeFile_(placeFileOf(path_)),
      files_(wholeFiles()) {
    newFilesSeen_ = newFiles.load();
    lastLook_ = hundredthsOfSecond();
    if (files_[0].number != 0 && files_[0].seconds == 0)
        forgetRemote(path_);  // the server gives no time of change, so cached data may be outdated
    const std::lock_guard lock(poolsMutex);
    pools.insert(this);
}

HandlePool::~HandlePool() {
    {
        const std::lock_guard lock(poolsMutex);
        pools.erase(this);
    }
    idleCount -= static_cast<int64_t>(idleHandles_.size());
    const GdalErrors errors(path_);
    idleHandles_.clear();
}

constexpr std::array besideRaster{".aux.xml", ".ovr", ".msk"};
constexpr size_t ofPyramids = 2, ofMask = 3, ofPlace = 4;  // indices into Files; the raster's own file has index 0

HandlePool::Files HandlePool::filesNow(std::chrono::milliseconds age) const {
    Files files{stampOfRaster(path_, age)};
    if (isWholeName(path_)) return files;
    for (size_t i = 0; i < besideRaster.size(); ++i) files[i + 1] = stampOf(path_ + besideRaster[i]);
    files[ofPlace] = stampOf(placeFile_);
    return files;
}

// The state of the files without unfinished pyramids. When these are complete the pool is outdated, and finds them.
HandlePool::Files HandlePool::wholeFiles() const {
    Files files = filesNow();
    FileStamp& pyramids = files[ofPyramids];
    if (pyramids != FileStamp{} && arePyramidsUnfinished(path_, pyramids, atOnce)) pyramids = {};
    return files;
}
bool HandlePool::hasPyramidsBeside() const {
    const std::lock_guard lock(mutex_);
    return isWholeName(path_) || files_[ofPyramids] != FileStamp{};
}

void HandlePool::closeOlder() const {
    if (sharedFile_.empty()) return;
    const FileStamp newStamp = stampOfRaster(path_);  // servers answer slowly, so this comes before the lock
    const std::lock_guard closing(closingMutex);      // another thread may be closing the same files
    for (int turns = 100; turns > 0; --turns) {       // current readers need a moment to finish
        std::vector<Handle> oldHandles;
        bool isInUse = false;
        {
            const std::lock_guard lock(poolsMutex);
            for (HandlePool* pool : pools) {
                if (pool->sharedFile_ != sharedFile_) continue;
                const std::lock_guard poolLock(pool->mutex_);
                if (pool->files_[0] == newStamp) continue;
                ++pool->generation_;
                isInUse = isInUse || pool->inUse_ > 0;
                idleCount -= static_cast<int64_t>(pool->idleHandles_.size());
                std::ranges::move(pool->idleHandles_, std::back_inserter(oldHandles));
                pool->idleHandles_.clear();
            }
        }
        const GdalErrors errors(path_);
        oldHandles.clear();
        if (!isInUse) return;
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
}

HandlePool::Use HandlePool::acquire() {
    closeOlder();
    lastLook_ = -hundredthsOfSecond();
    return acquire(false, false, true);
}
HandlePool::Use HandlePool::acquire(const std::atomic<bool>& isClosed, bool isStraight) {
    return acquire(isClosed, isStraight, false);
}
HandlePool::Use HandlePool::acquire(const std::atomic<bool>& isClosed, bool isStraight, bool isAny) {
    uint64_t generation;
    {
        const std::lock_guard lock(mutex_);
        lastUse_ = ++clock_;
        generation = generation_;
        constexpr size_t usesInTurns = 8;  // enough that threads rarely unpack the same tile
        if (++inUse_ > 1) sharedUsesLeft_ = usesInTurns;
        else if (sharedUsesLeft_ > 0) --sharedUsesLeft_;
        if (isClosed) return {*this, {}, generation};
        for (size_t i = idleHandles_.size(); i-- > 0;) {
            if (idleHandles_[i].isStraight != isStraight) continue;
            Handle handle = std::move(idleHandles_[i]);
            idleHandles_.erase(idleHandles_.begin() + static_cast<ptrdiff_t>(i));
            --idleCount;
            if (handle.dataset.get_deleter().era == datasetEra()) return {*this, std::move(handle), generation};
        }
    }
    const GIntBig threadNumber = PretendedThread::newNumber();
    const auto open = [&]() -> Handle {
        const PretendedThread thread(threadNumber);
        DatasetHandle dataset = openRasterFile(path_, isStraight ? FileUse::readOnce : FileUse::read);
        if (!isAny && isRewritten(std::chrono::seconds(2))) return {};
        // GDAL may read such files by several threads from version 3.10 on.
        const bool showsFiles = GDAL_VERSION_NUM >= GDAL_COMPUTE_VERSION(3, 10, 0) &&
                                !dynamic_cast<OwnDataset*>(dataset.get()) && mayShowFiles(*dataset);
        return {std::move(dataset), isStraight, threadNumber, showsFiles};
    };
    try {
        awaitWriter(path_);
        if (areFilesScarce()) closeOldest();
        return {*this, open(), generation};
    } catch (...) {
        giveBack({}, generation);
        throw;
    }
}

void HandlePool::Use::drop() {
    const GdalErrors errors(pool_.path_);
    handle_.dataset.reset();
}

void HandlePool::giveBack(Handle handle, uint64_t generation) {
    {
        std::unique_lock lock(mutex_);
        if (handle.dataset && generation != generation_) {  // closed before the pool counts as free
            lock.unlock();
            const GdalErrors errors(path_);
            handle.dataset.reset();
            lock.lock();
        }
        if (--inUse_ == 0) resting_.notify_all();
        if (handle.dataset) {
            idleHandles_.push_back(std::move(handle));
            ++idleCount;
        }
    }
    if (idleCount > idleLimit()) closeOldest();
}

void HandlePool::forget(bool isOfOthers) {
    std::vector<Handle> oldHandles;
    const Files newFiles = wholeFiles();
    {
        const std::lock_guard lock(mutex_);
        ++generation_;
        oldHandles.swap(idleHandles_);
        idleCount -= static_cast<int64_t>(oldHandles.size());
        files_ = newFiles;
        isYoung_ = isOfOthers && mayChangeUnseen(newFiles);
        isKnownOutdated_ = false;
    }
    const GdalErrors errors(path_);
    oldHandles.clear();
}

bool HandlePool::isOutdated(std::chrono::milliseconds age) {
    Files newFiles = filesNow(age), knownFiles;
    bool isYoung = false;
    {
        const std::lock_guard lock(mutex_);
        knownFiles = files_;
        isYoung = isYoung_;
    }
    bool is = newFiles[0] != knownFiles[0] || newFiles[1] != knownFiles[1] ||
              newFiles[ofPlace] != knownFiles[ofPlace] || (isYoung && !mayChangeUnseen(newFiles));
    // Unfinished pyramids and masks don't make the pool outdated: the old state is still valid. The exception is a file
    // of pyramids that is replaced or truncated, since new handles would read it.
    const auto isNew = [&](size_t i) { return newFiles[i] != knownFiles[i]; };
    const FileStamp &pyramids = newFiles[ofPyramids], &mask = newFiles[ofMask], &before = knownFiles[ofPyramids];
    const bool areBegunAnew = pyramids.number != before.number || pyramids.size < before.size;
    is = is || (isNew(ofPyramids) &&
                ((before != FileStamp{} && areBegunAnew) || !arePyramidsUnfinished(path_, pyramids, whenSettled)));
    is = is || (isNew(ofMask) && !isUnfinished(path_ + besideRaster[ofMask - 1], mask, whenSettled));
    const std::lock_guard lock(mutex_);
    return isKnownOutdated_ = is && knownFiles == files_;  // another thread may have called forget()
}

bool HandlePool::isRewritten(std::chrono::milliseconds age) {
    const FileStamp now = stampOfRaster(path_, age);
    const std::lock_guard lock(mutex_);
    if (now != files_[0]) isKnownOutdated_ = true;
    return isKnownOutdated_;
}

bool HandlePool::seemsOutdated(bool isToRead) {
    if (isKnownOutdated_.load(std::memory_order_relaxed)) return true;
    const int64_t hundredths = hundredthsOfSecond();
    const uint64_t files = newFiles;
    const int64_t last = lastLook_.load(std::memory_order_relaxed);
    if ((last == hundredths || (!isToRead && last == -hundredths)) &&
        newFilesSeen_.load(std::memory_order_relaxed) == files)
        return false;
    const bool isFirst = last <= 0 || newFilesSeen_ != files;
    lastLook_ = hundredths;
    newFilesSeen_ = files;
    // The companions change less often than the raster. Each check takes time on a network disk, so they are checked
    // less often.
    if (!isFirst && hundredths < nextLookBeside_) return isRewritten(std::chrono::seconds(2));
    nextLookBeside_ = hundredths + 10;
    return isOutdated(std::chrono::seconds(2));
}
void noteNewFiles() { ++newFiles; }

bool HandlePool::areShared() const {
    const std::lock_guard lock(mutex_);
    return sharedUsesLeft_ > 0;
}

void HandlePool::waitForReaders() {
    std::unique_lock lock(mutex_);
    resting_.wait_for(lock, std::chrono::seconds(5), [this] { return inUse_ == 0; });
}

std::vector<HandlePool::Handle> HandlePool::takeIdle(uint64_t olderThan) {
    std::vector<Handle> taken;
    const std::lock_guard lock(mutex_);
    if (lastUse_ > olderThan) return taken;
    taken.swap(idleHandles_);
    idleCount -= static_cast<int64_t>(taken.size());
    return taken;
}

// Closes the idle handles of half of the pools, those that were unused longest, so that this is rarely necessary.
void HandlePool::closeOldest() {
    std::vector<Handle> oldHandles;
    {
        const std::lock_guard lock(poolsMutex);
        if (idleCount <= idleLimit() && !areFilesScarce()) return;
        std::vector<uint64_t> uses;
        for (HandlePool* pool : pools) {
            const std::lock_guard poolLock(pool->mutex_);
            if (!pool->idleHandles_.empty()) uses.push_back(pool->lastUse_);
        }
        if (uses.empty()) return;
        const auto middle = uses.begin() + static_cast<ptrdiff_t>(uses.size() / 2);
        std::nth_element(uses.begin(), middle, uses.end());
        for (HandlePool* pool : pools)
            for (Handle& idle : pool->takeIdle(*middle)) oldHandles.push_back(std::move(idle));
    }
    const GdalErrors errors("");
    oldHandles.clear();
}

}  // namespace vexa

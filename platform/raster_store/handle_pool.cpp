#include "platform/raster_store/handle_pool.h"

#include "platform/com/text.h"
#include "platform/core/coarse_time.h"
#include "platform/core/file.h"
#include "platform/core/path.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/open_raster.h"
#include "platform/raster_store/path_tests.h"
#include "platform/raster_store/slices/variable_path.h"
#include "platform/raster_store/write_claim.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <filesystem>
#include <iterator>
#include <optional>
#include <set>
#include <span>
#include <sys/resource.h>
#include <thread>

namespace vexa {
namespace {

std::atomic<uint64_t> clock_ = 0;    // counts uses
std::atomic<int64_t> idleCount = 0;  // in all pools
std::atomic<uint64_t> newFiles = 0;

// Never destroyed: sources may outlive the end of main.
std::mutex& poolsMutex = *new std::mutex;
std::set<HandlePool*>& pools = *new std::set<HandlePool*>;
std::mutex& closingMutex = *new std::mutex;  // taken before the other

int64_t idleLimit() {
    static const int64_t limit = [] {
        rlimit files{};
        if (::getrlimit(RLIMIT_NOFILE, &files) != 0 || files.rlim_cur == RLIM_INFINITY) return int64_t{1000};
        return std::clamp<int64_t>(static_cast<int64_t>(files.rlim_cur) / 4, 8, 1000);
    }();
    return limit;
}

double secondsSince(const FileStamp& change) {
    timespec now;
    ::clock_gettime(CLOCK_REALTIME_COARSE, &now);
    return static_cast<double>(now.tv_sec - change.seconds) +
           static_cast<double>(now.tv_nsec - change.nanoseconds) * 1e-9;
}

// Two changes of a file can have the same time until the system's clock for files goes on, which takes a few ms.
bool mayChangeUnseen(std::span<const FileStamp> files) {
    return std::ranges::any_of(files, [](const FileStamp& file) { return secondsSince(file) < 0.01; });
}

// Other programs write pyramids and masks in place, the coarsest level last, and GDAL reads zeros where there is nothing yet.
// `rest`: seconds since the last change, before which nobody is sure.
bool isInTheMaking(const std::string& path, const FileStamp& file, double rest) {
    const double seconds = secondsSince(file);
    if (std::abs(seconds) > 60) return false;  // blocks without data may be left out for good; or its clock is another
    if (seconds < rest) return true;
    setUpGdal();
    const GdalErrors unheard(path);
    const DatasetHandle levels = openByContent(path, GDAL_OF_RASTER | GDAL_OF_READONLY);
    if (!levels || levels->GetRasterCount() == 0) return true;
    GDALRasterBand* last = levels->GetRasterBand(1);
    if (const int more = last->GetOverviewCount()) last = last->GetOverview(more - 1);
    int width = 0, height = 0;
    last->GetBlockSize(&width, &height);
    const std::string block =
        std::to_string((last->GetXSize() - 1) / width) + "_" + std::to_string((last->GetYSize() - 1) / height);
    return !last->GetMetadataItem(("BLOCK_OFFSET_" + block).c_str(), "TIFF");
}
// Those of a mask come after the raster's own, which would be all holes meanwhile.
bool arePyramidsInTheMaking(const std::string& raster, const FileStamp& own, double rest) {
    const std::string ofMask = raster + ".msk.ovr";
    return isInTheMaking(raster + ".ovr", own, rest) || isInTheMaking(ofMask, stampOf(ofMask), rest);
}
constexpr double atOnce = -60, whenSettled = 0.1;

// The first that is there, else the one that somebody is most likely to write.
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
    newFilesSeen_ = newFiles.load(), lastLook_ = hundredthsOfSecond();
    if (files_[0].number != 0 && files_[0].seconds == 0)
        forgetRemote(path_);  // nobody tells whether it is still the same
    const std::lock_guard lock(poolsMutex);
    pools.insert(this);
}

HandlePool::~HandlePool() {
    {
        const std::lock_guard lock(poolsMutex);
        pools.erase(this);
    }
    idleCount -= static_cast<int64_t>(idle_.size());
    const GdalErrors errors(path_);
    idle_.clear();
}

constexpr std::array besideRaster{".aux.xml", ".ovr", ".msk"};
constexpr size_t ofPyramids = 2, ofMask = 3, ofPlace = 4;  // among the files, of which the raster's own is the first

HandlePool::Files HandlePool::filesNow(std::chrono::milliseconds age) const {
    Files files{stampOfRaster(path_, age)};
    if (isWholeName(path_)) return files;
    for (size_t i = 0; i < besideRaster.size(); ++i) files[i + 1] = stampOf(path_ + besideRaster[i]);
    files[ofPlace] = stampOf(placeFile_);
    return files;
}

// Pyramids that somebody is still at aren't there yet: once they are whole, the pool is outdated.
HandlePool::Files HandlePool::wholeFiles() const {
    Files files = filesNow();
    FileStamp& pyramids = files[ofPyramids];
    if (pyramids != FileStamp{} && arePyramidsInTheMaking(path_, pyramids, atOnce)) pyramids = {};
    return files;
}
bool HandlePool::hasPyramidsBeside() const {
    const std::lock_guard lock(mutex_);
    return isWholeName(path_) || files_[ofPyramids] != FileStamp{};
}

void HandlePool::closeOlder() const {
    if (sharedFile_.empty()) return;
    const FileStamp now = stampOfRaster(path_);   // servers take their time for it
    const std::lock_guard closing(closingMutex);  // another thread may still be at it
    for (int turns = 100; turns > 0; --turns) {   // those who read go on for a moment
        std::vector<Idle> old;
        bool isInUse = false;
        {
            const std::lock_guard lock(poolsMutex);
            for (HandlePool* pool : pools) {
                if (pool->sharedFile_ != sharedFile_) continue;
                const std::lock_guard poolLock(pool->mutex_);
                if (pool->files_[0] == now) continue;
                ++pool->generation_;
                isInUse = isInUse || pool->inUse_ > 0;
                idleCount -= static_cast<int64_t>(pool->idle_.size());
                std::ranges::move(pool->idle_, std::back_inserter(old));
                pool->idle_.clear();
            }
        }
        const GdalErrors errors(path_);
        old.clear();
        if (!isInUse) return;
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
}

HandlePool::Use HandlePool::take() {
    closeOlder();
    lastLook_ = -hundredthsOfSecond();
    return take(false, false, true);
}
HandlePool::Use HandlePool::take(const std::atomic<bool>& closed, bool isStraight) {
    return take(closed, isStraight, false);
}
HandlePool::Use HandlePool::take(const std::atomic<bool>& closed, bool isStraight, bool isAny) {
    uint64_t generation;
    {
        const std::lock_guard lock(mutex_);
        lastUse_ = ++clock_;
        generation = generation_;
        ++inUse_;
        if (closed) return {*this, {}, generation, isStraight};
        for (size_t i = idle_.size(); i-- > 0;) {
            if (idle_[i].isStraight != isStraight) continue;
            DatasetHandle handle = std::move(idle_[i].handle);
            idle_.erase(idle_.begin() + static_cast<ptrdiff_t>(i));
            --idleCount;
            if (handle.get_deleter().process == processNumber())
                return {*this, std::move(handle), generation, isStraight};
        }
    }
    try {
        awaitWriter(path_);
        DatasetHandle handle = openRasterFile(path_, isStraight ? FileUse::readOnce : FileUse::read);
        if (!isAny && isRewritten(std::chrono::seconds(2))) handle.reset();
        return {*this, std::move(handle), generation, isStraight};
    } catch (...) {
        giveBack({{}, isStraight}, generation);
        throw;
    }
}

void HandlePool::Use::drop() {
    const GdalErrors errors(pool_.path_);
    handle_.reset();
}

void HandlePool::giveBack(Idle idle, uint64_t generation) {
    {
        std::unique_lock lock(mutex_);
        if (idle.handle && generation != generation_) {  // closed before the pool seems to rest
            lock.unlock();
            const GdalErrors errors(path_);
            idle.handle.reset();
            lock.lock();
        }
        if (--inUse_ == 0) resting_.notify_all();
        if (idle.handle) {
            idle_.push_back(std::move(idle));
            ++idleCount;
        }
    }
    if (idleCount > idleLimit()) closeOldest();
}

void HandlePool::forget(bool isOfOthers) {
    std::vector<Idle> old;
    const Files now = wholeFiles();
    {
        const std::lock_guard lock(mutex_);
        ++generation_;
        old.swap(idle_);
        idleCount -= static_cast<int64_t>(old.size());
        files_ = now;
        isYoung_ = isOfOthers && mayChangeUnseen(now);
        isKnownOutdated_ = false;
    }
    const GdalErrors errors(path_);
    old.clear();
}

bool HandlePool::isOutdated(std::chrono::milliseconds age) {
    Files now = filesNow(age), known;
    bool isYoung = false;
    {
        const std::lock_guard lock(mutex_);
        known = files_, isYoung = isYoung_;
    }
    bool is = now[0] != known[0] || now[1] != known[1] || now[ofPlace] != known[ofPlace] ||
              (isYoung && !mayChangeUnseen(now));
    // Until they are whole, what was there before serves; but no new handle finds pyramids that were begun anew.
    const auto isNew = [&](size_t i) { return now[i] != known[i]; };
    const FileStamp &pyramids = now[ofPyramids], &mask = now[ofMask], &before = known[ofPyramids];
    const bool areBegunAnew = pyramids.number != before.number || pyramids.size < before.size;
    is = is || (isNew(ofPyramids) &&
                ((before != FileStamp{} && areBegunAnew) || !arePyramidsInTheMaking(path_, pyramids, whenSettled)));
    is = is || (isNew(ofMask) && !isInTheMaking(path_ + besideRaster[ofMask - 1], mask, whenSettled));
    const std::lock_guard lock(mutex_);
    return isKnownOutdated_ = is && known == files_;  // another thread may have renewed it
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
    lastLook_ = hundredths, newFilesSeen_ = files;
    // Others change less often, and are more: each look takes its time on the network.
    if (!isFirst && hundredths < nextLookBeside_) return isRewritten(std::chrono::seconds(2));
    nextLookBeside_ = hundredths + 10;
    return isOutdated(std::chrono::seconds(2));
}
void noteNewFiles() { ++newFiles; }

size_t HandlePool::readers() const {
    const std::lock_guard lock(mutex_);
    return inUse_;
}

void HandlePool::waitForReaders() {
    std::unique_lock lock(mutex_);
    resting_.wait_for(lock, std::chrono::seconds(5), [this] { return inUse_ == 0; });
}

std::vector<HandlePool::Idle> HandlePool::takeIdle(uint64_t olderThan) {
    std::vector<Idle> taken;
    const std::lock_guard lock(mutex_);
    if (lastUse_ > olderThan) return taken;
    taken.swap(idle_);
    idleCount -= static_cast<int64_t>(taken.size());
    return taken;
}

// Half of the pools, those that rested longest, so that this happens seldom.
void HandlePool::closeOldest() {
    std::vector<Idle> old;
    {
        const std::lock_guard lock(poolsMutex);
        if (idleCount <= idleLimit()) return;
        std::vector<uint64_t> uses;
        for (HandlePool* pool : pools) {
            const std::lock_guard poolLock(pool->mutex_);
            if (!pool->idle_.empty()) uses.push_back(pool->lastUse_);
        }
        if (uses.empty()) return;
        const auto middle = uses.begin() + static_cast<ptrdiff_t>(uses.size() / 2);
        std::nth_element(uses.begin(), middle, uses.end());
        for (HandlePool* pool : pools)
            for (Idle& idle : pool->takeIdle(*middle)) old.push_back(std::move(idle));
    }
    const GdalErrors errors("");
    old.clear();
}

}  // namespace vexa

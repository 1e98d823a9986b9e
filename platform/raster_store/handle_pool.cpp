#include "platform/raster_store/handle_pool.h"

#include "platform/com/text.h"
#include "platform/core/coarse_time.h"
#include "platform/core/file.h"
#include "platform/core/file_rights.h"
#include "platform/core/path.h"
#include "platform/raster_store/files.h"
#include "platform/raster_store/gdal_gaps/cut_file.h"
#include "platform/raster_store/gdal_gaps/imagine_file.h"
#include "platform/raster_store/gdal_gaps/lost_writes.h"
#include "platform/raster_store/path_tests.h"
#include "platform/raster_store/variable_path.h"
#include "platform/raster_store/write_claim.h"

#include <cpl_minixml.h>
#include <cpl_string.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <filesystem>
#include <optional>
#include <set>
#include <span>
#include <sys/resource.h>
#include <tuple>

namespace vexa {
namespace {

std::atomic<uint64_t> clock_ = 0;    // counts uses
std::atomic<int64_t> idleCount = 0;  // in all pools
std::atomic<uint64_t> newFiles = 0;

// Never destroyed: sources may outlive the end of main.
std::mutex& poolsMutex = *new std::mutex;
std::set<HandlePool*>& pools = *new std::set<HandlePool*>;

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
bool isInTheMaking(const std::string& path, const FileStamp& file) {
    const double rest = secondsSince(file);
    if (std::abs(rest) > 60) return false;  // blocks without data may be left out for good; or its clock is another
    if (rest < 0.1) return true;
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

}  // namespace

HandlePool::HandlePool(std::string path) : path_(std::move(path)), files_(filesNow()) {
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

HandlePool::Files HandlePool::filesNow(std::chrono::milliseconds age) const {
    Files files{stampOfRaster(path_, age)};
    if (isWholeName(path_)) return files;
    for (size_t i = 0; i < besideRaster.size(); ++i) files[i + 1] = stampOf(path_ + besideRaster[i]);
    return files;
}

HandlePool::Use HandlePool::take() {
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
        const std::lock_guard lock(mutex_);
        if (--inUse_ == 0) resting_.notify_all();
        if (idle.handle && generation == generation_) {
            idle_.push_back(std::move(idle));
            ++idleCount;
        }
    }
    if (idle.handle) {
        const GdalErrors errors(path_);
        idle.handle.reset();
    }
    if (idleCount > idleLimit()) closeOldest();
}

void HandlePool::forget(bool isOfOthers) {
    std::vector<Idle> old;
    const Files now = filesNow();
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
    bool is = now[0] != known[0] || now[1] != known[1] || (isYoung && !mayChangeUnseen(now));
    for (size_t i = 2; !is && i < now.size(); ++i)  // until they are whole, what was there before serves
        is = now[i] != known[i] && (now[i] == FileStamp{} || !isInTheMaking(path_ + besideRaster[i - 1], now[i]));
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

namespace {

// Of a folder with more files than GDAL's limit, it would begin a list for each raster, give that up, and ask for companions
// by name.
bool isCrowded(const std::string& folder) {
    static std::mutex& mutex = *new std::mutex;
    static auto& last = *new std::tuple<std::string, FileStamp, bool>;
    const FileStamp now = stampOf(folder);
    if (now == FileStamp{}) return false;
    const std::lock_guard lock(mutex);
    if (std::tie(std::get<0>(last), std::get<1>(last)) != std::tie(folder, now)) {
        const int most = atoi(CPLGetConfigOption("GDAL_READDIR_LIMIT_ON_OPEN", "1000"));
        const CPLStringList names(VSIReadDirEx(folder.c_str(), most));
        last = {folder, now, most > 0 && names.size() > most};
    }
    return std::get<2>(last);
}

// Pictures of another raster that an MRF file keeps are its pixels where that one is gone, and reading adds to them. Only files of its
// own name can do that: it may name any other, and links lead anywhere.
bool keepsPicturesBeside(const std::string& path) {
    std::error_code none;
    if (!hasExtension(path, ".mrf") || isWholeName(path) || !(std::filesystem::file_size(path, none) < 1 << 20))
        return false;
    const std::string text = lowerCase(readFile(path)), stem = path.substr(0, path.size() - 4);
    return text.find("cachedsource") != text.npos && text.find("datafile") == text.npos &&
           text.find("indexfile") == text.npos && std::ranges::none_of(besideMrf, [&](std::string_view end) {
               return std::filesystem::is_symlink(std::filesystem::symlink_status(stem + std::string(end)));
           });
}

// A web map for work without a network has nothing but what was kept before, and adds nothing to it.
bool showsKeptPictures(GDALDataset& dataset) {
    if (!dataset.GetDriver() || !EQUAL(dataset.GetDriver()->GetDescription(), "WMS")) return false;
    const char* const text = dataset.GetMetadataItem("XML", "WMS");
    const CPLXMLTreeCloser map(text ? CPLParseXMLString(text) : nullptr);
    return map && CPLTestBool(CPLGetXMLValue(map.get(), "=GDAL_WMS.OfflineMode", "NO"));
}

DatasetHandle openListingLittle(const std::string& path, unsigned flags) {
    constexpr const char* listsNone = "GDAL_DISABLE_READDIR_ON_OPEN";
    const std::string folder = splitPath(path).folder;
    const bool spares = !CPLGetConfigOption(listsNone, nullptr) && isCrowded(folder.empty() ? "." : folder);
    const ThreadOption option(listsNone, spares ? "TRUE" : nullptr);
    const KeepingNoPictures none;
    const ThreadOption pictures("MRF_BYPASSCACHING", keepsPicturesBeside(path) ? "NO" : nullptr);
    DatasetHandle dataset = openByContent(files::gdalName(path), flags);
    if (!dataset || !showsKeptPictures(*dataset)) return dataset;
    dataset.reset();
    const ThreadOption maps("GDAL_ENABLE_WMS_CACHE", "YES");
    return openByContent(files::gdalName(path), flags);
}

// Small strips are unpacked sooner than another thread wakes up for them.
bool hasLargeBlocks(GDALDataset& dataset) {
    if (dataset.GetRasterCount() == 0) return false;
    GDALRasterBand& band = *dataset.GetRasterBand(1);
    int width = 0, height = 0;
    band.GetBlockSize(&width, &height);
    return int64_t{width} * height * GDALGetDataTypeSizeBytes(band.GetRasterDataType()) *
               (holdsBandsTogether(dataset) ? dataset.GetRasterCount() : 1) >=
           1 << 14;
}

// GDAL tells what stands for holes in Sentinel-2 products as a text alone, and their black rims would cover neighbours. Masks and
// qualities count from 0, but are zeros to GDAL, too, where nobody has downloaded them.
void tellHoles(GDALDataset& dataset) {
    if (!dataset.GetDriver() || !EQUAL(dataset.GetDriver()->GetDescription(), "SENTINEL2")) return;
    const char* const value = dataset.GetMetadataItem("SPECIAL_VALUE_NODATA");
    const std::vector<bool> lost = qualitiesWithoutFile(dataset);
    for (int i = 1; i <= dataset.GetRasterCount(); ++i) {
        GDALRasterBand& band = *dataset.GetRasterBand(i);
        if (lost[static_cast<size_t>(i - 1)]) band.SetNoDataValue(0);
        else if (value && band.GetMetadataItem("WAVELENGTH")) band.SetNoDataValue(CPLAtof(value));
    }
}

// GDAL looks for coefficients when it is first asked for them, and a text that this user may not read would be taken for a failure of
// what he does then, such as saving the raster.
void passClosedTexts(const std::string& path, GDALDataset& dataset) {
    if (isWholeName(path)) return;
    const std::string stem = joinPath(splitPath(path).folder, stemOf(path));
    if (std::ranges::all_of(std::array{"_rpc.txt", "_RPC.TXT", ".rpb", ".RPB"},
                            [&](const char* end) { return mayRead(stem + end); }))
        return;
    const GdalErrors unheard(path);
    dataset.GetMetadata("RPC");
}

}  // namespace

DatasetHandle openRasterFile(const std::string& path, FileUse use) {
    setUpGdal();
    if (!IsRasterPath(path)) {
        if (!fileExists(path) && !IsSubDataset(path) && !IsCloudStorage(path))
            fail(STG_E_FILENOTFOUND, "There is no " + path + ".");
        fail(E_FAIL, path + " is not a raster.");
    }
    const GdalErrors errors(path);
    std::string name = path;
    std::optional<ChangesBeside> beside;
    if (use == FileUse::change && !isWholeName(path)) {
        name = ownImagineFiles(path);
        beside.emplace(ExtractFileName(name));
    }
    const unsigned flags =
        GDAL_OF_RASTER | GDAL_OF_VERBOSE_ERROR | (use == FileUse::change ? GDAL_OF_UPDATE : GDAL_OF_READONLY);
    DatasetHandle dataset = [&] {
        const PackingThreads none(false);
        const ThreadOption pastCache("GTIFF_DIRECT_IO", use == FileUse::readOnce ? "YES" : nullptr);
        return openListingLittle(name, flags);
    }();
    // Threads pay only where there is much to unpack or to pack. With JPEG they pay little, and a damaged file would end the
    // process.
    const bool isLarge = dataset && int64_t{dataset->GetRasterXSize()} * dataset->GetRasterYSize() > 1 << 20;
    const char* packing = use != FileUse::read && isLarge && hasLargeBlocks(*dataset)
                              ? dataset->GetMetadataItem("COMPRESSION", "IMAGE_STRUCTURE")
                              : nullptr;
    if (packing && !strstr(packing, "JPEG") && GDALGetDriverByName("GTiff") == dataset->GetDriver()) {
        dataset.reset();
        const PackingThreads all;
        dataset = openListingLittle(name, flags);
    }
    // Its mask is opened by the first who asks for it.
    if (beside && dataset && dataset->GetRasterCount() > 0 && fileExists(path + ".msk"))
        dataset->GetRasterBand(1)->GetMaskBand();
    if (beside && !beside->refused().empty())
        fail(STG_E_ACCESSDENIED, path + " can't be changed: it would change " + beside->refused() +
                                     ", which lies in another folder. Copy it first.");
    if (!dataset) {
        forgetRemote(path);
        errors.raise("can't be opened as a raster");
    }
    if (dataset->GetRasterCount() == 0) {
        char** parts = dataset->GetMetadata("SUBDATASETS");
        fail(E_FAIL, path + (parts && parts[0] ? " holds several rasters; name one of them, such as " +
                                                     std::string(strchr(parts[0], '=') + 1) + "."
                                               : " holds no raster."));
    }
    tellHoles(*dataset);
    passClosedTexts(path, *dataset);
    makeRoomFor(*dataset);
    return dataset;
}

}  // namespace vexa

#include "platform/raster_core/as_area.h"
#include "platform/raster_core/owned_planes.h"
#include "platform/raster_store/raster_source.h"

#include "platform/core/coarse_time.h"
#include "platform/core/file.h"
#include "platform/core/path.h"
#include "platform/core/still_wanted.h"
#include "platform/raster_store/computed_raster.h"
#include "platform/raster_store/gdal_gaps/cut_file.h"
#include "platform/raster_store/database_change.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/derived_data.h"
#include "platform/raster_store/file_change.h"
#include "platform/raster_store/files_below.h"
#include "platform/raster_store/fixed_file.h"
#include "platform/raster_store/formats.h"
#include "platform/raster_store/handle_pool.h"
#include "platform/raster_store/open_raster.h"
#include "platform/raster_store/holes/kept_holes.h"
#include "platform/raster_store/holes/new_raster.h"
#include "platform/raster_store/gdal_gaps/locked_copy.h"
#include "platform/raster_store/gdal_gaps/lost_blocks.h"
#include "platform/raster_store/gdal_gaps/lost_writes.h"
#include "platform/raster_store/gdal_gaps/plain_header.h"
#include "platform/raster_store/gdal_gaps/shown_files.h"
#include "platform/raster_store/path_tests.h"
#include "platform/raster_store/raster_describe.h"
#include "platform/raster_store/save_folder.h"
#include "platform/raster_store/shared_tiles.h"
#include "platform/raster_store/turns.h"
#include "platform/raster_store/value_scale.h"
#include "platform/raster_store/slices/variable_path.h"
#include "platform/raster_store/waiting_edits.h"
#include "platform/raster_store/window_read.h"
#include "platform/raster_store/window_write.h"
#include "platform/raster_store/write_claim.h"

#include <gdal_pam.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <filesystem>
#include <limits>
#include <thread>
#include <unistd.h>

namespace vexa {

namespace {

// The open sources by the identity of their files. Never destroyed: sources may outlive main.
std::mutex& livingMutex = *new std::mutex;
auto& living = *new std::map<std::string, std::weak_ptr<RasterSource>>;

std::atomic<uint64_t> movesOfAll = 0;

bool haveSameCells(const RasterInfo& a, const RasterInfo& b) {
    return a.columns == b.columns && a.rows == b.rows &&
           std::ranges::equal(a.bands, b.bands, {}, &BandInfo::type, &BandInfo::type);
}

// A mutex whose try_lock fails if the same thread holds it already. With std::mutex, that would be undefined behaviour.
class OwnedMutex {
public:
    void lock() { mutex_.lock(), owner_ = std::this_thread::get_id(); }
    bool try_lock() {
        if (owner_ == std::this_thread::get_id() || !mutex_.try_lock()) return false;
        return owner_ = std::this_thread::get_id(), true;
    }
    void unlock() { owner_ = std::thread::id(), mutex_.unlock(); }

private:
    std::mutex mutex_;
    std::atomic<std::thread::id> owner_;
};

}  // namespace

std::string fromAnyFolder(const std::string& path) {
    if (!IsSubDataset(path)) return absolutePath(path);
    const std::string file = ExtractFileName(path);
    std::string whole = path;
    return whole.replace(whole.find(file), file.size(), absolutePath(file));
}

SourceShape shapeOf(const RasterInfo& info) {
    SourceShape shape{info.grid(), info.gridReference(), {}};
    for (const BandInfo& band : info.bands) shape.bands.push_back({band.type, band.noData});
    if (info.bands.empty()) return shape;
    for (const auto& [columns, rows] : info.bands[0].pyramids)
        shape.levels.push_back(static_cast<double>(info.columns) / columns);
    shape.blockWidth = info.bands[0].blockWidth;
    shape.blockHeight = info.bands[0].blockHeight;
    return shape;
}

struct RasterSource::State {
    State(const std::string& path, std::string identity) : identity(std::move(identity)), handles(path) {}

    const std::string identity;
    mutable HandlePool handles;
    const bool isOnDisk = !isWholeName(handles.path());
    // Locks are taken in this order: these three, those of lockWriter(), `infoMutex`, and at last those of the file itself.
    mutable Turns turn;
    mutable std::recursive_mutex beginning;
    mutable std::recursive_timed_mutex unpacking;
    mutable std::mutex infoMutex;
    std::shared_ptr<const RasterInfo> info;
    std::shared_ptr<const SourceShape> shape;
    std::optional<StoredBlocks> blocks;                 // once pixels were read
    std::shared_ptr<const PixelSource> computedSource;  // source of the pixels of a computed raster
    std::optional<CutFile> cutFile;
    std::vector<FileStamp> companions;  // at the last description; guarded by `writerMutex`
    // The files that a virtual raster shows; guarded by `infoMutex`.
    std::shared_ptr<const FilesBelow> filesBelow = std::make_shared<const FilesBelow>();
    static constexpr int64_t never = std::numeric_limits<int64_t>::max();
    std::atomic<int64_t> nextLookBelow = never;

    // From the first write until the flush, all reads go through the writer's dataset, one after the other.
    std::atomic<bool> isWriting = false;
    mutable OwnedMutex writerMutex;
    std::optional<WriteClaim> claim;  // declared first, so that it is released after `writer` is closed
    std::optional<WaitingEdits> edits;
    DatasetHandle writer;
    std::atomic<bool> isTogether = false;    // during writeTogether
    std::optional<DatabaseChange> together;  // what `writer` changes then
    std::optional<KeptBlocks> keptBlocks;
    bool isWhole = false;                  // the file contains all of its blocks
    uint64_t writtenFile = 0;              // inode number
    std::atomic<bool> isReplaced = false;  // replaced by a raster with other cells; stays true
    std::atomic<bool> isDamaged = false;   // stays true until the file changes
    std::atomic<int64_t> goneUntil = 0;    // until then, only reads look for a missing file again
    std::atomic<bool> isRenewing = false;  // new handles show the changed file, but `info` doesn't yet
    std::atomic<uint64_t> revision = newRevision();
    uint64_t losses = 0;  // `losses` and `lastLoss` are guarded by `writerMutex`
    Failure lastLoss{S_OK};

    std::shared_ptr<const FilesBelow> knownBelow() const {
        const std::lock_guard lock(infoMutex);
        return filesBelow;
    }
    std::shared_ptr<const RasterInfo> knownInfo() const {
        const std::lock_guard lock(infoMutex);
        return info;
    }

    // Whoever uses or closes `writer` locks it by this function. `writerMutex` alone is enough for all else.
    struct WriterLock {
        CopyTurn copies;
        std::unique_lock<OwnedMutex> writer;
    };
    WriterLock lockWriter() const { return {turnOfCopies(knownInfo()->driver), std::unique_lock(writerMutex)}; }

    // Runs work that writes, or that makes GDAL write pixels which it got from other callers. Records a failure, so
    // that they learn of it, too.
    void writing(auto&& work) {
        try {
            work();
        } catch (const Failure& failure) {
            ++losses;
            lastLoss = failure;
            isWhole = false;
            throw;
        }
    }
    void flush() {
        if (!isWriting) return;
        const GdalErrors errors(handles.path());
        if (writer) {
            writeAllBlocks(*writer);
            writer->FlushCache(true);
        }
        endWriting();
        writing([&] {
            checkIsOurs(!isReplaced);
            checkLostWrites(handles.path(), handles.path());  // raises the reason, if it is known
            errors.check("can't be written");
        });
    }

    void describe(GDALDataset& dataset) {
        companions = companionsOf(handles.path());
        if (EQUAL(dataset.GetDriverName(), "VRT")) {
            const int64_t start = hundredthsOfSecond();
            auto files = std::make_shared<const FilesBelow>(handles.path());
            waitBelow(start, *files);
            const std::lock_guard lock(infoMutex);
            filesBelow = std::move(files);
        }
        {
            const std::lock_guard lock(infoMutex);
            computedSource = sourceBehind(dataset);
            if (!isWriting) cutFile = CutFile::find(dataset);  // a file that is written still grows
        }
        const GdalErrors unheard(handles.path());
        RasterInfo description = describeRaster(handles.path(), dataset);
        const bool hasLevels = !description.bands.empty() && !description.bands[0].pyramids.empty();
        if (hasLevels && !handles.hasPyramidsBeside() && hasLevelsBeside(*dataset.GetRasterBand(1)))
            for (BandInfo& band : description.bands) band.pyramids.clear();  // another program is still writing them
        take(std::move(description));
    }
    void take(RasterInfo description) {
        auto newInfo = std::make_shared<const RasterInfo>(std::move(description));
        auto newShape = std::make_shared<SourceShape>(shapeOf(*newInfo));
        // The pyramid levels of the files below help readers at lower resolution.
        if (const auto pixels = computedPixels()) {
            const auto below = pixels->shape();
            newShape->levels = below->levels;
            newShape->coarsestStored = below->coarsestStored;
        }
        const std::lock_guard lock(infoMutex);
        const bool hasMoved = shape && !(shape->grid == newShape->grid && shape->reference == newShape->reference &&
                                         haveSameScales(*info, *newInfo));
        info = std::move(newInfo);
        shape = std::move(newShape);
        blocks.reset();
        if (hasMoved) ++movesOfAll;
    }

    StoredBlocks blocksOf(GDALDataset& dataset) {
        {
            const std::lock_guard lock(infoMutex);
            if (blocks) return *blocks;
        }
        const StoredBlocks found = storedBlocks(dataset);
        makeRoomFor(dataset, found.width, found.height);
        const std::lock_guard lock(infoMutex);
        return *(blocks = found);
    }

    std::shared_ptr<const PixelSource> computedPixels() const {
        const std::lock_guard lock(infoMutex);
        return computedSource;
    }
    void checkIsThere(int32_t first, size_t bands, const CellArea& area) const {
        if (isWriting) return;  // the file is still growing
        const std::lock_guard lock(infoMutex);
        for (size_t band = static_cast<size_t>(first); cutFile && band < static_cast<size_t>(first) + bands; ++band)
            if (!cutFile->holds(static_cast<int64_t>(band),
                                static_cast<int64_t>(std::ceil(area.column + area.columns)) - 1,
                                static_cast<int64_t>(std::ceil(area.row + area.rows)) - 1))
                fail(E_FAIL, handles.path() + (cutFile->lacksFiles()
                                                   ? " lacks the file of band " + info->bands[band - 1].name + "."
                                                   : " ends before these pixels: it was cut, or isn't finished."));
    }

    void checkIsOurs(bool is) const {
        if (!is) fail(STG_E_FILENOTFOUND, handles.path() + " has been removed or replaced since it was opened.");
    }
    // Describes the raster again after a change by another program. Raises if it was replaced by a raster with other
    // cells. Readers then never get pixels from this source again.
    void describeAgain(bool isToRead = true) {
        checkIsOurs(!isReplaced);
        checkIsOurs(isWholeName(handles.path()) || IsSubDataset(handles.path()) || fileExists(handles.path()));
        awaitWriter(handles.path());
        const std::shared_ptr<const RasterInfo> before = info;
        handles.closeOlder();
        {
            const DatasetHandle fresh = openRasterFile(handles.path());
            const bool isSame = haveSameCells(*before, describeRaster(handles.path(), *fresh));
            isReplaced = isToRead && !isSame;  // for a mere question, the other raster may be there only for a moment
            checkIsOurs(isSame);
        }
        renew(true);
    }
    // Sets the time of the next look at the files below a virtual raster, after one that began at `start`.
    void waitBelow(int64_t start, const FilesBelow& files) {
        const auto count = static_cast<int64_t>(files.count());
        nextLookBelow = count == 0 ? never : nextCheckAfter(start, 1 + count / 10);
    }
    // Thousands of files on a slow drive take seconds. So one thread looks at them, without a lock, and others go on reading.
    bool areReplacedBelow() {
        const int64_t start = hundredthsOfSecond();
        int64_t due = nextLookBelow;
        if (start < due || !nextLookBelow.compare_exchange_strong(due, start + 6000)) return false;
        const auto files = knownBelow();
        const bool are = files->areReplaced();
        waitBelow(start, *files);
        return are;
    }
    // Checks for changes by others; true if there were any. If the caller isn't reading, it doesn't wait for locks.
    bool checkForChanges(bool isToRead = true) {
        const bool areNewBelow = areReplacedBelow();
        if (!handles.seemsOutdated(isToRead) && !areNewBelow) return false;
        std::unique_lock lock(writerMutex, std::defer_lock);
        if (isToRead) {
            lock.lock();
        } else if (!lock.try_lock() || isBeingWritten(handles.path())) {
            if (areNewBelow) nextLookBelow = 0;  // the next caller looks again
            return true;
        }
        if (!writer && (areNewBelow || handles.isOutdated())) describeAgain(isToRead);
        return true;
    }
    // Looks for changes before a question about the raster is answered. If the file is missing, the last known answer
    // is given; only reads raise.
    void follow() {
        if (!isOnDisk || isReplaced || isWriting) return;  // only reads ask servers
        if (goneUntil != 0 && hundredthsOfSecond() < goneUntil) return;
        try {
            checkForChanges(false);
            if (goneUntil != 0) goneUntil = 0;
        } catch (const Failure&) {  // the next read raises the reason
            goneUntil = hundredthsOfSecond() + 10;
        }
    }
    void renew(bool isOfOthers = false) {
        struct Renewing {
            std::atomic<bool>& flag;
            explicit Renewing(std::atomic<bool>& flag) : flag(flag) { flag = true; }
            ~Renewing() { flag = false, flag.notify_all(); }
        } renewing(isRenewing);
        handles.forget(isOfOthers);
        forgetSharedTiles(revision);
        revision = newRevision();
        describe(*handles.acquire());
        if (isOfOthers) isDamaged = false;
    }

    // If the format's own driver refuses to open the file for changes, another driver may take it for raw pixels and
    // destroy it.
    void openWriter() {
        writer = openRasterFile(handles.path(), FileUse::change);
        if (writer->GetDriverName() != info->driver) {
            writer.reset();
            fail(E_FAIL, handles.path() + " can't be changed: another program may have it open.");
        }
    }

    // Opens the file for writing. Others wait from now on until it is flushed.
    void beginWriting() {
        // This comes first, because a refused change must not delete statistics and pyramids.
        if (const std::string reason = whyFixed(*info, *handles.acquire()); !reason.empty())
            fail(E_FAIL, handles.path() + " can't be changed in place: " + reason);
        isWriting = true;
        try {
            handles.waitForReaders();
            forgetSharedTiles(revision);
            for (claim.emplace(handles.path()); isReplaced || handles.isOutdated(); claim.emplace(handles.path())) {
                claim.reset();  // describeAgain waits for this claim to be released
                describeAgain();
            }
        } catch (...) {
            claim.reset();
            isWriting = false;
            throw;
        }
        try {
            writtenFile = stampOfRaster(handles.path()).number;
            edits.emplace(handles.path());
            handles.forget();  // some formats can't be changed while they are open for reading
            forgetLostWrites(handles.path());
            bool isChanged = dropDerivedUnopened(handles.path());
            openWriter();
            if (!isWhole && makeHolesOfLostBlocks(writer, handles.path())) isChanged = true;
            isWhole = true;
            if (isTogether) together.emplace(*writer);
            if (dropDerivedData(*writer)) {
                isChanged = true;
                if (!together) {
                    const GdalErrors errors(handles.path());
                    closeChecked(std::move(writer), errors);
                    openWriter();
                }
            }
            if (isChanged) describe(*writer);
            keptBlocks.emplace(*writer);
        } catch (...) {
            endWriting();
            throw;
        }
    }
    // With each change, GDAL writes the header of a BIL file again, and rounds the value for no data.
    void correctHeader() const {
        const std::optional<double>& noData = info->bands[0].noData;
        if (info->driver != "EHdr" || !noData) return;
        try {
            correctNoData(handles.path(), *noData);
        } catch (const Failure&) {}  // the cells are there
    }
    void endWriting() {
        if (keptBlocks && writer && writer.get_deleter().era == datasetEra()) completeBlocks(*writer, handles.path());
        if (writer && needsTurn(info->driver)) forgetChange(*writer);
        writer.reset();
        together.reset();
        correctHeader();
        // If another file has this name now, the edits don't belong to it, and stay with the old one.
        if (stampOfRaster(handles.path()).number != writtenFile) {
            isReplaced = true;
            if (edits) edits->leave();
        } else if (keptBlocks) {
            keptBlocks->restoreLost(handles.path());
        }
        keptBlocks.reset();
        edits.reset();
        handles.forget();
        isDamaged = false;
        claim.reset();
        // Readers wait until the flag is cleared, because the file was incomplete and idle datasets had old pixels.
        isWriting = false;
    }
};

RasterSource::RasterSource(std::unique_ptr<State> state) : state_(std::move(state)) {}

RasterSource::~RasterSource() {
    const GdalErrors errors(path());
    if (state_->writer) {
        const CopyTurn turn = turnOfCopies(state_->info->driver);
        state_->endWriting();
    }
    forgetSharedTiles(state_->revision);
    const std::lock_guard lock(livingMutex);
    if (const auto entry = living.find(state_->identity); entry != living.end() && entry->second.expired())
        living.erase(entry);
}

std::shared_ptr<RasterSource> RasterSource::open(const std::string& path) { return open({.path = path}, 0); }

std::shared_ptr<RasterSource> RasterSource::open(const RasterInfo& description, int64_t stamp) {
    const std::string path = stamp != 0 ? description.path : fromAnyFolder(rasterNamed(description.path));
    const auto find = [](const std::string& identity) {
        const std::lock_guard lock(livingMutex);
        const auto entry = living.find(identity);
        return entry == living.end() ? nullptr : entry->second.lock();
    };
    SaveFolder::finishFor(path);
    const std::string identity = identityOf(path);
    if (const auto open = find(identity); open && open->isStillTrue()) return open;

    std::shared_ptr<RasterSource> source(new RasterSource(std::make_unique<State>(path, identity)));
    if (stamp != 0) source->state_->companions = companionsOf(path);
    if (stamp != 0 && stampOfAll(source->state_->companions) == stamp) source->state_->take(description);
    else source->state_->describe(*source->state_->handles.acquire());
    for (;;) {
        // Another thread may have opened the file, or an older source may have become readable again.
        const auto sooner = find(identity);
        if (sooner && sooner->isStillTrue()) return sooner;
        std::shared_ptr<RasterSource> now;  // declared before the lock, so that it is released after it
        const std::lock_guard lock(livingMutex);
        std::weak_ptr<RasterSource>& entry = living[identity];
        now = entry.lock();
        if (now != sooner) continue;
        entry = source;
        return source;
    }
}

bool RasterSource::isStillTrue() {
    const std::lock_guard lock(state_->writerMutex);
    if (state_->writer && stampOfRaster(path()).number != state_->writtenFile) state_->isReplaced = true;
    if (state_->isReplaced || state_->writer) return !state_->isReplaced;
    const bool same = !state_->handles.isRewritten() && state_->companions == companionsOf(path());
    if (const auto below = state_->knownBelow(); same && below->areKnown() && !below->haveChanged()) return true;
    try {
        return state_->describeAgain(), true;
    } catch (const Failure&) {
        return false;  // opening it again will raise the reason
    }
}

int64_t RasterSource::stamp() const {
    const std::lock_guard lock(state_->writerMutex);
    const bool showsOthers = info()->driver == "VRT" || state_->computedPixels();
    return state_->writer || state_->cutFile || showsOthers || state_->companions.empty()
               ? 0
               : stampOfAll(state_->companions);
}

const std::string& RasterSource::path() const { return state_->handles.path(); }

std::shared_ptr<const RasterInfo> RasterSource::info() const { return state_->knownInfo(); }

void RasterSource::follow() const { state_->follow(); }

std::shared_ptr<const SourceShape> RasterSource::shape() const {
    state_->follow();
    const std::lock_guard lock(state_->infoMutex);
    return state_->shape;
}

namespace {

// Drivers compute statistics of what they copy. GDAL would write these into the .aux.xml file, and drop the elements
// that it doesn't know.
void dropComputedStatistics(GDALDataset& dataset) {
    if (auto* const own = dynamic_cast<GDALPamDataset*>(&dataset)) own->SetPamFlags(own->GetPamFlags() & ~GPF_DIRTY);
}

}  // namespace

void RasterSource::use(const std::function<void(GDALDataset&)>& work, bool isStraight) const {
    State& state = *state_;
    for (;;) {
        state.checkIsOurs(!state.isReplaced);
        if (state.isWriting) {
            const auto lock = state.lockWriter();
            // A host that is asked may draw this raster, and wait for this lock.
            const StillWanted unasked(nullptr);
            if (state.writer) return state.writing([&] { work(*state.writer); });
        }
        if (state.checkForChanges()) continue;
        if (HandlePool::Use handle = state.handles.acquire(state.isWriting, isStraight)) {
            // A virtual raster opens the files that it shows only now, and they need the same options as the raster.
            std::optional<PackingThreads> packingThreads;
            if (EQUAL(handle->GetDriverName(), "VRT")) packingThreads.emplace(false);
            try {
                work(*handle);
                return dropComputedStatistics(*handle);
            } catch (...) {
                dropComputedStatistics(*handle);
                handle.drop();
                throw;
            }
        }
    }
}

namespace {

// True if a read covers most of each block that it touches, cell for cell, and is large. Such readers continue with
// other areas, so GDAL's cache would keep the blocks in vain, and allocating memory for them would take longer than the
// rest.
bool isReadOnce(const RasterInfo& info, const StoredBlocks& blocks, const CellArea& area,
                std::span<const Plane> planes) {
    const Plane& plane = planes[0];
    const auto takesMost = [](double start, double count, int32_t block, int32_t all) {
        if (block < 1) return false;
        const double first = std::floor(start / block) * block, end = std::ceil((start + count) / block) * block;
        return 2 * count > std::min<double>(end, all) - first;
    };
    // To go back by one row, some row-based formats have to start again from the first one, so they need GDAL's cache.
    const bool anyOrder = (info.driver == "GTiff" && !info.isInOneStrip) || blocks.width < info.columns;
    // GDAL can read unpacked rows past its cache. That is faster for many small bands, too.
    const bool isInRows = info.driver == "GTiff" && info.compression.empty() && blocks.width >= info.columns;
    return anyOrder && plane.size() * (isInRows ? planes.size() : 1) >= 512 * 512 && area.columns == plane.width &&
           area.rows == plane.height && takesMost(area.column, area.columns, blocks.width, info.columns) &&
           takesMost(area.row, area.rows, blocks.height, info.rows);
}

// True for files that can only be decompressed from the first row on, if all of the raster fits into GDAL's cache.
// Threads then take turns, so that one of them decompresses for all.
bool isDecompressedOnce(const RasterInfo& info) {
    constexpr std::string_view pictures[] = {"GIF", "PNG"};
    if (!info.isInOneStrip && std::ranges::find(pictures, info.driver) == std::end(pictures)) return false;
    int64_t bytes = 0;
    for (const BandInfo& band : info.bands) bytes += int64_t{info.columns} * info.rows * bytesPerPixel(band.type);
    return bytes <= roomForBlocks();
}

// The size of tiles that threads share after one of them has decompressed the blocks: whole blocks, and not too few
// pixels. Empty if the file isn't compressed, or if its blocks are too large.
std::optional<std::pair<int32_t, int32_t>> sharedTile(const StoredBlocks& stored, const CellArea& area,
                                                      const Plane& plane) {
    constexpr int32_t side = 256;
    const bool cellForCell = area.columns == plane.width && area.rows == plane.height &&
                             area.column == std::floor(area.column) && area.row == std::floor(area.row);
    if (!stored.arePacked || !cellForCell || stored.width < 1 || stored.height < 1) return std::nullopt;
    const auto blocks = [](int64_t block, int64_t least) { return (least + block - 1) / block * block; };
    const int64_t width = blocks(stored.width, side), height = blocks(stored.height, (side * side + width - 1) / width);
    if (width * height > 1 << 22) return std::nullopt;
    return std::pair(static_cast<int32_t>(width), static_cast<int32_t>(height));
}

// Removes blocks of some bands from GDAL's cache.
void forgetBlocks(GDALDataset& dataset, int32_t first, size_t count) {
    for (size_t i = 0; i < count; ++i) dataset.GetRasterBand(first + static_cast<int32_t>(i))->FlushCache(false);
}

// Removes blocks of masks and pyramid levels that were needed to read these planes.
void forgetOtherBlocks(GDALDataset& dataset, const RasterInfo& info, int32_t first, const CellArea& area,
                       std::span<const Plane> planes) {
    for (size_t i = 0; i < planes.size(); ++i) {
        GDALRasterBand& band = *dataset.GetRasterBand(first + static_cast<int32_t>(i));
        const BandInfo& known = info.bands[static_cast<size_t>(first - 1) + i];
        if (known.validity == BandInfo::Validity::byMask) band.GetMaskBand()->FlushCache(false);
        if (area.columns <= planes[i].width || known.pyramids.empty()) continue;
        for (int level = band.GetOverviewCount(); level-- > 0;)
            if (GDALRasterBand* const coarse = band.GetOverview(level)) coarse->FlushCache(false);
    }
}

}  // namespace

void RasterSource::readInside(int32_t firstBand, const CellArea& area, std::span<const Plane> planes,
                              Resampling resampling) const {
    if (const auto computed = state_->computedPixels()) return computed->read(firstBand, area, planes, resampling);
    state_->follow();
    std::shared_ptr<const RasterInfo> info = this->info();
    state_->checkIsThere(firstBand, planes.size(), area);
    const bool isLocal = !isWholeName(path());
    const BandInfo& first = info->bands[0];
    const StoredBlocks ownBlocks{first.blockWidth, first.blockHeight, !info->compression.empty()};
    const bool isStraight =
        !planes.empty() && info->driver == "GTiff" && isLocal && isReadOnce(*info, ownBlocks, area, planes);
    std::unique_lock turn(state_->unpacking, std::defer_lock);
    // The wait is limited, because the holder may be waiting for this thread.
    if (isDecompressedOnce(*info)) (void)turn.try_lock_for(std::chrono::seconds(5));
    // Read before the dataset is taken, so that newer revisions never get these pixels.
    const uint64_t revision = state_->revision;
    bool mayShare = true, shares = false;
    const auto read = [&](GDALDataset& dataset) {
        const GdalErrors errors(path());
        const auto readBands = [&](const CellArea& part, std::span<const Plane> into) {
            // Servers are asked for all blocks at once.
            readWindow(dataset, *info, firstBand, part, into, resampling, isLocal && !isStraight, errors);
            errors.check("can't be read");  // some drivers report an error, but return success and grey or zero pixels
            // Noted before another thread gets this dataset, and with it the pixels. A file that has changed meanwhile is
            // read again.
            if (errors.hasDamage() && info == this->info()) noteDamage();
        };
        const bool lasts = !planes.empty() && dataset.GetAccess() == GA_ReadOnly;
        const StoredBlocks blocks = state_->blocksOf(dataset);
        // GDAL doesn't keep rows that it decompresses on the way to others. Threads that need them next would make it start
        // again from the first one. If no earlier row is in its cache, reading these might do the same.
        if (lasts && turn.owns_lock() && blocks.height == 1 &&
            (area.columns <= planes[0].width || info->bands[0].pyramids.empty())) {
            const auto top = static_cast<int32_t>(area.row);
            const int32_t start = firstSkippedRow(*dataset.GetRasterBand(firstBand), top).value_or(top);
            const auto bands = std::span(info->bands).subspan(static_cast<size_t>(firstBand) - 1, planes.size());
            if (start < top)
                readBands(asArea({static_cast<int64_t>(area.column), start, 1, top - start}),
                          OwnedPlanes(1, top - start, bands));
        }
        if (lasts && isReadOnce(*info, blocks, area, planes))
            return readBands(area, planes), forgetBlocks(dataset, firstBand, planes.size());
        const auto tile =
            mayShare && lasts && state_->handles.areShared() ? sharedTile(blocks, area, planes[0]) : std::nullopt;
        shares = tile.has_value();
        if (!tile) {
            const int64_t before = GDALGetCacheUsed64();
            readBands(area, planes);
            if (lasts && hasBroughtManyBlocks(before)) {
                forgetBlocks(dataset, firstBand, planes.size());
                forgetOtherBlocks(dataset, *info, firstBand, area, planes);
            }
            return;
        }
        const auto readTile = [&](const CellWindow& part, std::span<const Plane> into) {
            readBands(asArea(part), into);
            forgetBlocks(dataset, firstBand, planes.size());
        };
        readSharedTiles(
            revision, firstBand,
            {static_cast<int64_t>(area.column), static_cast<int64_t>(area.row), planes[0].width, planes[0].height},
            planes, info->grid(), tile->first, tile->second, readTile);
    };
    // The file may have got a mask, or a value for no data, that the description didn't tell of yet.
    const auto isOfOtherFile = [&] { return state_->isRenewing || info != this->info(); };
    // If another program rewrites the file during a read, the result may mix old and new pixels. For small reads this
    // check would take too long.
    const auto mayMixTwoFiles = [&] {
        return !planes.empty() && planes[0].size() >= 1 << 14 && !isWholeName(path()) && !state_->isWriting &&
               state_->handles.isRewritten();
    };
    try {
        int turns = 3;
        do {
            state_->isRenewing.wait(true);
            info = this->info();
            use(read, isStraight);
        } while ((isOfOtherFile() || mayMixTwoFiles()) && --turns > 0);
    } catch (const Failure&) {
        if (!shares) throw;
        mayShare = false;  // the damaged block may lie outside of this area
        use(read);
    }
}

void RasterSource::write(int32_t firstBand, int32_t column, int32_t row, std::span<const Plane> planes) {
    const std::shared_ptr<const RasterInfo> info = this->info();
    const bool known = firstBand >= 1 && firstBand - 1 + planes.size() <= info->bands.size();
    if (!known || column < 0 || row < 0 || std::any_of(planes.begin(), planes.end(), [&](const Plane& plane) {
            return plane.width > info->columns - column || plane.height > info->rows - row;
        }))
        fail(E_INVALIDARG, "The pixels to write lie outside of " + path() + ".");
    // Databases have no masks. Writing deletes pyramids first, so it mustn't begin if it can only fail.
    for (size_t i = 0; i < planes.size() && DatabaseChange::canHold(info->driver); ++i)
        if (const BandInfo& band = info->bands[static_cast<size_t>(firstBand - 1) + i];
            band.validity == BandInfo::Validity::all && !band.isAlpha && !planes[i].mask.allValid())
            fail(E_FAIL, path() + " can't keep which pixels hold no data.");
    const auto alone = this->exclusiveLock();
    // In RST files, GDAL writes the rows of the first band over those of the others, so these are written again.
    if (const size_t count = planes.size(); info->driver == "RST" && firstBand == 1 && count < info->bands.size()) {
        const OwnedPlanes others(planes[0].width, planes[0].height, std::span(info->bands).subspan(count));
        read(1 + static_cast<int32_t>(count), asArea({column, row, planes[0].width, planes[0].height}), others);
        std::vector<Plane> all(planes.begin(), planes.end());
        all.insert(all.end(), others.begin(), others.end());
        return write(1, column, row, all);
    }
    makeOpaque(*this, firstBand, column, row, planes);
    changePixels([&](GDALDataset& dataset, const GdalErrors& errors) {
        const KeptHoles kept(dataset, firstBand, column, row, planes, errors);
        if (writePlanes(dataset, firstBand, column, row, kept.planes(), errors)) state_->describe(dataset);
    });
}

void RasterSource::changePixels(const std::function<void(GDALDataset&, const GdalErrors&)>& work) {
    const auto alone = this->exclusiveLock();
    const auto lock = state_->lockWriter();
    if (!state_->writer) state_->beginWriting();
    state_->revision = newRevision();
    const GdalErrors errors(path());
    state_->writing([&] {
        if (lock.copies) noteChange(*state_->writer);
        work(*state_->writer, errors);
    });
}

void RasterSource::flush() const {
    // What other threads wrote before writeTogether is in the file. Its callbacks may wait for a thread that flushes.
    if (!state_->isWriting || state_->isTogether) return;
    const auto alone = this->exclusiveLock();
    const auto lock = state_->lockWriter();
    if (!state_->isTogether) state_->flush();
}
uint64_t RasterSource::losses() const {
    const std::lock_guard lock(state_->writerMutex);
    return state_->losses;
}
void RasterSource::flush(uint64_t lossesBefore) {
    flush();
    const std::lock_guard lock(state_->writerMutex);
    if (state_->losses != lossesBefore) throw state_->lastLoss;
}

bool RasterSource::writeTogether(const std::function<void()>& work) {
    if (!DatabaseChange::canHold(info()->driver)) return false;
    const auto alone = this->exclusiveLock();
    flush();
    state_->isTogether = true;
    const auto end = [&](auto&& last) {
        const auto lock = state_->lockWriter();
        state_->isTogether = false;
        last();
    };
    try {
        work();
        end([&] {
            if (state_->together) state_->together->commit();
            state_->flush();
        });
    } catch (...) {
        const GdalErrors unheard(path());  // GDAL still tries to write the rest
        end([&] {
            if (state_->writer) state_->endWriting();
        });
        try {
            refresh();  // its statistics and pyramids are back
        } catch (const Failure&) {}
        throw;
    }
    return true;
}

std::unique_lock<Turns> RasterSource::turn() const { return std::unique_lock(state_->turn); }
std::unique_lock<std::recursive_mutex> RasterSource::exclusiveLock() const {
    return std::unique_lock(state_->beginning);
}

void RasterSource::change(const FileChange& change) {
    const auto turn = this->turn();
    const auto lock = state_->lockWriter();
    if (state_->together) {  // the change takes effect with the pixels
        if (change.make(*state_->writer) != CE_None || !change.isThere(*state_->writer))
            fail(E_NOTIMPL, "The format of " + path() + " can't keep this.");
        return;
    }
    state_->flush();  // no other thread can begin to write now
    // The change, such as statistics, must not be applied to another raster that has replaced this one.
    if (state_->isReplaced || state_->handles.isOutdated()) state_->describeAgain();
    changeFile(path(), change);
    state_->correctHeader();
    state_->renew();
}

void RasterSource::whileAtRest(const std::function<void()>& work) {
    const auto lock = state_->lockWriter();
    if (state_->isTogether) return work();  // until the end, the file is as it was
    state_->flush();
    std::optional<WriteClaim> claim;
    if (::access(path().c_str(), W_OK) == 0) claim.emplace(path());
    else awaitWriter(path());
    work();
}

uint64_t RasterSource::revision() const {
    const std::lock_guard lock(state_->writerMutex);  // waits for a write, which has a new revision already
    const auto computed = state_->computedPixels();
    return computed ? std::max(computed->revision(), state_->revision.load()) : state_->revision.load();
}

bool RasterSource::isSerial() const {
    const auto computed = state_->computedPixels();
    return computed && computed->isSerial();
}
bool RasterSource::isCostly() const {
    if (const auto computed = state_->computedPixels()) return computed->isCostly();
    const std::shared_ptr<const RasterInfo> info = this->info();
    return !info->compression.empty() || info->driver == "VRT";
}

void RasterSource::checkIsWhole() const {
    use([&](GDALDataset& dataset) {
        const auto cut = CutFile::find(dataset);
        if (cut && cut->lacksFiles()) fail(E_FAIL, path() + " lacks the files of some bands.");
        if (cut || hasLostBlocks(dataset))
            fail(E_FAIL, path() + " lacks some of its pixels: it was cut, isn't finished, or its disk was full.");
    });
}

bool RasterSource::isDamaged() const { return state_->isDamaged; }
void RasterSource::noteDamage() const { state_->isDamaged = true; }

uint64_t RasterSource::moves() { return movesOfAll; }
void RasterSource::noteMove() { ++movesOfAll; }

void RasterSource::refresh() {
    const std::lock_guard lock(state_->writerMutex);
    if (state_->writer) return;
    state_->handles.closeOlder();  // the netCDF library would go on showing the file that readers have open
    state_->renew();
}

}  // namespace vexa

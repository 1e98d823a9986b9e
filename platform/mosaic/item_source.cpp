#include "platform/mosaic/item_source.h"

#include "platform/com/activation.h"
#include "platform/com/error.h"
#include "platform/com/module.h"
#include "platform/core/coarse_time.h"
#include "platform/core/depth.h"
#include "platform/core/file_stamp.h"
#include "platform/core/scratch.h"
#include "platform/function_rasters/chain_input.h"
#include "platform/mosaic/catalog_state.h"
#include "platform/mosaic/computed_image.h"
#include "platform/mosaic/followed_catalog.h"
#include "platform/mosaic/missing_images.h"
#include "platform/raster_store/computed_raster.h"
#include "platform/raster_store/files.h"
#include "platform/raster_store/path_tests.h"
#include "platform/raster_store/value_scale.h"

#include <cpl_vsi.h>

#include <algorithm>
#include <atomic>
#include <deque>
#include <map>
#include <mutex>
#include <optional>
#include <thread>
#include <utility>
#include <vector>

namespace vexa {
namespace {

// True for a function raster or another catalog.
bool isComputedPath(const std::string& path) { return datasetClass(path) != classes::RasterDataset; }

constexpr size_t mostOpen = 500;  // more files than this are closed once they are idle

struct OpenFile {
    std::thread::id threadId;
    std::shared_ptr<RasterSource> file;
};
// Open files of all catalogs, the oldest first. Never destroyed: sources may outlive main.
std::mutex& recentMutex = *new std::mutex;
auto& recent = *new std::deque<OpenFile>;

// Takes the place of the file `before`, if that is still open.
void keepOpen(const std::shared_ptr<RasterSource>& file, const std::shared_ptr<RasterSource>& before = nullptr) {
    std::vector<std::shared_ptr<RasterSource>> closedFiles;  // destroyed after the lock is released
    const std::lock_guard lock(recentMutex);
    if (before)
        if (const auto old = std::ranges::find(recent, before, &OpenFile::file); old != recent.end()) {
            closedFiles.push_back(std::exchange(old->file, file));
            return;
        }
    const auto here = std::this_thread::get_id();
    recent.push_back({here, file});
    // Each thread closes the files that it has opened itself, unless there are more than 100 too many. Memory that is
    // freed by another thread than its own makes both threads wait for the allocator.
    for (size_t i = 0; i + mostOpen < recent.size();) {
        if (recent[i].threadId != here && recent.size() <= mostOpen + 100) {
            ++i;
            continue;
        }
        closedFiles.push_back(std::move(recent[i].file));
        recent.erase(recent.begin() + static_cast<ptrdiff_t>(i));
    }
}

// Computed images run code of a class library, so they are closed before it is unloaded.
const Keeper keeper([] {
    std::deque<OpenFile> closed;  // destroyed after the lock is released
    const std::lock_guard lock(recentMutex);
    closed.swap(recent);
});

bool haveSameCells(const SourceShape& a, const SourceShape& b) { return a.grid == b.grid && a.bands == b.bands; }

// What the pixels of a computed image are and mean. Attribute tables don't count, as rows may have their own.
struct Meaning {
    SourceShape shape;
    Colors colors;
    std::vector<Description> descriptions;

    static Meaning of(const RasterSource& image) {
        return {*image.shape(), image.info()->bands.size() == 1 ? image.colors(1) : Colors(), descriptionsOf(image)};
    }
    bool isThatOf(const ItemRecord& item) const {
        const auto areAlike = [](const Description& a, const Description& b) {
            return a.name == b.name && a.unit == b.unit && a.scale == b.scale && a.offset == b.offset &&
                   a.classNames == b.classNames;
        };
        return haveSameCells(shape, shapeOf(item.raster)) && colors == item.colors &&
               std::ranges::equal(descriptions, item.descriptions, areAlike);
    }
};

// What computed images were when they were last looked at. Never destroyed, like `recent`.
struct Look {
    int64_t state;  // of the image's own files
    int64_t until;
    std::shared_ptr<const Meaning> meaning;
};
std::mutex& looksMutex = *new std::mutex;
auto& looks = *new std::map<std::string, Look>;

std::atomic<uint64_t> movedImages = 0;

// The shared sources, by the hashes of the image's path and of the packed row. Never destroyed, like `recent`.
using SharedBy = std::pair<size_t, size_t>;
std::mutex& sharedMutex = *new std::mutex;
auto& sharedSources = *new std::map<SharedBy, std::weak_ptr<const PixelSource>>;

class ItemSource final : public ColoredSource {
public:
    explicit ItemSource(ItemRecord item, std::optional<SharedBy> key = {})
        : item_{.raster = std::move(item.raster),
                .colors = std::move(item.colors),
                .descriptions = std::move(item.descriptions),
                .stamp = item.stamp,
                .content = item.content,
                .time = item.time,
                .file = std::move(item.file),
                .missingAt = std::move(item.missingAt),
                .movedCatalog = std::move(item.movedCatalog)},
          shape_(std::make_shared<const SourceShape>(shapeOf(item_.raster))),
          key_(key) {}
    ~ItemSource() override {
        if (!key_) return;
        const std::lock_guard lock(sharedMutex);
        if (const auto own = sharedSources.find(*key_); own != sharedSources.end() && own->second.expired())
            sharedSources.erase(own);
    }
    std::shared_ptr<const SourceShape> shape() const override { return shape_; }
    bool isSerial() const override {
        const DepthGuard here;
        return isComputed() && open()->isSerial();
    }
    bool isCostly() const override { return isComputed(); }
    bool keepsFractions() const override { return true; }
    Colors colors(int32_t band) const override {
        if (!item_.raster.bands.at(static_cast<size_t>(band) - 1).hasColors) return {};
        return item_.colors.empty() ? open()->colors(band) : item_.colors;  // rows of older versions have no colours
    }
    int32_t colorRole(int32_t band) const override {
        return item_.raster.bands.at(static_cast<size_t>(band) - 1).colorRole;
    }
    // The row's descriptions, with the scale that the file had when it was last open.
    std::vector<Description> descriptions() const override {
        std::vector<Description> result = item_.descriptions;
        const std::lock_guard lock(mutex_);
        const auto file = file_.lock();
        const auto info = file ? file->info() : openedInfo_;
        for (size_t band = 1; info && band < result.size() && band <= info->bands.size(); ++band) {
            result[band].scale = info->bands[band - 1].scale;
            result[band].offset = info->bands[band - 1].offset;
        }
        return result;
    }

private:
    bool isComputed() const { return isComputedPath(item_.raster.path); }
    void readInside(int32_t firstBand, const CellArea& area, std::span<const Plane> planes,
                    Resampling resampling) const override {
        const DepthGuard here;  // a function raster can show the very catalog that it is an image of
        const std::shared_ptr<RasterSource> file = open();
        file->read(firstBand, area, planes, resampling);
        // Wrong pixels would hide what other images of the mosaic show in the same place.
        if (file->isDamaged())
            fail(STG_E_READFAULT, item_.raster.path +
                                      " is damaged. It is an image of a mosaic dataset: to go on without it, delete "
                                      "the file, and run `vexa mosaic CATALOG.qmd --prune`.");
        // A file that was georeferenced anew is still shown at the place in the row, because the catalog may be
        // read-only.
        if (!isMoved_ && !isAsItWas(*file)) noteAsMoved();
    }

    // Tells whether the file still has the place and the scale that it had when it was opened. Called after a read, which
    // updates its description.
    bool isAsItWas(const RasterSource& file) const {
        const uint64_t moves = RasterSource::moves();
        if (moves == movesSeen_) return true;
        const std::lock_guard lock(mutex_);
        const auto now = file.shape();
        if (!openedShape_ || !(now->grid == openedShape_->grid && now->reference == openedShape_->reference) ||
            !haveSameScales(*file.info(), *openedInfo_))
            return false;
        movesSeen_ = moves;
        return true;
    }
    void noteAsMoved() const {
        if (!isMoved_.exchange(true)) {
            {
                const std::lock_guard lock(looksMutex);
                looks.erase(item_.raster.path);
            }
            ++movedImages;
            RasterSource::noteMove();
        }
    }

    std::shared_ptr<RasterSource> open() const {
        std::unique_lock lock(mutex_);
        std::shared_ptr<RasterSource> file = file_.lock();
        if (file) return computed_.expired() ? file : followed(file, lock);
        std::shared_ptr<ComputedImage> computed;
        try {
            if (isPlaceTaken(item_))
                fail(STG_E_FILENOTFOUND,
                     "There is no " + item_.missingAt + ", and " + item_.raster.path + " is another file by now.");
            file = !item_.file.empty() ? openImage(item_.file)
                   : isComputed()      ? pixelsIn(computed = std::make_shared<ComputedImage>(item_.raster.path))
                                       : RasterSource::open(item_.raster, item_.stampOfPixels());
        } catch (const Failure& failure) {
            if (failure.code() != STG_E_FILENOTFOUND) throw;
            fail(failure.code(), failure.text() +
                                     " It is an image of a mosaic dataset: add the folder where its images lie now, or "
                                     "remove those that are gone by `vexa mosaic CATALOG.qmd --prune`.");
        }
        const auto fileShape = file->shape();
        if (!haveSameCells(*fileShape, *shape_)) {
            noteAsMoved();
            fail(E_FAIL, item_.raster.path +
                             " has changed since it came into its catalog. To update it there, run `vexa mosaic "
                             "CATALOG.qmd " +
                             item_.raster.path + "`.");
        }
        keepOpen(file);
        file_ = file;
        computed_ = computed;
        if (openedShape_ && !(fileShape->reference == openedShape_->reference)) noteAsMoved();
        if (!item_.descriptions.empty() && !haveSameScales(*file->info(), item_.raster)) noteAsMoved();
        if (isMoved_) RasterSource::noteMove();  // whoever is reading asks for the scale again
        openedShape_ = fileShape;
        openedInfo_ = file->info();
        return file;
    }
    static std::shared_ptr<RasterSource> pixelsIn(const std::shared_ptr<ComputedImage>& image) {
        return {image, image->pixels().get()};
    }
    // Returns the pixels of a computed image as they are now. One thread looks for changes, without the lock: the image
    // may show the very catalog that it is an image of. Others go on with the old pixels meanwhile.
    std::shared_ptr<RasterSource> followed(const std::shared_ptr<RasterSource>& file,
                                           std::unique_lock<std::mutex>& lock) const {
        const int64_t start = hundredthsOfSecond();
        const std::shared_ptr<ComputedImage> image = computed_.lock();
        if (!image || start < nextLook_) return file;
        nextLook_ = start + 1000;
        lock.unlock();
        const std::shared_ptr<ComputedImage> next = image->openAgain();
        lock.lock();
        nextLook_ = nextCheckAfter(start, 1);
        if (!next) return file;
        const auto nextShape = next->pixels()->shape();
        if (!haveSameCells(*nextShape, *shape_)) {  // the catalog's row has to change first
            noteAsMoved();
            return file;
        }
        const std::shared_ptr<RasterSource> nextFile = pixelsIn(next);
        keepOpen(nextFile, file);
        file_ = nextFile;
        computed_ = next;
        openedShape_ = nextShape;
        openedInfo_ = next->pixels()->info();
        RasterSource::noteMove();
        return nextFile;
    }

    const ItemRecord item_;  // without the fields that reading doesn't need
    const std::shared_ptr<const SourceShape> shape_;
    const std::optional<SharedBy> key_;
    mutable std::mutex mutex_;
    mutable std::weak_ptr<RasterSource> file_;
    mutable std::weak_ptr<ComputedImage> computed_;           // the owner of `file_`, if that is computed
    mutable int64_t nextLook_ = 0;                            // time of the next look at what it is computed from
    mutable std::shared_ptr<const SourceShape> openedShape_;  // what the file was like when it was opened
    mutable std::shared_ptr<const RasterInfo> openedInfo_;
    mutable std::atomic<uint64_t> movesSeen_ = 0;  // the count of moves of any raster at the last look
    mutable std::atomic<bool> isMoved_ = false;
};

}  // namespace

uint64_t imagesFoundElsewhere() { return movedImages; }

std::shared_ptr<RasterSource> openImage(const std::string& path) {
    return RasterSource::open(isComputedPath(path) ? nameOf(pixelsBehind(Variant(path))) : path);
}

bool isComputedOtherwise(const ItemRecord& item, bool waits) {
    const std::string& path = item.raster.path;
    try {
        // Whoever opens the catalog gets its images as they are now. So their changes have to reach its file first, from
        // however far below.
        const bool isCatalog = IsMosaicDataset(path);
        if (isCatalog && !isFollowed(path)) MosaicStore::open(path).followImages(waits);
        // Opening a large catalog takes long, so one that wasn't written since is left alone. The latest changes may be in
        // SQLite's log.
        const FileStamp file = stampOf(path);
        const int64_t state = isCatalog ? stateOfCatalog(path) : stampOfAll({file}), start = hundredthsOfSecond();
        if (isCatalog && file.seconds * 1'000'000'000 + file.nanoseconds == item.time &&
            stampOf(path + "-wal").size == 0)
            return false;
        // What was written since then may be the catalog's own statistics. The answer is kept for as long as nobody writes
        // again, because a host may open the outer catalog for each request. The file of a function raster doesn't tell of
        // changes below it, so that is looked at again; the more there are, the less often.
        {
            const std::lock_guard lock(looksMutex);
            if (const auto last = looks.find(path);
                last != looks.end() && last->second.state == state && (isCatalog || start < last->second.until))
                return !last->second.meaning->isThatOf(item);
        }
        const auto meaning = std::make_shared<const Meaning>(Meaning::of(*openImage(path)));
        const std::lock_guard lock(looksMutex);
        looks[path] = {state, nextCheckAfter(start, 1000 + 3 * static_cast<int64_t>(looks.size())), meaning};
        return !meaning->isThatOf(item);
    } catch (const Failure& failure) {
        if (failure.code() == E_OUTOFMEMORY) throw;
        return false;  // reading its pixels raises the same error
    }
}

MemoryFolder::MemoryFolder() : path("/vsimem/" + GetUniqueName("row_")) {}
MemoryFolder::~MemoryFolder() { VSIRmdirRecursive(path.c_str()); }

std::shared_ptr<RasterSource> openImage(std::span<const uint8_t> file) {
    struct Opened {
        MemoryFolder folder;  // declared first, so that it is deleted after the source is closed
        std::shared_ptr<RasterSource> source;
    };
    const auto opened = std::make_shared<Opened>();
    const std::string path = opened->folder.path + "/pixels.tif";
    files::write(path, {reinterpret_cast<const char*>(file.data()), file.size()});
    opened->source = RasterSource::open(path);
    return {opened, opened->source.get()};
}

std::shared_ptr<const PixelSource> newItemSource(ItemRecord item) {
    const std::string path = item.raster.path;
    return withFixedScale(std::make_shared<const ItemSource>(std::move(item)), path);
}

std::shared_ptr<const PixelSource> sharedItemSource(ItemRecord item, std::span<const uint8_t> packed) {
    const std::hash<std::string_view> hashOf;
    const SharedBy key{hashOf(item.raster.path + item.missingAt),  // both also depend on where the catalog lies
                       hashOf({reinterpret_cast<const char*>(packed.data()), packed.size()})};
    {
        const std::lock_guard lock(sharedMutex);
        if (auto known = sharedSources[key].lock()) return known;
    }
    const std::string path = item.raster.path;
    const auto made = withFixedScale(std::make_shared<const ItemSource>(std::move(item), key), path);
    const std::lock_guard lock(sharedMutex);
    auto& place = sharedSources[key];
    if (auto sooner = place.lock()) return sooner;  // another thread was faster
    place = made;
    return made;
}

Ref<IRasterDataset2> newItemPixels(ItemRecord item) {
    const auto pixels = newItemSource(std::move(item));
    const auto dataset = create<IRasterDataset2>(classes::RasterDataset);
    check(dataset.query<IRasterDatasetPrivate>()->put_Registered(VARIANT_FALSE));
    check(dataset->OpenFromFile(Bstr(nameOf(pixels))));
    return dataset;
}

}  // namespace vexa

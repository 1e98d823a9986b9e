// Edits of a band that aren't in its file yet. They are kept in a journal while an operation is open, shown to everyone
// who reads the band, and written into the file by a commit.
#include "platform/core/file.h"
#include "platform/core/path.h"
#include "platform/core/progress.h"
#include "platform/core/scratch.h"
#include "platform/raster_core/as_area.h"
#include "platform/raster_core/bands_in.h"
#include "platform/raster_core/convert.h"
#include "platform/raster_core/owned_mask.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_core/owned_planes.h"
#include "platform/raster_core/read_tiles.h"
#include "platform/raster_store/database_change.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/formats.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/holes/own_holes.h"
#include "platform/raster_store/open_raster.h"
#include "platform/raster_store/path_tests.h"
#include "platform/raster_store/save_raster.h"
#include "platform/raster_store/turns.h"
#include "platform/raster_store/written_file.h"
#include "raster/edited_band.h"
#include "raster/raster_band.h"

namespace vexa {

namespace {

// The name by which a journal recognises its raster: another raster of the same file name must not show these edits.
std::string nameOfEdits(const RasterSource& file, size_t band) {
    const auto info = file.info();
    return std::to_string(info->columns) + "x" + std::to_string(info->rows) + ":" + std::to_string(band);
}

std::unique_ptr<EditJournal> openJournal(RasterSource& file, int32_t band) {
    const rstPixelType type = file.info()->bands.at(static_cast<size_t>(band - 1)).type;
    const std::string name = nameOfEdits(file, static_cast<size_t>(band));
    std::unique_ptr<EditJournal> journal;
    file.whileAtRest([&] {
        journal = std::make_unique<EditJournal>(journalPath(file.path(), name), type, stateOfRaster(file.path(), name));
    });
    return journal;
}

}  // namespace

std::vector<std::string> journalsOf(const RasterSource& file) {
    std::vector<std::string> paths;
    for (size_t band = 1; band <= file.info()->bands.size(); ++band)
        paths.push_back(journalPath(file.path(), nameOfEdits(file, band)));
    return paths;
}

std::shared_ptr<EditJournal> BandState::openEdits() const {
    const std::lock_guard lock(editMutex);
    return edits;
}

std::shared_ptr<EditJournal> RasterBand::edits() {
    const auto file = this->file();
    const std::lock_guard lock(state_->editMutex);
    // A closed journal may still be in use by a reader. Then it is opened again instead of a second one.
    if (!state_->edits) state_->edits = state_->closedEdits.lock();
    if (!state_->edits) state_->edits = openJournal(*file, number());
    return state_->edits;
}
RasterBand& RasterBand::editedBand() {
    if (!state_) return *this;  // a closed band raises its error when it is edited
    const std::lock_guard lock(state_->editMutex);
    state_->isEditedItself = true;
    return *this;
}
void RasterBand::openEdits() {
    edits();
    const std::lock_guard lock(state_->editMutex);
    ++state_->transactions;
}
void RasterBand::closeEdits(const BandTransaction& transaction) {
    const std::lock_guard lock(state_->editMutex);
    --state_->transactions;
    if (!state_->edits) return;
    state_->edits->abandon(&transaction);
    if (state_->transactions > 0 || state_->isEditedItself) return;
    state_->closedEdits = state_->edits;
    state_->edits.reset();
}
bool RasterBand::isCommitting() const { return state_ && state_->isCommitting; }
bool RasterBand::isStashing() const {
    const auto edits = state_ ? state_->openEdits() : nullptr;
    return edits && edits->isOpen();
}
bool RasterBand::hasEdits() const {
    const auto edits = state_ ? state_->openEdits() : nullptr;
    return edits && edits->hasEdits();
}

bool RasterBand::isAsStored() const { return !hasEdits() && !(state_ && state_->extent); }

bool RasterBand::awaitsCommit() const {
    if (state_ && state_->openEdits()) return hasEdits();
    const std::string journal = journalsOf(*file()).at(static_cast<size_t>(number() - 1));
    return fileExists(journal) && openJournal(*file(), number())->hasEdits();
}

std::shared_ptr<const PixelSource> RasterBand::withEdits(std::shared_ptr<const PixelSource> file) const {
    const std::lock_guard lock(state_->editMutex);
    if (!state_->edits || !state_->edits->hasEdits()) return file;
    // Returns the same object as long as somebody holds it: rasters compare it to tell whether their view is still up
    // to date.
    auto shown = state_->editedBand.lock();
    if (!shown || shown->source() != file.get())
        state_->editedBand = shown = std::make_shared<EditedBand>(std::move(file), number(), state_->edits);
    return shown;
}

void RasterBand::writePixels(double column, double row, const Plane& plane) {
    const auto file = this->file();
    const auto edits = state_->openEdits();
    if (!edits || !edits->isOpen()) return writeInside(*file, number(), column, row, {&plane, 1});
    bool isStashed = true;
    forPartInside(*file, column, row, {&plane, 1}, [&](int32_t left, int32_t top, std::span<const Plane> planes) {
        if (planes[0].type == edits->pixelType()) {
            isStashed = edits->stash(left, top, planes[0]);
            return;
        }
        const OwnedPlane own(planes[0].width, planes[0].height, edits->pixelType());
        convertPlane(planes[0], own.plane());
        isStashed = edits->stash(left, top, own.plane());
    });
    // The journal took nothing, as another thread has ended the operation.
    if (!isStashed) writeInside(*file, number(), column, row, {&plane, 1});
}

namespace {

constexpr int32_t tileSize = 1024;

// Calls `work(column, row, planes)` for the edited areas of `count` bands, part by part.
template<class Work>
void forEachEdit(const PixelSource& editedSource, int32_t first, size_t count, const std::vector<EditedArea>& areas,
                 const RasterInfo& info, Work work) {
    const auto bands = std::span(info.bands).subspan(static_cast<size_t>(first - 1), count);
    for (const EditedArea& area : areas) {
        const EditedArea part = area.intersection({0, 0, info.columns, info.rows});
        const auto readTile = [&](int32_t x, int32_t y, int32_t width, int32_t height) {
            const OwnedPlanes planes(width, height, bands);
            x += part.left;
            y += part.top;
            editedSource.read(first, asArea({x, y, width, height}), planes);
            work(x, y, planes);
        };
        forEachTile(part.right - part.left, part.bottom - part.top, tileSize, tileSize, readTile);
    }
}

// Writes the edited areas of `count` bands together.
void writeEdits(const PixelSource& editedSource, int32_t first, size_t count, const std::vector<EditedArea>& areas,
                RasterSource& target) {
    const std::vector<EditedArea> parts = separated(areas);
    int64_t pixels = 0;
    for (const EditedArea& area : parts) pixels += int64_t{area.right - area.left} * (area.bottom - area.top);
    RasterStatusHelper status;
    status.FireStart(pixels, "Saving the edits...");
    const auto write = [&](int32_t x, int32_t y, std::span<const Plane> planes) {
        checkHoles(target, first, x, y, planes);
        target.write(first, x, y, planes);
        status.FireSteps(static_cast<int64_t>(planes[0].size()));
    };
    forEachEdit(editedSource, first, count, parts, *target.info(), write);
}

// The changed raster in another format, which allows changes that its own doesn't.
std::shared_ptr<RasterSource> changedIn(const char* formatName, const RasterSource& file, ScratchFileHelper& scratch,
                                        const std::function<void(RasterSource& copy)>& write) {
    const RasterFormat format = formatNamed(formatName);
    auto plain = saveRaster(file, joinPath(scratch.makeFolder(), "edited." + format.extension), format);
    write(*plain);
    plain->flush();
    return plain;
}
// The creation options that compress a new file as this one is. Lossy compression would change all pixels once more.
std::vector<std::string> packingOf(const RasterInfo& info) {
    if (info.compression.empty()) return {};
    if (info.driver == "HFA") return {"COMPRESSED=YES"};
    if (info.driver != "GTiff") return {};
    return {"COMPRESS=" + (isLossless(info.compression) ? info.compression : "DEFLATE")};
}

// Whether each band of both rasters has the same invalid pixels.
bool haveSameHoles(const RasterSource& one, const RasterSource& other) {
    const auto isFull = [](const BandInfo& band) { return band.validity == BandInfo::Validity::all; };
    if (std::ranges::all_of(one.info()->bands, isFull) && std::ranges::all_of(other.info()->bands, isFull)) return true;
    bool areSame = true;
    readTiles(one, tileSize, tileSize, [&](const CellWindow& tile, std::span<const Plane> planes) {
        const OwnedPlanes otherPlanes(planes[0].width, planes[0].height, planes);
        other.read(1, asArea(tile), otherPlanes);
        for (size_t i = 0; i < planes.size(); ++i) {
            const OwnedMask inBoth(planes[i].mask);
            inBoth.keepCommon(otherPlanes[i].mask);
            const size_t valid = inBoth.countValid();
            areSame = areSame && valid == planes[i].mask.countValid() && valid == otherPlanes[i].mask.countValid();
        }
        return areSame;
    });
    return areSame;
}

// Saves a file under another path, with changes that are written while the raster has another format. Raises E_NOTIMPL
// if the file's own format can't keep them: they may need a larger pixel type, another band, or a mask for each band.
std::shared_ptr<RasterSource> changedByWayOf(const char* formatName, const RasterSource& file, const std::string& copy,
                                             const std::function<void(RasterSource& copy)>& write, bool isExact) {
    ScratchFileHelper scratch;
    const auto changed = changedIn(formatName, file, scratch, write);
    const auto oldInfo = file.info();
    const RasterFormat format = formatNamed(oldInfo->format);
    const std::vector<std::string> packing = packingOf(*oldInfo);
    const auto saved = saveRaster(*changed, copy, format, {.options = packing, .replace = true});
    const auto newInfo = saved->info();
    const bool isLossy = changesPixels(
        format,
        creationOptions(format, oldInfo->type(), {oldInfo->columns, oldInfo->rows, oldInfo->bands.size()}, packing));
    if (isExact && (newInfo->type() != oldInfo->type() || newInfo->bands.size() != oldInfo->bands.size() ||
                    (isLossy && !haveSameHoles(*changed, *saved))))
        fail(E_NOTIMPL, file.path() + " can't keep which pixels of some of its bands hold no data.");
    return saved;
}

// Gives a raster without any holes a value for no data that none of its pixels has, now or after the change. Databases
// have no masks, and other files may have one mask for all bands. False if that isn't what the change needs, or if no value
// is free. Lossy compression would blur it, so pictures in databases never get one.
bool addNoDataValue(RasterSource& file, const std::function<void(RasterSource& copy)>& write) {
    const auto info = file.info();
    const bool isPicture = DatabaseChange::canHold(info->driver) && (info->bands.size() != 1 || info->type() <= PT_U8);
    const bool isLossy = !info->compression.empty() && !isLossless(info->compression);
    const auto hasMarks = [](const BandInfo& band) {
        return band.noData || band.validity != BandInfo::Validity::all || band.isAlpha;
    };
    if (isPicture || isLossy || std::ranges::any_of(info->bands, hasMarks)) return false;
    ScratchFileHelper scratch;
    const auto changed = changedIn(formatWithMaskForEachBand, file, scratch, write);
    FreeValue freeValue(info->type());
    bool hasHole = false;
    readTiles(*changed, tileSize, tileSize, [&](const CellWindow&, std::span<const Plane> planes) {
        for (const Plane& plane : planes) {
            hasHole = hasHole || !plane.mask.allValid();
            freeValue.noteValuesOf(plane);
        }
    });
    const std::optional<double> value = freeValue.ofType();
    if (!hasHole || !value) return false;
    if (DatabaseChange::canHold(info->driver)) return file.setNoData(1, value), true;
    // The value goes into the file itself, as a rewritten file would have it there. `setNoData` prefers the companion.
    file.flush();  // pixels that were written before the first hole
    const GdalErrors errors(file.path());
    DatasetHandle dataset = openRasterFile(file.path(), FileUse::change);
    for (GDALRasterBand* band : dataset->GetBands()) band->SetNoDataValue(*value);
    closeChecked(std::move(dataset), errors);
    file.refresh();
    return true;
}

}  // namespace

void changePixels(const std::shared_ptr<RasterSource>& file, Resampling pyramids,
                  const std::function<void(RasterSource& copy)>& write, bool isExact) {
    const auto turn = file->turn();
    const auto levelsOf = [](const RasterSource& raster) {
        size_t levels = 0;
        const auto info = raster.info();
        for (const BandInfo& band : info->bands) levels = std::max(levels, band.pyramids.size());
        return levels;
    };
    // Other programs may have a database open, and go on writing to it.
    const size_t fileLevels = levelsOf(*file);
    const auto writeAll = [&] {
        write(*file);
        if (fileLevels > 0) file->buildPyramids(pyramids, static_cast<int32_t>(fileLevels));
    };
    const auto changeInPlace = [&] {
        try {
            return file->writeTogether(writeAll);
        } catch (const Failure& failure) {
            const HRESULT code = failure.code();
            if (code == STG_E_MEDIUMFULL || code == STG_E_ACCESSDENIED || code == E_CANCELLED) throw;
            return false;  // what can't be changed in place goes into a copy
        }
    };
    const bool isDatabase = DatabaseChange::canHold(file->info()->driver);
    if (isDatabase && (changeInPlace() || (addNoDataValue(*file, write) && changeInPlace()))) return file->refresh();
    // The raster may be one of several in its file, which are copied together.
    const std::string path = file->path(), wholeFile = ExtractFileName(path);
    // The file is locked while it is copied and while it is replaced; in between, others may write. If one did, the
    // work starts again with the lock held throughout.
    int turns = 0;
    auto fileLock = file->exclusiveLock();
    file->flush();
    file->checkIsWhole();
    editRasterFiles(wholeFile, [&](const std::string& copy) {
        if (++turns == 1) fileLock.unlock();
        std::shared_ptr<RasterSource> target =
            RasterSource::open(std::string(path).replace(path.find(wholeFile), wholeFile.size(), copy));
        const size_t levels = levelsOf(*target);
        const auto writeAll = [&] {
            write(*target);
            target->flush();
        };
        try {
            try {
                writeAll();
            } catch (const Failure& failure) {
                if (failure.code() != E_NOTIMPL || path != wholeFile || !addNoDataValue(*target, write)) throw;
                writeAll();
            }
        } catch (const Failure& failure) {
            if (failure.code() == STG_E_MEDIUMFULL || failure.code() == E_CANCELLED || path != wholeFile) throw;
            target.reset();
            removeRasterFiles(copy);
            if (failure.code() != E_NOTIMPL) try {
                    target = changedByWayOf("TIFF", *file, copy, write, isExact);
                } catch (const Failure& other) {
                    if (other.code() != E_NOTIMPL) throw;
                }
            if (!target) target = changedByWayOf(formatWithMaskForEachBand, *file, copy, write, isExact);
        }
        const bool hasOwn = !target->info()->bands[0].pyramids.empty();  // the format can't do without pyramids
        if (levels > 0 && !hasOwn) target->buildPyramids(pyramids, static_cast<int32_t>(levels));
        if (!fileLock.owns_lock()) fileLock.lock();
        file->flush();  // what was written into it meanwhile
    });
    file->refresh();
}

// The edits are written into a copy that takes the file's place when it is whole. The journal is emptied last: whatever
// fails before that, the edits are still there.
void RasterBand::commitEdits() {
    const auto edits = this->edits();
    edits->endAll();
    if (!edits->hasEdits()) return;

    struct Committing {
        std::atomic<bool>& flag;
        ~Committing() { flag = false; }
    } committing{state_->isCommitting};
    state_->isCommitting = true;

    struct Other {
        int32_t number;
        std::shared_ptr<EditJournal> edits;
        uint64_t revision = 0;
    };
    std::vector<Other> otherBands;
    for (const Ref<IRasterBand>& band : bandsIn(dataset_.get())) {
        const Ref<RasterBand> other = implementation<RasterBand>(band.get());
        if (other && other->openDataset_ == openDataset_ && other->state_ != state_ && other->hasEdits() &&
            !other->isStashing())
            otherBands.push_back({other->number(), other->edits()});
    }

    for (;;) {
        const auto file = this->file();
        const auto turn = file->turn();
        if (file != this->file()) continue;  // the file was renamed meanwhile
        const uint64_t revision = edits->revision();
        for (Other& other : otherBands) other.revision = other.edits->revision();
        const auto shownBand = std::make_shared<EditedBand>(file, number(), edits);
        const std::vector<EditedArea> areas = edits->editedAreas();
        bool areTogether = false;
        const auto write = [&](RasterSource& copy) {
            areTogether = false;
            try {
                return writeEdits(*shownBand, number(), 1, areas, copy);
            } catch (const Failure& failure) {
                if (failure.code() != E_NOTIMPL || otherBands.empty()) throw;
            }
            // The copy has one mask for all bands. The same pixels may have been erased in all of them.
            std::shared_ptr<const PixelSource> shownBands = shownBand;
            std::vector<EditedArea> allAreas = areas;
            for (const Other& other : otherBands) {
                shownBands = std::make_shared<EditedBand>(shownBands, other.number, other.edits);
                const std::vector<EditedArea> otherAreas = other.edits->editedAreas();
                allAreas.insert(allAreas.end(), otherAreas.begin(), otherAreas.end());
            }
            // If they weren't, the copy is still used, and mustn't have got the edits of the other bands.
            const auto info = copy.info();
            const auto check = [&](int32_t x, int32_t y, std::span<const Plane> planes) {
                checkHoles(copy, 1, x, y, planes);
            };
            forEachEdit(*shownBands, 1, info->bands.size(), separated(allAreas), *info, check);
            writeEdits(*shownBands, 1, info->bands.size(), allAreas, copy);
            areTogether = true;
        };
        changePixels(file, pyramidMethod(), write, true);
        if (areTogether)
            for (const Other& other : otherBands) other.edits->clear(other.revision);
        if (edits->clear(revision)) return;
        // The journal wasn't cleared, as another thread has edited the band: the next turn commits that, too.
    }
}

}  // namespace vexa

// Edits of a band that aren't in its file yet. They are kept in a journal while an operation is open, shown to everyone
// who reads the band, and written into the file by a commit.
#include <vexa/packings.h>

#include "platform/core/file.h"
#include "platform/core/progress.h"
#include "platform/raster_core/as_area.h"
#include "platform/raster_core/bands_in.h"
#include "platform/raster_core/convert.h"
#include "platform/raster_core/owned_mask.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_core/owned_planes.h"
#include "platform/raster_core/read_tiles.h"
#include "platform/raster_store/database_change.h"
#include "platform/raster_store/formats.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/holes/own_holes.h"
#include "platform/raster_store/turns.h"
#include "platform/raster_store/written_file.h"
#include "raster/edited_band.h"
#include "raster/pixel_change.h"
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

// Edits of successive bands, laid over their file.
struct ShownEdits {
    std::shared_ptr<const PixelSource> source;
    int32_t firstBand;
    size_t count;
    std::vector<EditedArea> areas;

    // Calls `work(column, row, planes)` for the edited areas, part by part, until it returns false.
    template<class Work> bool forEachPart(const RasterInfo& info, Work&& work) const {
        const auto bands = std::span(info.bands).subspan(static_cast<size_t>(firstBand - 1), count);
        bool goesOn = true;
        for (const EditedArea& area : areas) {
            const EditedArea part = area.intersection({0, 0, info.columns, info.rows});
            const auto readTile = [&](int32_t x, int32_t y, int32_t width, int32_t height) {
                if (!goesOn) return;
                const OwnedPlanes planes(width, height, bands);
                x += part.left;
                y += part.top;
                source->read(firstBand, asArea({x, y, width, height}), planes);
                goesOn = work(x, y, planes);
            };
            forEachTile(part.right - part.left, part.bottom - part.top, tileSize, tileSize, readTile);
        }
        return goesOn;
    }
};

// The cells that the file shows, by its band of opacity, but whose colours were all erased since.
OwnedMask clearedCells(const RasterSource& file, int32_t x, int32_t y, std::span<const Plane> planes) {
    const OwnedPlane color(planes[0].width, planes[0].height, PT_U8);
    file.read(1, asArea({x, y, planes[0].width, planes[0].height}), color.plane());
    OwnedMask cleared(color.plane().mask);
    const OwnedMask inAny = validInAny(planes.first(planes.size() - 1));
    for (size_t i = 0; i < cleared.size(); i += 64) cleared.putWord(i, cleared.word(i) & ~inAny.word(i));
    return cleared;
}

// Whether cells become transparent, as this colour was erased like all others.
bool changesOpacity(const RasterSource& file, const ShownEdits& ofBand, const ShownEdits& ofAll) {
    const auto info = file.info();
    const bool isColor = !info->bands[static_cast<size_t>(ofBand.firstBand - 1)].isAlpha;
    return isColor && !ofBand.forEachPart(*info, [&](int32_t x, int32_t y, std::span<const Plane> planes) {
        if (planes[0].mask.allValid()) return true;
        const OwnedPlanes all(planes[0].width, planes[0].height, info->bands);
        ofAll.source->read(1, asArea({x, y, planes[0].width, planes[0].height}), all);
        return !clearedCells(file, x, y, all).anyValid();
    });
}

// Makes cells transparent whose colours were all erased. Hosts that commit one band after the other write the opacity
// themselves.
void tellByOpacity(const RasterSource& file, int32_t x, int32_t y, std::span<const Plane> planes) {
    const OwnedMask cleared = clearedCells(file, x, y, planes);
    if (!cleared.anyValid()) return;
    visitPlane(planes.back(), [&](auto opacity) {
        for (size_t i = 0; i < cleared.size(); ++i)
            if (cleared.isValid(i)) opacity.pixels[i] = {};
    });
}

void writeEdits(const ShownEdits& edits, const RasterSource& file, RasterSource& target) {
    const bool hasOpacity = edits.count > 1 && file.info()->bands.back().isAlpha;
    int64_t pixels = 0;
    for (const EditedArea& area : edits.areas) pixels += int64_t{area.right - area.left} * (area.bottom - area.top);
    RasterStatusHelper status;
    status.FireStart(pixels, "Saving the edits...");
    edits.forEachPart(*target.info(), [&](int32_t x, int32_t y, std::span<const Plane> planes) {
        if (hasOpacity) tellByOpacity(file, x, y, planes);
        checkHoles(target, edits.firstBand, x, y, planes);  // another thread may have erased more since the plan
        target.write(edits.firstBand, x, y, planes);
        status.FireSteps(static_cast<int64_t>(planes[0].size()));
        return true;
    });
}

// `hasMasks`: whether the file can get a mask. Databases can't, for example.
bool keepsHolesOf(const ShownEdits& edits, const RasterSource& raster, bool hasMasks) {
    const auto info = raster.info();
    return edits.forEachPart(*info, [&](int32_t x, int32_t y, std::span<const Plane> planes) {
        for (size_t i = 0; i < planes.size() && !hasMasks; ++i)
            if (const BandInfo& band = info->bands[static_cast<size_t>(edits.firstBand - 1) + i];
                band.validity == BandInfo::Validity::all && !band.isAlpha && !planes[i].mask.allValid())
                return false;
        return keepsHoles(raster, edits.firstBand, x, y, planes);
    });
}

// A value for no data that no pixel has, now or after the edits. In a photo, a few blocks show that none is free.
std::optional<double> freeValueOf(const RasterSource& raster, const ShownEdits& edits) {
    const auto info = raster.info();
    // Unsigned integers of 64 bits are read as floats, and can't hold the value that is tried for these.
    bool isUnsigned = false;
    raster.use([&](GDALDataset& dataset) {
        isUnsigned = EQUAL(GDALGetDataTypeName(dataset.GetRasterBand(1)->GetRasterDataType()), "UInt64");
    });
    if (isUnsigned) return std::nullopt;
    FreeValue freeValue(info->type());
    const auto isFreeAfter = [&](std::span<const Plane> planes) {
        for (const Plane& plane : planes) freeValue.noteValuesOf(plane);
        return freeValue.ofType().has_value();
    };
    if (edits.forEachPart(*info, [&](int32_t, int32_t, std::span<const Plane> planes) { return isFreeAfter(planes); }))
        readTiles(raster, tileSize, tileSize,
                  [&](const CellWindow&, std::span<const Plane> planes) { return isFreeAfter(planes); });
    return freeValue.ofType();
}

// Whether the file itself can get a value for no data. Lossy compression would blur it, pictures in databases may have
// such tiles, and files with fewer bits for a pixel than the type has would cut it off.
bool canGetNoData(const RasterSource& raster, const RasterFormat& format) {
    const auto info = raster.info();
    const bool isEdited = info->driver == "GTiff" || info->driver == "BMP";  // new BMP files can't get a mask
    const bool isPicture = DatabaseChange::canHold(info->driver) ? info->bands.size() > 1 || info->type() <= PT_U8
                                                                 : !format.hasNoData && !isEdited;
    const bool isLossy = !info->compression.empty() && !isLossless(info->compression);
    const std::map<std::string, std::string> structure = raster.metadata("IMAGE_STRUCTURE", 1);
    const auto bits = structure.find("NBITS");
    const bool isCut = bits != structure.end() && bits->second != std::to_string(bitsPerPixel(info->type()));
    return !isPicture && !isLossy && !isCut && std::ranges::none_of(info->bands, [](const BandInfo& band) {
        return band.noData || band.validity != BandInfo::Validity::all || band.isAlpha;
    });
}

// Decides how a raster keeps the cells that are erased in one band, or in all that have edits. With a value for no data,
// each band has holes of its own, and can be filled without the others. So a raster without holes gets one if it can.
// Otherwise the bands share a mask or an opacity; then `due` becomes the edits of all bands, which have to be written
// together.
HolePlan planHoles(const RasterSource& raster, const ShownEdits& ofBand, const ShownEdits& ofAll,
                   const ShownEdits*& due) {
    due = &ofBand;
    const auto info = raster.info();
    if (info->bands.back().isAlpha) {
        if (changesOpacity(raster, ofBand, ofAll)) due = &ofAll;
        return {};
    }
    const bool hasMasks = !DatabaseChange::canHold(info->driver) && info->driver != "RRASTER";
    if (keepsHolesOf(ofBand, raster, hasMasks)) return {};
    const RasterFormat format = formatNamed(info->format);
    const bool canGetValue = canGetNoData(raster, format);
    if (canGetValue)
        if (const auto value = freeValueOf(raster, ofAll)) return {.noData = value};
    if (keepsHolesOf(ofAll, raster, true)) {
        due = &ofAll;
        if (hasMasks) return {};  // others are made anew, with a value that is free in all of these edits
    }
    const bool blursValues = blursNoData(
        format,
        creationOptions(format, info->type(), {info->columns, info->rows, info->bands.size()}, packingOf(*info)));
    if (canGetValue || blursValues || !freeValueOf(raster, ofAll))
        fail(E_NOTIMPL, raster.path() + " can't keep which pixels of some of its bands hold no data.");
    return {.needsOwnMasks = true};
}

}  // namespace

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
        const ShownEdits ofBand{std::make_shared<EditedBand>(file, number(), edits), number(), 1,
                                separated(edits->editedAreas())};
        ShownEdits ofAll{ofBand.source, 1, file->info()->bands.size(), ofBand.areas};
        for (const Other& other : otherBands) {
            ofAll.source = std::make_shared<EditedBand>(ofAll.source, other.number, other.edits);
            const std::vector<EditedArea> areas = other.edits->editedAreas();
            ofAll.areas.insert(ofAll.areas.end(), areas.begin(), areas.end());
        }
        ofAll.areas = separated(ofAll.areas);
        const ShownEdits* due = &ofBand;
        changePixels(
            file, pyramidMethod(), [&](RasterSource& copy) { writeEdits(*due, *file, copy); },
            [&] { return planHoles(*file, ofBand, ofAll, due); });
        if (due == &ofAll)
            for (const Other& other : otherBands) other.edits->clear(other.revision);
        if (edits->clear(revision)) return;
        // The journal wasn't cleared, as another thread has edited the band: the next turn commits that, too.
    }
}

}  // namespace vexa

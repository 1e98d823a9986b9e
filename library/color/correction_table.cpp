/*
 * Keeps colour corrections in a database table and builds from them the corrections that are
 * applied to pixels. Rows with image number 0 hold the target that images share, one for each
 * subset, and the other rows belong to single images. Writing goes through transactions, with
 * records and planes packed into blobs. Reading goes through a cache behind a mutex: each request
 * first asks whether the database has changed, compares marks of the stored bytes if so, and loads
 * an image again when they differ. Loading combines the image's row, the shared target of its
 * subset, an optional match and the NoData values from the catalog.
 */
#include "color/correction_table.h"

#include "color/image_colors.h"
#include "color/record_in.h"
#include "platform/core/date.h"
#include "platform/core/trace.h"
#include "platform/mosaic/item_source.h"
#include "platform/raster_core/memory_source.h"
#include "platform/tables/connection.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

namespace vexa {
namespace {

// Rows are found under both spellings of the name, but new ones get the first.
constexpr auto nameOfAll = "tarColorSurface",
               isOfAll = "ASSOCOBJECTID = 0 AND (Name = 'tarColorSurface' OR Name = 'tarCorlorSurface')";

// Stores the means alone, one band for each plane. Deviations that are to be kept must therefore
// already be among the planes in means. The row must have planes; the kind of its record decides
// between float and double.
Blob packedPlanes(const CorrectionRow& row) {
    const LocalSurface& planes = *row.planes;
    const rstPixelType type = row.record && row.record->kind == CorrectionRecord::models ? PT_F32 : PT_F64;
    const auto source = std::make_shared<MemorySource>(
        SourceShape{planes.grid, planes.reference, std::vector<SourceBand>(static_cast<size_t>(planes.bands), {type})});
    for (int32_t band = 0; band < planes.bands; ++band)
        visitPlane(source->plane(band + 1), [&](auto view) {
            for (size_t i = 0; const double value : planes.of(planes.means, band))
                view.pixels[i++] = static_cast<typename decltype(view)::Value>(value);
        });
    return ItemRecord::holding({source, 1, planes.bands}).pack();
}

// Puts the planes of all bands into means and leaves the deviations empty. What each plane stands
// for depends on the record, so takeGrid and correctionOf divide them up.
LocalSurface unpackedPlanes(const Blob& bytes) {
    const auto source = newItemSource(ItemRecord::unpack(bytes));
    const auto shape = source->shape();
    LocalSurface planes{shape->grid, shape->reference, static_cast<int32_t>(shape->bands.size()), {}, {}};
    const auto count = static_cast<size_t>(planes.grid.cellCount());
    if (shape->bands.empty() || count == 0) fail(E_INVALIDARG, "A stored surface is empty.");
    // The limit of 16777216 values is divided by the bands instead of multiplying the count, which
    // could overflow. The check above rules out a division by zero.
    if (count > (size_t{1} << 24) / shape->bands.size()) fail(E_INVALIDARG, "A stored surface is too large.");
    // One plane of doubles serves as the buffer for each band in turn; the cast below depends on
    // this type.
    const OwnedPlane one(planes.grid.columns, planes.grid.rows, PT_F64);
    for (int32_t band = 1; band <= planes.bands; ++band) {
        source->read(band, {0, 0, static_cast<double>(planes.grid.columns), static_cast<double>(planes.grid.rows)},
                     one.plane());
        const auto* values = static_cast<const double*>(one.plane().pixels);
        planes.means.insert(planes.means.end(), values, values + count);
    }
    return planes;
}

// `count` of the planes, beginning with plane `first`.
std::vector<double> part(const LocalSurface& planes, int32_t first, int32_t count) {
    // The caller must have checked that the planes exist, as nothing is checked here.
    const auto cells = static_cast<ptrdiff_t>(planes.grid.cellCount());
    const auto begin = planes.means.begin() + first * cells;
    return {begin, begin + count * cells};
}

void takeGrid(TargetSurface& surface, const LocalSurface& planes, int32_t bands) {
    // A single cell for each band is a constant target without deviations. The check of the number
    // of planes below would refuse it.
    if (planes.bands == bands && planes.grid.cellCount() == 1) {
        surface.type = 0;
        surface.terms = 1;
        surface.means = planes.means;
        surface.deviations.assign(planes.means.size(), 0);
        return;
    }
    // For three bands there are 7 or 5 planes: three of means, then three of deviations or a
    // common one, then one that isn't used here. With one band both layouts have 3 planes and are
    // read alike.
    if (planes.bands != 2 * bands + 1 && planes.bands != bands + 2)
        fail(E_INVALIDARG, "A stored target has the wrong number of bands.");
    surface.values = {planes.grid, planes.reference, bands, part(planes, 0, bands), {}};
    for (int32_t band = 0; band < bands; ++band) {  // up to version 4 one plane of deviations serves all bands
        const std::vector<double> own = part(planes, planes.bands == 2 * bands + 1 ? bands + band : bands, 1);
        surface.values.deviations.insert(surface.values.deviations.end(), own.begin(), own.end());
    }
}

void takeOptions(TargetSurface& surface, const CorrectionRecord& record) {
    const auto bands = static_cast<size_t>(record.bands());
    surface.type = record.order;
    surface.terms = record.entries;
    if (record.entries != 1 && record.entries != 3 && record.entries != 6 && record.entries != 10)
        fail(E_INVALIDARG, "A stored target has the wrong number of terms.");
    // The means of all bands come first, then the deviations.
    const std::vector<double> numbers = record.numbers();
    const size_t count = bands * static_cast<size_t>(record.entries);
    surface.means.assign(numbers.begin(), numbers.begin() + static_cast<ptrdiff_t>(count));
    const std::vector<double> rest(numbers.begin() + static_cast<ptrdiff_t>(count), numbers.end());
    // From version 5 on, the rest has a deviation for each mean and is taken once. Before, it has
    // one set: with three bands and six terms, 6 numbers are added three times to reach 18. As
    // there is at least one term, the rest of an unpacked record isn't empty and the loop ends.
    while (surface.deviations.size() < count)
        surface.deviations.insert(surface.deviations.end(), rest.begin(), rest.end());
}

void takeValues(TargetSurface& surface, const CorrectionRecord& record) {
    surface.type = 0;
    surface.terms = 1;
    for (size_t band = 0; band < record.lows.size(); ++band) {
        int32_t value = 0;
        // Without groups, the first entry of the band is its target value; it stays 0 if there are
        // no entries.
        if (record.groups < 1 && record.entries > 0)
            std::memcpy(&value, record.data.data() + band * static_cast<size_t>(record.entries) * sizeof value,
                        sizeof value);
        // With groups the target comes from the limits of the band: 0 and 255 give 0.4 * 255 =
        // 102, and the deviation becomes 0.333 * 102 = 33.966.
        const double own = record.groups < 1 ? value : 0.4 * (record.lows[band] + record.highs[band]);
        surface.means.push_back(own);
        surface.deviations.push_back(0.333 * own);
    }
}

}  // namespace

// Exchanges the planes for their packed bytes, which add then stores as they are. The record has
// to be set before, because its kind decides the type of the stored values.
void CorrectionRow::pack() {
    if (planes) {
        packed = vexa::packedPlanes(*this);
        planes.reset();
    }
}

CorrectionTable::CorrectionTable(Table rows)
    : rows_(std::move(rows)),
      raster_(rows_.schema().findRaster()),
      image_(rows_.schema().find("ASSOCOBJECTID")),
      name_(rows_.schema().find("Name")),
      blob_(rows_.schema().find("PreStOrGammaTableBlob")),
      subset_(rows_.schema().find("SubsetIndex")) {
    if (raster_ < 0 || image_ < 0 || name_ < 0 || blob_ < 0)
        fail(E_INVALIDARG, "The table " + rows_.name() + " keeps no colour corrections.");
}

std::optional<Row> CorrectionTable::firstRow(const std::string& where) const {
    Row row;
    return rows_.search({.where = where}).readNext(row) ? std::optional(std::move(row)) : std::nullopt;
}
std::optional<Row> CorrectionTable::rowOfImage(int64_t image) const {
    // Number 0 marks the rows shared by all images, so it is never looked up as an image.
    return image > 0 ? firstRow("ASSOCOBJECTID = " + std::to_string(image)) : std::nullopt;
}
std::optional<Row> CorrectionTable::rowOfAll(int32_t subset) const {
    std::string where = isOfAll;
    // Without the column, the same row answers for each subset. Otherwise a missing index and one
    // below 1 both mean subset 0.
    if (subset_ >= 0)
        where += subset > 0 ? " AND SubsetIndex = " + std::to_string(subset)
                            : " AND (SubsetIndex IS NULL OR SubsetIndex < 1)";
    return firstRow(where);
}
int32_t CorrectionTable::subsetOf(const Row& row) const {
    return subset_ < 0 ? 0 : std::max(static_cast<int32_t>(numberOf(row.values.at(static_cast<size_t>(subset_)))), 0);
}

// An empty blob counts as absent, but a damaged one raises a failure, which the caller has to
// expect.
std::optional<CorrectionRow> CorrectionTable::readRow(const std::optional<Row>& row) const {
    if (!row) return {};
    const auto value = [&](int place) -> const Value& { return row->values.at(static_cast<size_t>(place)); };
    CorrectionRow correction{
        .image = static_cast<int64_t>(numberOf(value(image_))), .subset = subsetOf(*row), .name = textOf(value(name_))};
    if (const auto* bytes = std::get_if<Blob>(&value(blob_)); bytes && !bytes->empty())
        correction.record = CorrectionRecord::unpack(*bytes);
    if (const auto* bytes = std::get_if<Blob>(&value(raster_)); bytes && !bytes->empty())
        correction.planes = unpackedPlanes(*bytes);
    return correction;
}
std::optional<CorrectionRow> CorrectionTable::ofImage(int64_t image) const { return readRow(rowOfImage(image)); }
std::optional<CorrectionRow> CorrectionTable::ofAll(int32_t subset) const { return readRow(rowOfAll(subset)); }
bool CorrectionTable::hasSubsets() const {
    return subset_ >= 0 && rows_.count({.where = "ASSOCOBJECTID = 0 AND SubsetIndex > 0"}) > 0;
}
std::vector<CorrectionRow> CorrectionTable::ofAllSubsets() const {
    std::vector<CorrectionRow> all;
    Cursor rows = rows_.search({.where = isOfAll});
    for (Row row; rows.readNext(row);) all.push_back(*readRow(row));
    // Rows of the same subset stay in the order in which the table returned them.
    std::ranges::stable_sort(all, {}, &CorrectionRow::subset);
    return all;
}

// Condenses the stored bytes of an image's rows into one number, so that a change can be noticed
// without unpacking them. No rows give 0. The subset plus 1 is added for each row, so a row that
// moves to another subset changes the mark as well. Image 0 stands for the shared rows.
size_t CorrectionTable::markOf(int64_t image) const {
    size_t mark = 0;
    Cursor rows = rows_.search({.where = "ASSOCOBJECTID = " + std::to_string(image)});
    for (Row row; rows.readNext(row); mark += static_cast<size_t>(subsetOf(row)) + 1)
        for (const int place : {blob_, raster_}) {
            const auto* bytes = std::get_if<Blob>(&row.values.at(static_cast<size_t>(place)));
            const std::string_view text(bytes ? reinterpret_cast<const char*>(bytes->data()) : "",
                                        bytes ? bytes->size() : 0);
            mark = mark * 31 + std::hash<std::string_view>()(text);
        }
    return mark;
}

// The outer transaction covers both the removal and the new rows: if the callback throws, its
// commit isn't reached.
void CorrectionTable::exchange(const std::function<void(const TakeRow& take)>& fill) {
    Transaction all(rows_.database());
    rows_.remove(Query());
    add(fill);
    all.commit();
}

void CorrectionTable::add(const std::function<void(const TakeRow& take)>& fill) {
    Transaction transaction(rows_.database());
    // The caller's function gets this one as its argument and calls it once for each row, so rows
    // needn't be in memory together.
    fill([&](const CorrectionRow& row) {
        Row newRow = rows_.newRow();
        const auto put = [&](int place, Value value) {
            newRow.values.at(static_cast<size_t>(place)) = std::move(value);
        };
        put(image_, row.image);
        // A shared row without a name gets the one by which isOfAll finds it again.
        put(name_, row.image == 0 && row.name.empty() ? nameOfAll : row.name);
        if (subset_ >= 0 && row.subset > 0) put(subset_, int64_t{row.subset});
        if (row.record) put(blob_, row.record->pack());
        // Bytes that are already packed take precedence over planes.
        if (!row.packed.empty()) put(raster_, row.packed);
        else if (row.planes) put(raster_, packedPlanes(row));
        rows_.insert(newRow);
    });
    transaction.commit();
}

// Copies the stored values from one table to another without unpacking them. When adding, a shared
// row replaces the one of the same subset; otherwise the table is emptied first.
void CorrectionTable::takeOver(const CorrectionTable& newTable, bool adds) {
    Transaction transaction(rows_.database());
    if (!adds) rows_.remove(Query());
    Cursor rows = newTable.rows_.search();
    for (Row row; rows.readNext(row);) {
        // Number and subset are read before the loop below moves values out of the row.
        const auto image = static_cast<int64_t>(numberOf(row.values.at(static_cast<size_t>(newTable.image_))));
        const int32_t subset = newTable.subsetOf(row);
        if (const auto old = adds && image == 0 ? rowOfAll(subset) : std::nullopt)
            rows_.remove({.ids = std::vector{old->id}});
        Row stored = rows_.newRow();
        // The places of the columns are looked up in each table, as their order may differ.
        for (const auto& [from, to] : {std::pair(newTable.raster_, raster_),
                                       {newTable.image_, image_},
                                       {newTable.name_, name_},
                                       {newTable.blob_, blob_}})
            stored.values.at(static_cast<size_t>(to)) = std::move(row.values.at(static_cast<size_t>(from)));
        if (subset > 0) stored.values.at(static_cast<size_t>(subset_)) = int64_t{subset};
        rows_.insert(stored);
    }
    transaction.commit();
}

// An image with several rows appears once in the set, and the shared rows with number 0 are left
// out.
std::unordered_set<int64_t> correctedIn(const Table& corrections) {
    std::unordered_set<int64_t> images;
    corrections.eachNumbers({.fields = "ASSOCOBJECTID"}, [&](std::span<const double> image) {
        if (image[0] > 0) images.insert(static_cast<int64_t>(image[0]));
    });
    return images;
}

// Sets ItemTS of each corrected image to the current date, in one transaction. Does nothing if the
// catalog has no such column or no table of corrections.
void stampCorrected(Table catalog) {
    const auto corrections = StoredCorrections::tableOf(catalog.name());
    const int stamp = catalog.schema().find("ItemTS");
    if (stamp < 0 || !corrections || !catalog.database().has(*corrections)) return;
    const std::unordered_set<int64_t> images = correctedIn(catalog.database().table(*corrections));
    Transaction transaction(catalog.database());
    Cursor rows = catalog.rows({images.begin(), images.end()}, "ItemTS");
    for (Row row; rows.readNext(row);) {
        row.values.at(static_cast<size_t>(stamp)) = dateNow();
        catalog.update(row, {stamp});
    }
    transaction.commit();
}

// Builds the target of a subset from its shared row. The surface comes from the data of the record
// for polynomials and target values, and from the planes for other kinds; without planes it keeps
// its defaults.
std::shared_ptr<const TargetColors> targetOf(const CorrectionRow& settingsRow, const CorrectionDrawing& drawing) {
    if (!settingsRow.record) fail(E_INVALIDARG, "The stored corrections have no settings.");
    const CorrectionRecord& record = *settingsRow.record;
    auto target = std::make_shared<TargetColors>();
    target->range = record.range();
    target->contrast = drawing.contrast;
    // A strength other than 0 turns the contrast on by itself. If it is turned on with strength 0,
    // the default strength applies.
    target->addsContrast = drawing.addsContrast || drawing.contrast != 0;
    // The table has a level for each whole number of the range, so wide ranges go without it.
    if (drawing.sigmoidStrength > 0 && target->range.maximum - target->range.minimum < 65536)
        target->sigmoid =
            sigmoidLevels(drawing.sigmoidStrength, static_cast<int32_t>(std::lround(target->range.minimum)),
                          static_cast<int32_t>(std::lround(target->range.maximum)));
    if (record.kind == CorrectionRecord::polynomials) takeOptions(target->surface, record);
    else if (record.kind == CorrectionRecord::targetValues) takeValues(target->surface, record);
    else if (settingsRow.planes) takeGrid(target->surface, *settingsRow.planes, record.bands());
    return target;
}

// Sorts the stored parts of an image into the steps of a correction. What the planes mean depends
// on the record: residuals of a model, or else local means and deviations.
std::shared_ptr<Correction> correctionOf(const CorrectionRow& image, std::shared_ptr<const TargetColors> target) {
    auto correction = std::make_shared<Correction>();
    const bool isModel = image.record && image.record->kind == CorrectionRecord::models;
    if (isModel) {
        correction->model.emplace(ColorModel{image.record->numbers(), {}, {}});
        if (image.record->entries != static_cast<int32_t>(ColorModel::numbers))
            fail(E_INVALIDARG, "A stored model of colours has the wrong length.");
        if (image.planes) {
            correction->model->residuals = image.planes->means;
            correction->model->reference = image.planes->reference;
        }
    } else if (image.planes) {
        // The first half of the planes are means and the second half deviations: of six planes, 0
        // to 2 and 3 to 5.
        const int32_t bands = image.planes->bands / 2;
        if (bands < 1) fail(E_INVALIDARG, "Stored local statistics have the wrong number of bands.");
        correction->localSurface = {image.planes->grid, image.planes->reference, bands, part(*image.planes, 0, bands),
                                    part(*image.planes, bands, bands)};
    }
    if (image.record && image.record->kind == CorrectionRecord::grid) correction->ownRange = image.record->range();
    // Beside planes, a map of levels is the step before the local surface; alone, it is the
    // balance itself.
    if (image.record && image.record->kind == CorrectionRecord::levelMap)
        (image.planes ? correction->preStretch : correction->balance) = image.record->levels();
    correction->target = std::move(target);
    return correction;
}

// The name of the catalog decides the name of its table: roads_CAT leads to roads_CCA. Other
// endings, also in lower case, give none.
std::optional<std::string> StoredCorrections::tableOf(const std::string& catalog) {
    constexpr std::string_view ending = "_CAT";
    if (!catalog.ends_with(ending)) return {};
    return catalog.substr(0, catalog.size() - ending.size()) + "_CCA";
}

// Drops what was loaded and changes the revision, but keeps the matches, the drawing settings and
// the open database. It doesn't lock, so callers must hold the mutex. Corrections already handed
// out live on through their shared pointers.
void StoredCorrections::forget() {
    keptCorrections_.clear();
    targets_.clear();
    rows_.reset();
    catalog_.reset();
    revision_ = newRevision();
}

void StoredCorrections::draw(const CorrectionDrawing& drawing) {
    const std::lock_guard lock(mutex_);
    // The same settings again keep the cache. Others have to clear it, because they are built into
    // the targets.
    if (drawing_ == drawing) return;
    drawing_ = drawing;
    forget();
}

void StoredCorrections::notice() {
    // SQLite's data_version tells one connection about commits made by others, so the number is
    // comparable only on the same connection. This one is therefore kept open and used just for
    // asking.
    if (!watch_) watch_ = std::make_shared<Connection>(path_, SQLITE_OPEN_READONLY);
    const auto ask = [&](const std::string& question, const std::vector<Value>& values = {}) {
        Statement answer(*watch_, question, values);
        return answer.step() ? static_cast<int64_t>(numberOf(answer.value(0))) : 0;
    };
    if (const int64_t now = ask("PRAGMA data_version"); std::exchange(version_, now) == now) return;
    // The database has changed somewhere. Reloading all corrections takes long, so it is done only if the correction
    // table has another layout, row count or last row id.
    const bool exists = ask("SELECT 1 FROM sqlite_master WHERE name = ?", {table_}) > 0;
    const std::string rows = " FROM " + quotedName(table_);
    // Counting rows would fail without the table, so zeros stand in for it. Blobs changed in place
    // alter none of these numbers; the marks in correctionNow find them.
    const std::array<int64_t, 3> seen{ask("PRAGMA schema_version"), exists ? ask("SELECT count(*)" + rows) : 0,
                                      exists ? ask("SELECT max(rowid)" + rows) : 0};
    if (std::exchange(lastTableState_, seen) != seen) forget();
}

void StoredCorrections::match(std::map<int64_t, LevelMap> levels) {
    const std::lock_guard lock(mutex_);
    // Without old or new matches nothing changes. Otherwise the cache is cleared, because load
    // copies the match into each correction.
    if (levels.empty() && matches_.empty()) return;
    matches_ = std::move(levels);
    forget();
}

std::optional<CorrectionSettings> StoredCorrections::settings() {
    const std::lock_guard lock(mutex_);
    try {
        notice();
        openRows();
        const auto all = rows_ ? rows_->ofAll(0) : std::nullopt;
        return all && all->record ? std::optional(all->record->settings) : std::nullopt;
    } catch (const Failure&) {  // a damaged record has no settings
        return {};
    }
}

// Tries twice. After a failure the cache is cleared and the table opened anew; if loading the
// image fails again, it gets no correction instead of an exception. Failures outside of loading
// still reach the caller.
std::shared_ptr<const Correction> StoredCorrections::of(int64_t image) {
    const std::lock_guard lock(mutex_);
    try {
        return correctionNow(image, false);
    } catch (const Failure&) {  // the table may just have been deleted; a damaged record fails again below
        forget();
    }
    return correctionNow(image, true);
}

// Returns the kept correction at once if the database hasn't changed since it was last checked.
// Otherwise the marks of the shared rows and of the image decide whether it still holds. The
// caller must hold the mutex.
std::shared_ptr<const Correction> StoredCorrections::correctionNow(int64_t image, bool passesOver) {
    notice();
    auto entry = keptCorrections_.find(image);
    if (entry == keptCorrections_.end() || entry->second.version != version_) {
        openRows();
        // The shared rows are compared once for each version of the database, not for each image.
        // The new mark is stored even if nothing is kept yet, so the first request doesn't clear
        // the cache.
        if (rows_ && std::exchange(targetsVersion_, version_) != version_)
            if (const size_t now = rows_->markOf(0);
                std::exchange(targetsMark_, now) != now && !keptCorrections_.empty()) {
                forget();
                openRows();
                // Clearing the map has made the iterator invalid, so it is set anew before it is
                // used again.
                entry = keptCorrections_.end();
            }
        const size_t mark = rows_ ? rows_->markOf(image) : 0;
        // A change to one image clears the whole cache, which also gives a new revision.
        if (entry != keptCorrections_.end() && entry->second.mark != mark) {
            forget();
            openRows();
            entry = keptCorrections_.end();
        }
        if (entry == keptCorrections_.end()) {
            std::shared_ptr<const Correction> correction;
            try {
                correction = load(image);
            } catch (const Failure& failure) {
                // On the second try the failure is traced and an empty correction is kept, so a
                // damaged record isn't read again until its mark or the cache changes.
                if (!passesOver) throw;
                if (traces(1))  // names the image, so that it can be found among thousands
                    writeTrace("ColorCorrection", "The colour correction of image " +
                                                      (catalog_ ? idAndName(*catalog_, image) : std::to_string(image)) +
                                                      " can't be used: it shows its own colours. " + failure.text());
            }
            // Makes room by removing the correction whose last use is the longest ago. The search
            // goes through the whole map, but runs only when one is loaded.
            if (keptCorrections_.size() >= maxCorrections)
                keptCorrections_.erase(
                    std::ranges::min_element(keptCorrections_, {}, [](const auto& one) { return one.second.usedAt; }));
            entry = keptCorrections_.insert_or_assign(image, Kept{std::move(correction), mark, 0, 0}).first;
        }
        // The marks agreed or the correction is new, so no further comparison is needed until the
        // database changes again.
        entry->second.version = version_;
    }
    entry->second.usedAt = ++uses_;
    return entry->second.correction;
}

// Opens the correction table. There is none if no image was ever corrected or the corrections were deleted.
void StoredCorrections::openRows() {
    if (!base_) base_ = Database::open(path_, Database::read);
    if (rows_ || !base_->has(table_)) return;
    rows_.emplace(base_->table(table_));
    // Looks for the catalog whose derived name is that of this table; it provides the NoData
    // values and the names for the trace.
    for (const std::string& name : base_->tables())
        if (tableOf(name) == table_) catalog_ = base_->table(name);
}

// An image without a table, a row or a target for its subset has no correction, which is no
// failure.
std::shared_ptr<const Correction> StoredCorrections::load(int64_t image) {
    if (!rows_) return nullptr;
    const auto row = rows_->ofImage(image);
    if (!row) return nullptr;
    // Images of a subset share one target. If building it fails, the entry stays empty and the
    // next request tries again.
    auto& target = targets_[row->subset];
    if (!target) {
        const auto all = rows_->ofAll(row->subset);
        if (!all) return nullptr;
        target = targetOf(*all, drawing_);
    }
    const auto correction = correctionOf(*row, target);
    if (const auto match = matches_.find(image); match != matches_.end()) correction->match = match->second;
    Row item;
    // Without a catalog or a row in it, the correction is still usable, but has no NoData values
    // and no alpha band.
    if (!catalog_ || !catalog_->rows({image}, "Raster").readNext(item)) return correction;
    if (const auto record = recordIn(*catalog_, item))
        for (const BandInfo& band : record->raster.bands) {
            correction->noData.push_back(band.noData);
            // Bands are numbered from 1, so the count after adding is the number of this band: 4
            // for the last of four.
            if (tellsOpacity(band)) correction->opacity = static_cast<int32_t>(correction->noData.size());
        }
    return correction;
}

}  // namespace vexa

/*
 * Brings the different kinds of input down to one table of images, and finds the row that belongs
 * to an image. The static functions fill a ColorInput, and table(), chosenImages() and home() then
 * work from what they stored. Lookups by path share one list of known paths, guarded by a mutex,
 * which is filled on demand and emptied by refresh(). So refresh() has to run once the catalog has
 * gained images, or lookups go on using the old list.
 */
#include "color/color_input.h"

#include <vexa/mosaic.h>
#include <vexa/raster_dataset.h>

#include "color/record_in.h"
#include "color/survey.h"
#include "command/dataset_lock.h"
#include "platform/core/file.h"
#include "platform/core/messages.h"
#include "platform/mosaic/item_place.h"
#include "platform/raster_store/path_tests.h"
#include "platform/tables/objects.h"

#include <filesystem>

namespace vexa {
namespace {

Ref<IMosaicDataset> mosaicIn(const Ref<IUnknown>& object) {
    auto dataset = object.query<IMosaicDataset>();
    if (!dataset) fail(E_INVALIDARG, "This isn't a mosaic dataset.");
    return dataset;
}

}  // namespace

std::string pathOf(IRaster* raster) {
    Ref<IRasterDataset> dataset;
    if (const auto more = queryAs<IRaster2>(raster)) check(more->get_RasterDataset(dataset.out()));
    return dataset ? completeName(dataset.get()) : "";
}
Ref<ITable> catalogOf(const Ref<IUnknown>& mosaic) {
    Ref<IFeatureClass> catalog;
    check(mosaicIn(mosaic)->get_Catalog(catalog.out()));
    return catalog;
}
Ref<ITable> correctionsOf(const Ref<IUnknown>& mosaic) {
    Ref<ITable> table;
    check(mosaicIn(mosaic)->get_ColorCorrectionTable(table.out()));
    return table;
}

ColorInput ColorInput::ofMosaic(IUnknown* mosaic) {
    ColorInput input;
    input.mosaic = Ref(mosaic);
    // The table may be null here. That isn't reported until table() is called, which raises
    // NotCorrected.
    input.table_ = catalogOf(input.mosaic);
    return input;
}
ColorInput ColorInput::ofCatalog(IUnknown* catalog) {
    ColorInput input;
    input.table_ = queryAs<ITable>(catalog);
    input.isCatalog_ = true;
    if (!input.table_) fail(E_INVALIDARG, "This isn't a catalog.");
    return input;
}
ColorInput ColorInput::ofSelection(ISelectionSet* selection) {
    ColorInput input;
    check(selection->get_Target(input.table_.out()));
    input.selection_ = Ref(selection);
    return input;
}
ColorInput ColorInput::ofNames(IUnknown* names, SpatialReference reference) {
    const auto all = queryAs<IEnumDatasetName>(names);
    if (!all) fail(E_INVALIDARG, "These aren't names of rasters.");
    check(all->Reset());
    std::vector<std::string> images;
    // The enumeration ends with a code other than S_OK or with a null name, while failures leave
    // through check().
    for (Ref<IDatasetName> name; check(all->Next(name.out())) == S_OK && name;) {
        Ref<IUnknown> opened;
        check(name.query<IName>()->Open(opened.out()));
        const auto dataset = opened.query<IRasterDataset>();
        if (!dataset) fail(E_INVALIDARG, "A name stands for no raster.");
        images.push_back(completeName(dataset.get()));
        // The first image whose reference is known decides, so later images don't change it. A
        // reference given by the caller is kept.
        if (!reference.isKnown()) reference = ItemRecord::of(images.back()).raster.reference;
    }
    ColorInput input;
    input.ownCatalog_ = std::make_shared<OwnCatalog>(images, reference);
    input.table_ = newTable(input.ownCatalog_->table());
    return input;
}

Table ColorInput::table() const {
    if (!table_) throw NotCorrected(message::noCatalogTable);
    return tableBehind(table_.get());
}

Query ColorInput::chosenImages() const {
    if (!selection_) return queryOf(filter.get(), table().schema());
    // A selection is resolved to row ids at once, with the filter applied on top. Without a
    // selection the filter itself becomes the query.
    Ref<ICursor> rows;
    check(selection_->Search(filter.get(), rows.out()));
    return {.ids = idsOf(rows.get())};
}

Table ColorInput::home() {
    // Only a plain catalog needs a scratch copy made here, and only on the first call. Inputs from
    // names already have theirs, while a mosaic dataset or a selection uses its own table.
    if (isCatalog_ && !ownCatalog_) {
        if (table().schema().findRaster() < 0) throw NotCorrected(message::noCatalogTable);
        ownCatalog_ = std::make_shared<OwnCatalog>(table());
    }
    return ownCatalog_ ? ownCatalog_->table() : table();
}

void ColorInput::refresh() {
    // The scratch catalog has to take over the new rows of the host's catalog. One made from names
    // has no such source to follow.
    if (isCatalog_ && ownCatalog_) ownCatalog_->follow(table());
    const std::lock_guard lock(knownPaths_->mutex);
    knownPaths_->rows.clear();
}

Ref<IUnknown> ColorInput::imageIn(int64_t row) const {
    Ref<IRow> found;
    Ref<IRasterDataset> image;
    check(table_->GetRow(row, found.out()));
    if (const auto item = found.query<IRasterCatalogItem>()) check(item->get_RasterDataset(image.out()));
    return image.query<IUnknown>();
}

int64_t ColorInput::rowOfImage(Ref<IUnknown> image) const {
    if (const auto name = image.query<IName>()) check(name->Open(image.out()));
    const auto dataset = image.query<IRasterDataset>();
    return rowOf(dataset ? completeName(dataset.get()) : "");
}

int64_t ColorInput::rowOf(const std::string& path) const {
    // The lock is held to the end, so that one thread fills the list while others wait for it
    // instead of reading the table too.
    const std::lock_guard lock(knownPaths_->mutex);
    auto& rows = knownPaths_->rows;
    if (const auto known = rows.find(path); known != rows.end()) return known->second;
    if (const auto item = mosaicItemPath(path)) {
        // Row numbers are only valid for this catalog, not for another or a missing one.
        std::error_code missing;
        // With an error code, equivalent() returns false for a file that doesn't exist instead of
        // throwing, so such a path gives 0 as well.
        if (table_ && !std::filesystem::equivalent(item->catalog, table().database().path(), missing)) return 0;
        return ItemPlace::find(item->catalog, item->condition).id;
    }
    // One pass over the table serves the later lookups. Rows without a record are left out, and if
    // two rows have the same path, emplace keeps the first.
    if (rows.empty() && table_) {
        Table images = table();  // this connection belongs to the host's thread
        if (const std::string home = images.database().path(); fileExists(home))
            images = Database::open(home, Database::read).table(images.name());
        Cursor all = images.search();
        for (Row row; all.readNext(row);)
            if (const auto record = recordIn(images, row)) rows.emplace(record->raster.path, row.id);
    }
    const auto found = rows.find(path);
    return found == rows.end() ? 0 : found->second;
}

}  // namespace vexa

/*
 * Keeps a catalog of images in the tables of one database file, and turns its rows into item
 * records. Opening a file takes the catalog's name from its _CAT table, and the other tables are
 * addressed by that name. A row's blob goes through recordIn, which unpacks it and looks for the
 * image starting from path_, so path_ must be right before records are read. Images enter through
 * addImages, both when a caller adds them and when followImages notices changed files. The
 * boundary and the statistics are results kept in tables of their own.
 */
#include "platform/mosaic/mosaic_store.h"

#include "platform/com/error.h"
#include "platform/com/text.h"
#include "platform/core/file.h"
#include "platform/core/folder_names.h"
#include "platform/core/path.h"
#include "platform/core/progress.h"
#include "platform/function_rasters/lost_ground.h"
#include "platform/geometry/shape_algebra.h"
#include "platform/mosaic/add_images.h"
#include "platform/mosaic/followed_catalog.h"
#include "platform/mosaic/image_change.h"
#include "platform/mosaic/item_source.h"
#include "platform/mosaic/missing_images.h"
#include "platform/mosaic/mosaic_definition.h"
#include "platform/mosaic/new_mosaic_file.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/path_tests.h"
#include "platform/tables/connection.h"

#include <algorithm>

namespace vexa {
namespace {

// A catalog's name is what stands between these two, and it can't be empty: QMD_City_CAT has 12
// characters, and 12 - 4 - 4 leaves the 4 of "City".
constexpr std::string_view prefix = "QMD_", catalogEnding = "_CAT";

}  // namespace

// A false answer of publish() is treated like a file that was there from the start: both raise
// E_FAIL, so a caller never gets a store on somebody else's file.
MosaicStore MosaicStore::create(const std::string& path, const SpatialReference& reference) {
    if (fileExists(path) || !NewMosaicFile(path, reference).publish()) fail(E_FAIL, path + " exists.");
    return open(path);
}

// The images are added to a draft, which takes its final name only after that. An exception on the
// way leaves nothing at `path`.
MosaicStore::Added MosaicStore::createOf(const std::string& path, const SpatialReference& reference,
                                         const std::vector<std::string>& images, ITrackCancel* cancel) {
    if (fileExists(path)) return open(path).add(images, cancel);
    const NewMosaicFile newFile(path, reference);
    Added result;
    {
        // The block ends the store's life before publish() is called below, and the flush has
        // written its changes by then.
        MosaicStore store = open(newFile.draftPath());
        store.path_ = path;  // relative paths of images start from here
        result = store.add(images, cancel);
        store.base_.flush();
    }
    // When publish() fails, the rows of the draft are of no use, as their ids don't hold in the
    // other file. The images are then added again, to the catalog that is there.
    return newFile.publish() ? result : open(path).add(images, cancel);
}

// The name comes from the first table that fits, in any letter case, and not from the file. So a
// City.qmd that was renamed to Town.qmd still opens as "City".
MosaicStore MosaicStore::open(const std::string& path, Database::Mode mode) {
    if (!fileExists(path)) fail(STG_E_FILENOTFOUND, "There is no mosaic dataset " + path + ".");
    if (Database::isOne(path)) {
        Database base = Database::ofThread(path, mode);
        for (const std::string& table : base.tables())
            if (table.size() > prefix.size() + catalogEnding.size() &&
                equalNoCase(std::string_view(table).substr(0, prefix.size()), prefix) &&
                equalNoCase(std::string_view(table).substr(table.size() - catalogEnding.size()), catalogEnding))
                return {base, path, table.substr(prefix.size(), table.size() - prefix.size() - catalogEnding.size()),
                        mode};
    }
    try {  // a file that is locked, or on a full disk, can't be recognised as a catalog: this raises the real reason
        Database::ofThread(path, mode).tables();
    } catch (const Failure& reason) {
        fail(reason.code(), path + " can't be opened as a mosaic dataset. " + reason.text());
    }
    // Only files whose tables could be listed, or that aren't databases but raised nothing above,
    // get this far.
    fail(E_FAIL, path + " is no mosaic dataset.");
}

// Other methods turn the result of findRaster() into an index without testing it. A missing field
// gives a negative number, which would become a huge index, so it is refused here for all of them.
Table MosaicStore::catalog() const {
    Table rows = table("CAT");
    if (rows.schema().findRaster() < 0)
        fail(E_FAIL, rows.name() + " has lost its field of rasters: another program has changed or copied it.");
    // The name of the shape field goes into the queries of boundary() and stateOfShown(), which
    // need a catalog with shapes.
    if (rows.schema().shape == ShapeKind::none)
        fail(E_FAIL, rows.name() + " doesn't tell of its shapes any more: another program has changed or copied it.");
    return rows;
}

MosaicStore::Added MosaicStore::add(const std::vector<std::string>& images, ITrackCancel* cancel) {
    return addImages(*this, images, Requester::editor, cancel);
}

// The search is finished before the first row is deleted. If it raises an error, the catalog is
// unchanged.
std::vector<std::string> MosaicStore::removeMissing() {
    const MissingImages missingImages = findMissingImages(*this);
    remove(missingImages.rows);
    return missingImages.paths;
}

// Corrections refer to an image by its row id in ASSOCOBJECTID. Both are deleted in one
// transaction, so that no correction is left without its image.
void MosaicStore::remove(const std::vector<int64_t>& images) {
    Table rows = catalog();
    std::optional<Table> corrections = colorCorrection();
    Transaction all(base_);
    for (const int64_t image : images) {
        rows.remove(image);
        if (corrections) corrections->remove({.where = "ASSOCOBJECTID = " + std::to_string(image)});
    }
    all.commit();
}

// Without a field ItemTS or a table of corrections there is nothing to compare, and the result is
// empty. Images whose time is null are passed over.
std::vector<std::string> MosaicStore::dropOldCorrections(const std::vector<int64_t>& images) {
    std::vector<std::string> paths;
    Table rows = catalog();
    const std::optional<Table> corrections = colorCorrection();
    const int timeField = rows.schema().find("ItemTS");
    if (timeField < 0 || !corrections) return paths;
    // A handle that isn't const is needed for deleting; `corrections` is const.
    Table colors = *corrections;
    Transaction transaction(base_);
    Cursor items = rows.rows(images, "ItemTS");
    for (Row row; items.readNext(row);) {
        const Value& time = row.values[static_cast<size_t>(timeField)];
        if (isNull(time)) continue;
        const std::string path = item(row.id).raster.path;
        if (!hasChangedSince(time, stampOf(path).seconds)) continue;
        const Query own{.where = "ASSOCOBJECTID = " + std::to_string(row.id)};
        // An image without corrections is left out of the result, even if its file has changed:
        // the paths are those that really lost something.
        if (colors.count(own) == 0) continue;
        colors.remove(own);
        paths.push_back(path);
    }
    transaction.commit();
    return paths;
}

std::vector<std::string> MosaicStore::images() const {
    std::vector<std::string> paths;
    forEachImage([&](int64_t, const ItemRecord& image) { paths.push_back(image.raster.path); });
    return paths;
}

// Rows whose raster field holds no blob are passed over. The cursor is still open while `visit`
// runs, which is why followImages only collects paths in it and updates the rows afterwards.
void MosaicStore::forEachImage(const std::function<void(int64_t row, const ItemRecord& image)>& visit) const {
    const Table rows = catalog();
    const auto raster = static_cast<size_t>(rows.schema().findRaster());
    Cursor images = rows.search({.fields = "Raster"});
    for (Row row; images.readNext(row);)
        if (const auto* bytes = std::get_if<Blob>(&row.values.at(raster))) visit(row.id, recordIn(*bytes));
}

namespace {

// SQLite's answer to an attempt to write now, which includes creating a journal. It uses a connection of its own: this
// thread may be inside a transaction of the host, and updates from files mustn't become part of it.
int answerToWriter(const std::string& path) {
    const Connection other(path, SQLITE_OPEN_READWRITE);
    // With no time to wait, a lock held by another writer is reported as SQLITE_BUSY at once.
    sqlite3_busy_timeout(other.handle(), 0);
    // BEGIN IMMEDIATE asks for the write lock without waiting for the first change. If it fails,
    // sqlite3_exec stops there and returns that error.
    const int answer = sqlite3_exec(other.handle(), "BEGIN IMMEDIATE; CREATE TABLE Any(X)", nullptr, nullptr, nullptr);
    // The low byte is the primary result code, which followImages compares. For example,
    // SQLITE_READONLY_DIRECTORY is 1544, or 0x608, and becomes 8, SQLITE_READONLY.
    return answer & 0xFF;  // closing the connection rolls everything back
}

}  // namespace

// First all rows are compared with their files, then write access is tested, and only then are
// rows updated. A catalog that `own` doesn't report as new is not looked at again.
bool MosaicStore::followImages(bool waits) {
    FollowedCatalog own(path_);
    if (!own.isNew()) return true;
    std::vector<std::string> changedPaths;
    FolderNames names;
    forEachImage([&](int64_t, const ItemRecord& image) {
        const std::string& path = image.raster.path;
        // This comes before the test for the file, so paths of missing images are registered as
        // well.
        own.add(path);
        if (!fileExists(path)) return;
        // Plain raster files are compared by the stamp of the file and its companions, where a
        // stored stamp of 0 means that nothing can be compared. Other kinds of datasets are asked
        // whether they are computed otherwise now.
        const bool hasChanged = datasetClass(path) != classes::RasterDataset
                                    ? isComputedOtherwise(image, waits)
                                    : image.stamp != 0 && stampOfAll(companionsOf(path, &names)) != image.stamp;
        if (hasChanged && !isPlaceTaken(image)) changedPaths.push_back(path);
    });
    // The catalog is remembered here only if no image has changed.
    if (changedPaths.empty()) return own.remember(), true;
    const int answer = answerToWriter(base_.path());
    // If the caller waits, a busy catalog goes on to addImages below.
    if (answer == SQLITE_BUSY && !waits) return false;
    // Without write access the rows stay as they are: the images would be opened each time, and the result couldn't be
    // stored.
    if (answer == SQLITE_READONLY || answer == SQLITE_CANTOPEN || answer == SQLITE_PERM) return true;
    // As a viewer, this keeps a place that was adjusted in the catalog, where add(), as an editor,
    // may replace it by the one in the file.
    addImages(*this, changedPaths, Requester::viewer);
    return true;
}

int64_t MosaicStore::replaceFolders(std::vector<std::pair<std::string, std::string>> folders, ITrackCancel* cancel) {
    for (auto& [from, to] : folders) {
        // Joining with an empty name ends the folder in a separator. So "old/" matches "old/a.tif"
        // but not "older/c.tif".
        from = joinPath(absolutePath(from), "");
        to = joinPath(absolutePath(to), "");
    }
    // The longest folders come first, because folderOf takes the first that fits: "old/more/" has
    // to be tried before "old/".
    std::ranges::sort(folders, std::greater(), [](const auto& folder) { return folder.first.size(); });
    const auto folderOf = [&](const std::string& file) {
        return std::ranges::find_if(folders, [&](const auto& one) { return file.starts_with(one.first); });
    };

    Table rows = catalog();
    const int raster = rows.schema().findRaster();
    int64_t changedCount = 0;
    RasterStatusHelper status(cancel);
    Transaction transaction(base_);
    Cursor items = rows.search({.fields = "Raster"});
    status.FireStart(static_cast<int64_t>(items.size()), "Replacing paths...");
    for (Row row; items.readNext(row); status.FireSteps()) {
        Value& value = row.values.at(static_cast<size_t>(raster));
        // A `continue` still runs FireSteps(), so rows that are passed over count as progress too.
        if (isNull(value)) continue;
        ItemRecord item = recordIn(std::get<Blob>(value));
        // recordIn finds the image only; the elevation model has to be found before its folder can
        // be compared.
        item.findGround(path_);
        std::string& path = item.raster.path;
        const std::string file = ExtractFileName(path);  // the file may no longer exist
        // The image and its elevation model are looked up separately, as they may lie in different
        // folders, of which perhaps only one has moved.
        const auto found = folderOf(file), ground = folderOf(groundPathOf(item.ground()));
        if (found == folders.end() && ground == folders.end()) continue;
        // The file's name may begin inside the path, as in NETCDF:"/old/ocean.nc":salt. Only the
        // folder is exchanged, and the text around it stays.
        if (found != folders.end()) path.replace(path.find(file), found->first.size(), found->second);
        if (ground != folders.end())  // its new file has to exist
            item.followFolder(ground->first.substr(0, ground->first.size() - 1), ground->second);
        // Both relative paths are derived from the new places, so they are stored after the
        // replacements.
        item.storeRelativePath(path_);
        item.storeGroundPath(path_);
        value = item.pack();
        // The row was read with its raster field alone, so only this field is written back.
        rows.update(row, {raster});
        ++changedCount;
    }
    transaction.commit();
    return changedCount;
}

// Rows are read in the order of their ids and each step multiplies by 31, so equal bytes in
// another order give another number. The sum may overflow, which is harmless for unsigned numbers.
// std::hash promises equal results only within one run of a program, so the number isn't meant to
// be stored.
uint64_t MosaicStore::stateOfShown() const {
    const Table rows = catalog();
    const TableSchema& schema = rows.schema();
    std::string fields = schema.fields[static_cast<size_t>(schema.findRaster())].name + ", " + schema.shapeName;
    // The order field is a setting and may name a field that the catalog doesn't have; it is then
    // left out of the query.
    for (const std::string& more : {std::string("LowPS"), value(definition::orderField).value_or("")})
        if (schema.find(more) >= 0) fields += ", " + more;
    uint64_t state = 0;
    const auto add = [&](const void* bytes, size_t size) {
        state = state * 31 + std::hash<std::string_view>()({static_cast<const char*>(bytes), size});
    };
    Cursor shown = rows.search({.fields = fields, .where = shownImages, .orderBy = schema.idName});
    for (Row row; shown.readNext(row);) {
        add(&row.id, sizeof row.id);
        add(row.shape.points.data(), row.shape.points.size() * sizeof row.shape.points[0]);
        for (const Value& value : row.values)
            if (const auto* blob = std::get_if<Blob>(&value)) add(blob->data(), blob->size());
            else if (const std::string text = textOf(value); !text.empty()) add(text.data(), text.size());
    }
    return state;
}

std::optional<Table> MosaicStore::colorCorrection() const {
    return base_.has(tableName("CCA")) ? std::optional(table("CCA")) : std::nullopt;
}

void MosaicStore::createColorCorrection() {
    Table made = base_.createTable(
        tableName("CCA"), {.fields = {{.name = "Raster", .type = FieldType::raster, .alias = "Raster"},
                                      {.name = "ASSOCOBJECTID", .type = FieldType::integer, .alias = "Associated OID"},
                                      {.name = "Name"},
                                      {.name = "PreStOrGammaTableBlob", .type = FieldType::blob}}});
    made.addIndex("ASSOCOBJECTID");  // rows are long, and corrections are searched by image
}

// A row that doesn't exist and a row without an image raise the same code with different texts.
ItemRecord MosaicStore::item(int64_t id) const {
    Row row;
    const Table rows = catalog();
    const int raster = rows.schema().findRaster();
    if (raster < 0 || !rows.rows({id}, "Raster").readNext(row))
        fail(E_FAIL, "There is no image " + std::to_string(id) + " in " + name_ + ".");
    const auto* bytes = std::get_if<Blob>(&row.values[static_cast<size_t>(raster)]);
    if (!bytes) fail(E_FAIL, "Row " + std::to_string(id) + " of " + name_ + " has no image.");
    return recordIn(*bytes);
}

ItemRecord MosaicStore::recordIn(const Blob& bytes) const {
    ItemRecord item = ItemRecord::unpack(bytes);
    item.findFrom(path_);
    return item;
}

std::optional<std::string> MosaicStore::value(std::string_view name) const {
    Row row;
    for (Cursor rows = table("DEF").search(); rows.readNext(row);)
        if (equalNoCase(textOf(row.values.at(0)), name)) return textOf(row.values.at(1));
    return {};
}

// Every row whose name is equal apart from letter case is deleted first, so "operator" replaces
// "Operator" and one row remains. Without a value the name just disappears.
void MosaicStore::setValue(const std::string& name, const std::optional<std::string>& value) {
    Table values = table("DEF");
    Transaction all(base_);
    Row row;
    for (Cursor rows = values.search(); rows.readNext(row);)
        if (equalNoCase(textOf(row.values.at(0)), name)) values.remove(row.id);
    if (value) values.insert({0, {name, *value}, {}});
    all.commit();
}

std::optional<std::string> MosaicStore::statistics() const {
    Row row;
    if (!base_.has(tableName("STA")) || !table("STA").search().readNext(row)) return {};
    return textOf(row.values.at(0));
}

// Text that is stored already causes no write. As a missing table reads as no text, clearing
// statistics that never existed doesn't create the table either.
void MosaicStore::setStatistics(const std::optional<std::string>& text) {
    if (text == statistics()) return;
    Transaction transaction(base_);
    if (!base_.has(tableName("STA"))) {
        const Table images = catalog();
        // The table is emptied when one of these fields changes, since the footprint, Category,
        // MaxPS and the image itself decide which pixels count.
        base_.createTable(tableName("STA"), {.fields = {{"Statistics"}}})
            .emptyOnChangeOf(images, {images.schema().shapeName, "Category", "MaxPS", "Raster"});
    }
    Table kept = table("STA");
    Row row;
    for (Cursor rows = kept.search(); rows.readNext(row);) kept.remove(row.id);
    if (text) kept.insert({0, {*text}, {}});
    transaction.commit();
}

// A stored boundary is returned as it is. Otherwise the union is computed, and stored if the store
// may write; a store opened for reading computes it at each call.
Shape MosaicStore::boundary() const {
    Table boundaryTable = table("BND");
    // The transaction keeps other writers out, so that no change of the footprints is missed.
    std::optional<Transaction> transaction;
    if (mode_ != Database::read && boundaryTable.count() == 0) transaction.emplace(base_);
    Row row;
    // The table is read again inside the transaction, because another writer may have stored the
    // boundary after it was counted.
    if (boundaryTable.search().readNext(row)) return row.shape;

    std::vector<Shape> footprints;
    const std::string images = "Category = " + std::to_string(static_cast<int32_t>(ItemCategory::image));
    for (Cursor rows = catalog().search({.fields = catalog().schema().shapeName, .where = images}); rows.readNext(row);)
        footprints.push_back(std::move(row.shape));
    // An empty result isn't stored, so it is worked out anew next time.
    if (footprints.empty()) return {.kind = ShapeKind::polygon};
    Row boundaryRow = boundaryTable.newRow();
    boundaryRow.shape = unionOf(footprints);
    if (transaction) {
        boundaryTable.insert(boundaryRow);
        transaction->commit();
    }
    return boundaryRow.shape;
}

}  // namespace vexa

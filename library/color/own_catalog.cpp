/*
 * Fills a mosaic store in a scratch folder, either from image paths or as a copy of another
 * catalog. For a copy, `follow` first adds missing fields, then replaces all rows in one
 * transaction.
 */
#include "color/own_catalog.h"

#include "color/record_in.h"

namespace vexa {
namespace {

std::string pathIn(ScratchFileHelper& folder) { return folder.makeFolder() + "/colors.qmd"; }

}  // namespace

OwnCatalog::OwnCatalog(const std::vector<std::string>& images, const SpatialReference& reference)
    : store_(MosaicStore::create(pathIn(folder_), reference)) {
    store_.add(images);
}

OwnCatalog::OwnCatalog(const Table& other) : store_(MosaicStore::create(pathIn(folder_), other.schema().reference)) {
    follow(other);
}

void OwnCatalog::follow(const Table& other) {
    Table ownTable = store_.catalog();
    for (const Field& field : other.schema().fields)
        if (ownTable.schema().find(field.name) < 0 && field.type != FieldType::raster) ownTable.addField(field);
    // The places below are looked up in the schema, so it must include the added fields first.
    ownTable.refresh();
    const TableSchema& schema = ownTable.schema();
    std::vector<int> places;
    for (const Field& field : other.schema().fields) places.push_back(schema.find(field.name));
    const auto raster = static_cast<size_t>(schema.findRaster());
    Transaction transaction(store_.database());
    ownTable.remove(Query());
    Cursor rows = other.search();
    for (Row row; rows.readNext(row);) {
        Row copy = ownTable.newRow();
        copy.id = row.id;
        copy.shape = std::move(row.shape);
        // Values are copied, not moved, because recordIn still reads `row` afterwards.
        for (size_t i = 0; i < places.size(); ++i)
            if (places[i] >= 0) copy.values[static_cast<size_t>(places[i])] = row.values[i];
        // Paths are resolved against the other catalog before they are made relative to this one.
        // The packed record replaces any raster value copied above.
        if (auto image = recordIn(other, row)) {
            image->findGround(other.database().path());
            image->storeRelativePath(store_.database().path());
            copy.values[raster] = image->pack();
        }
        ownTable.insert(copy);
    }
    transaction.commit();
}

}  // namespace vexa

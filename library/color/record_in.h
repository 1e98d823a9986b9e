// The image that a row of a catalog describes; nothing if the row has none. The image is also found where the catalog
// was moved together with it.
#pragma once

#include "platform/mosaic/item_record.h"
#include "platform/tables/table.h"

namespace vexa {

inline std::optional<ItemRecord> recordIn(const Table& catalog, const Row& row) {
    const auto* bytes = std::get_if<Blob>(&row.values.at(static_cast<size_t>(catalog.schema().findRaster())));
    if (!bytes) return {};
    ItemRecord record = ItemRecord::unpack(*bytes);
    record.findFrom(catalog.database().path());
    return record;
}

// "7 (beach_25)", as nobody knows an image by its id. Only the id if the catalog has no names.
inline std::string idAndName(const Table& catalog, int64_t image) {
    const std::string id = std::to_string(image);
    const int field = catalog.schema().find("Name");
    Row row;
    if (field < 0 || !catalog.rows({image}, "Name").readNext(row)) return id;
    return id + " (" + textOf(row.values.at(static_cast<size_t>(field))) + ")";
}

}  // namespace vexa

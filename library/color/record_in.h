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

}  // namespace vexa

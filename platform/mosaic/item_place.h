// The row of an image in a catalog. `catalog`, `table` and `id` are valid in any thread and process; `rows` is the open
// table, for the thread that opened it.
#pragma once

#include <vexa/ref.h>
#include <vexa/table.h>

#include "platform/mosaic/item_record.h"

namespace vexa {

struct ItemPlace {
    std::string catalog, table;  // the file and its table; empty when the table is in no file
    int64_t id = 0;
    Ref<ITable> rows;

    static ItemPlace of(IRow* row);
    // The first row that meets a condition (SQL). Raises E_FAIL when there is none.
    static ItemPlace find(const std::string& catalog, const std::string& condition);

    std::string path() const;                            // opens the image; empty for rows of other tables
    Ref<IRow> row();                                     // opens the catalog if needed
    ItemRecord record();                                 // as the row has it now
    void store(const ItemRecord& record, bool isMoved);  // `isMoved`: updates the footprint, too
};

}  // namespace vexa

// Where an image stands in a catalog: by names that other threads and processes understand, and by the table itself on the
// thread that has it open.
#pragma once

#include <vexa/ref.h>
#include <vexa/table.h>

#include "platform/mosaic/item_record.h"

namespace vexa {

struct ItemPlace {
    std::string catalog, table;  // the file, and its table; empty when the table is in no file
    int64_t id = 0;
    Ref<ITable> rows;

    static ItemPlace of(IRow* row);
    // The first row that a condition holds for. Raises E_FAIL when there is none.
    static ItemPlace find(const std::string& catalog, const std::string& condition);

    std::string path() const;                            // by which the image opens; none for rows of other tables
    Ref<IRow> row();                                     // opens the catalog when that is needed
    void store(const ItemRecord& record, bool isMoved);  // whose footprint then follows
};

}  // namespace vexa

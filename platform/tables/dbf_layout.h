// The layout of a dBASE file: a header with the columns, then records of a fixed size, whose cells are mostly text.
// Deleted records are only marked, so that the others keep their numbers.
#pragma once

#include "platform/tables/recoder.h"
#include "platform/tables/table.h"

namespace vexa {

struct DbfColumn {
    std::string name;  // UTF-8
    char type = 'C';
    int width = 0, decimals = 0;
    size_t start = 0;  // offset within a record

    Field field() const;
    std::string_view cell(std::string_view record) const { return record.substr(start, static_cast<size_t>(width)); }
    Value read(std::string_view record, const Recoder& toUtf8) const;
    // Formats a value for the column. Raises E_INVALIDARG when it doesn't fit, and E_FAIL for characters that the code
    // page lacks.
    std::string cellOf(const Value& value, const Recoder& fromUtf8) const;
    bool canBeWritten() const;  // false for memos and other types that refer to other files
    // The column width that an integer needs, at least the present one. Some programs make columns only as wide as
    // their widest value.
    int widthFor(const Value& value) const;
};

struct DbfLayout {
    static constexpr char deletedMark = '*';

    // Raises E_FAIL for a damaged header. `head` may also be the whole file.
    static DbfLayout of(const std::string& path, std::string_view head);
    bool sameColumns(const DbfLayout& other) const;  // compares names and types; widths may have grown
    size_t placeOf(size_t record) const { return headSize + record * width; }
    size_t recordsIn(size_t fileSize) const { return fileSize > headSize ? (fileSize - headSize) / width : 0; }

    std::vector<DbfColumn> columns;
    size_t headSize = 0, width = 0, count = 0;  // bytes of the header and of a record; number of records
    std::string codePage;
};

// Writes an integer in little-endian order.
void putNumber(std::string& bytes, size_t at, size_t value, size_t size);

}  // namespace vexa

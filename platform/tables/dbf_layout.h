// How a dBASE file is laid out: a head that tells its columns, then records of one size, whose cells are mostly texts.
// Records that were deleted stay with a mark, so that those behind keep their numbers.
#pragma once

#include "platform/tables/recoder.h"
#include "platform/tables/table.h"

namespace vexa {

struct DbfColumn {
    std::string name;  // UTF-8
    char type = 'C';
    int width = 0, decimals = 0;
    size_t start = 0;  // within a record

    Field field() const;
    std::string_view cell(std::string_view record) const { return record.substr(start, static_cast<size_t>(width)); }
    Value read(std::string_view record, const Recoder& toUtf8) const;
    // Fits the column. Raises E_INVALIDARG for a value that doesn't, and E_FAIL for letters that the code page lacks.
    std::string cellOf(const Value& value, const Recoder& fromUtf8) const;
    bool canBeWritten() const;  // memos and their like lead into other files
    // Other programs make columns of numbers as wide as their widest value. The width with room for this one, too, if it is whole.
    int widthFor(const Value& value) const;
};

struct DbfLayout {
    static constexpr char deleted = '*';

    // Raises E_FAIL when it is damaged. `head` may be the whole file.
    static DbfLayout of(const std::string& path, std::string_view head);
    bool sameColumns(const DbfLayout& other) const;  // whose widths may have grown
    size_t placeOf(size_t record) const { return headSize + record * width; }
    size_t recordsIn(size_t fileSize) const { return fileSize > headSize ? (fileSize - headSize) / width : 0; }

    std::vector<DbfColumn> columns;
    size_t headSize = 0, width = 0, count = 0;  // of the head and of a record in bytes; records
    std::string codePage;
    uint8_t mark = 0;  // of the code page, in the head
};

// Whole numbers in a head come with the lowest byte first.
void putNumber(std::string& bytes, size_t at, size_t value, size_t size);

}  // namespace vexa

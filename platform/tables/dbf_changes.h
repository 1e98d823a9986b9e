// What is changed in an open dBASE table goes into its file in place, cell by cell: all else keeps its bytes, and
// records keep their numbers, which shapefiles count on. The file is locked meanwhile, so that two who have it open see
// both their changes kept unless they are to one cell.
//
// Only a new field, a whole number with more digits than its column, or a text with letters that the file's code page lacks has
// the file written anew.
#pragma once

#include "platform/core/file_stamp.h"
#include "platform/tables/dbf_layout.h"

#include <map>
#include <set>

namespace vexa {

std::string readDbfBytes(const std::string& path);  // never in the midst of a change
void recodeDbf(const std::string& path);            // into UTF-8; all records keep their places

// For new files and new columns.
DbfColumn dbfColumnFor(const Field& field, std::string name);
void describeDbfColumn(std::string& head, size_t at, const DbfColumn& column, std::string_view writtenName);
void dateDbf(std::string& head);  // the day of the last change: today

class DbfChanges {
public:
    // `stamp` is the file's from before it was read.
    DbfChanges(std::string path, std::string bytes, DbfLayout layout, const FileStamp& stamp);
    // `rows` are those that were added, changed or removed in the table since the last time.
    void keep(const Table& table, const std::set<int64_t>& rows);
    // Refuses a new value that the file has no room for.
    void check(int64_t row, size_t field, const Value& value) const;
    // Brings the table to what others have made of the file.
    void renew(Table table);

private:
    struct Known {
        size_t record = 0;
        std::vector<Value> values;  // as the table and the file had them when they last met
        bool isDeleted = false;
    };
    struct Pieces;
    std::optional<Known> known(int64_t id) const;
    Pieces piecesFor(const Table& table, const std::set<int64_t>& rows, const DbfLayout& now, size_t count,
                     std::map<int64_t, std::optional<Known>>& after) const;

    const std::string path_;
    std::string bytes_;
    DbfLayout origin_;  // of bytes_
    DbfLayout layout_;
    std::map<int64_t, std::optional<Known>> met_;  // where they differ from bytes_; some have no record
    FileStamp stamp_;                              // when the table had all that the file has
};

}  // namespace vexa

// Writes changes of an open dBASE table to its file in place, cell by cell. All other bytes stay, and records keep
// their numbers, which shapefiles rely on. The file is locked meanwhile, so the changes of two processes are both kept
// unless they are to the same cell.
//
// The file is rewritten as a whole only for a new field, for an integer with more digits than its column, and for
// characters that the file's code page lacks.
#pragma once

#include "platform/core/file_stamp.h"
#include "platform/tables/dbf_layout.h"

#include <map>
#include <set>

namespace vexa {

std::string readDbfBytes(const std::string& path);  // waits while another process writes
// Converts the file to UTF-8; records keep their numbers. Refuses texts of an unknown code page: a wrong guess would
// garble them for good.
void recodeDbf(const std::string& path);

// The layout of the column for a field, in new files and for new fields.
DbfColumn dbfColumnFor(const Field& field, std::string name);
void describeDbfColumn(std::string& head, size_t offset, const DbfColumn& column, std::string_view writtenName);
void dateDbf(std::string& head);  // sets the date of the last change to today

class DbfChanges {
public:
    // `stamp` is the file's state before `bytes` were read.
    DbfChanges(std::string path, std::string bytes, DbfLayout layout, const FileStamp& stamp);
    // Writes rows to the file. `rows` are the ids of those added, changed or removed since the last call.
    void keep(const Table& table, const std::set<int64_t>& rows);
    // Raises when the file can't hold a new value.
    void check(int64_t row, size_t field, const Value& value) const;
    // Updates the table with changes that others have made to the file.
    void renew(Table table);

private:
    struct Known {
        size_t record = 0;
        std::vector<Value> values;  // the last values that were the same in the table and the file
        bool isDeleted = false;
    };
    struct Pieces;
    std::optional<Known> recordOf(int64_t id) const;
    Pieces piecesFor(const Table& table, const std::set<int64_t>& rows, const DbfLayout& fileLayout, size_t count,
                     std::map<int64_t, std::optional<Known>>& newRecords) const;

    const std::string path_;
    std::string bytes_;
    DbfLayout origin_;  // layout of bytes_
    DbfLayout layout_;
    std::map<int64_t, std::optional<Known>>
        syncedRecords_;  // rows that differ from bytes_; empty for ids without a record
    FileStamp stamp_;    // state of the file when the table last matched it
};

}  // namespace vexa

// A C++ wrapper of SQLite: statements are freed automatically, values are bound and read by type, and errors are raised
// with their text. A connection belongs to one thread at a time.
#pragma once

#include "platform/tables/database_file.h"
#include "platform/tables/spatial_index.h"
#include "platform/tables/value.h"

#include <sqlite3.h>

#include <array>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string_view>
#include <unordered_map>
#include <utility>

namespace vexa {

class Database;
class Transaction;

class Connection {
public:
    // `access` is the name of an SQLite VFS. null: the one that suits the file's disk.
    Connection(const std::string& path, int flags, const char* access = nullptr);
    ~Connection();
    Connection(const Connection&) = delete;
    Connection& operator=(const Connection&) = delete;

    void run(const std::string& sql, const std::vector<Value>& values = {});
    void runScript(const char* sql);  // for several statements, or for pragmas; takes no values
    int64_t lastId() const { return sqlite3_last_insert_rowid(handle_); }
    // Changes its value after each change and each rollback.
    int64_t changes() const { return sqlite3_total_changes64(handle_) + undone; }
    [[noreturn]] void complain() const;

    // Whether the path still leads to the opened file. SQLite would go on with a file that was removed or replaced:
    // changes would be lost, and reads would give old rows. The same holds for a file that another one was copied over,
    // and for a file in a read-only place that was opened as an unchanging one, once a program has written to it.
    bool isThere() const;
    // Call this before the database gets a log of its own. Returns false if it can't have one, as a foreign log remains.
    bool removeForeignLog() const { return file_.removeForeignLog(); }
    // Ends the log that the database may have. Returns false if the log stays, as it does while others have the file open.
    // Waits up to so many milliseconds for programs that lock the file. After `isClosing`, the connection must not write.
    bool endLog(int milliseconds, bool isClosing = false);
    void checkIsThere() const;  // raises when the file was removed or replaced

    static constexpr int patience = 30000;  // milliseconds to wait for another writer

    sqlite3* handle() const { return handle_; }
    const std::string path;
    std::vector<const Transaction*> transactions;  // running transactions, the outermost first
    // Writes rows of a table in memory to its file: those that were added, changed or removed since the last call.
    std::function<void(const Database&, const std::set<int64_t>& rows)> keep;
    std::function<void(const Database&)> renew;  // reads changes that others have made to the file
    // Raises for values that the file can't hold.
    std::function<void(int64_t row, size_t field, const Value& value)> check;
    Value checkedValue(int64_t row, size_t field, Value value) const {
        // `renew` is unset while it runs; its values come from the file and needn't be checked.
        if (check && renew) check(row, field, value);
        return value;
    }
    std::string keptTable;
    std::set<int64_t> changedRows;  // ids of changed rows; some changes may have been rolled back
    int64_t undone = 0;             // number of rollbacks
    int64_t savedChangeCount = 0;   // value of changes() at the last `keep`
    int64_t layouts = 0;            // changes its value whenever tables may have got other fields

    // Extents of rows that were inserted in a transaction, by spatial index. They are added to the index in bulk before
    // the next query.
    std::map<std::string, std::vector<IndexEntry>> pendingExtents;
    // A row is being inserted whose extent goes to `pendingExtents`; the index's triggers see an empty shape.
    bool holding = false;
    void settle();

    // Remembers the extent of new shapes in a table until it is written to the database's list of tables.
    void grow(const std::string& table, const Box2& box) {
        if (!box.isEmpty()) grown_[table].add(box);
    }
    void writeExtents();
    void forgetExtents() { grown_.clear(); }

    // Runs once before the first change, so that reading alone doesn't modify the file.
    std::function<void()> beforeWriting;
    void prepareToWrite() {
        if (const auto prepare = std::exchange(beforeWriting, {})) prepare();
    }

private:
    friend class Statement;
    bool isReadableWithoutLog();  // on a disk where logs don't work; ends the log that the file may have
    sqlite3* handle_ = nullptr;
    mutable DatabaseFile file_;
    std::optional<std::array<FileStamp, 3>> unchanging_;  // the state of a file that SQLite takes for unchanging
    bool isUsedElsewhere_ = false;  // by a program on another machine whose log can't be used here
    std::map<std::string, Box2> grown_;
    std::unordered_map<std::string, sqlite3_stmt*> reusableStatements_;  // prepared statements for reuse
};

class Statement {
public:
    Statement(Connection& connection, const std::string& sql);
    Statement(Connection& connection, const std::string& sql, const std::vector<Value>& values);
    ~Statement();
    Statement(const Statement&) = delete;
    Statement& operator=(const Statement&) = delete;

    void bind(int place, const Value& value);  // places count from 1
    bool step();                               // false at the end
    void restart();
    Value value(int column) const;
    std::span<const uint8_t> bytes(int column) const;  // valid until the next row
    int64_t integer(int column) const { return sqlite3_column_int64(statement_, column); }
    double number(int column) const {
        const double number = sqlite3_column_double(statement_, column);
        return number == 0 && sqlite3_column_type(statement_, column) == SQLITE_NULL ? NAN : number;
    }
    std::string text(int column) const { return textOf(value(column)); }

private:
    Connection& connection_;
    std::string sql_;
    sqlite3_stmt* statement_ = nullptr;
};

std::string idList(std::span<const int64_t> ids);  // a JSON array, for json_each
std::string quotedName(std::string_view name);     // as an SQL identifier, with any characters escaped

}  // namespace vexa

// SQLite as the tables use it: statements that free themselves, values bound and read by type, errors raised with their
// text. A connection belongs to one thread at a time.
#pragma once

#include "platform/tables/spatial_index.h"
#include "platform/tables/value.h"

#include <sqlite3.h>

#include <functional>
#include <map>
#include <memory>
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
    Connection(const std::string& path, int flags, const char* access = nullptr);  // one of SQLite's own
    ~Connection();
    Connection(const Connection&) = delete;
    Connection& operator=(const Connection&) = delete;

    void run(const std::string& sql, const std::vector<Value>& values = {});
    void runScript(const char* sql);  // several statements, or such as act when they are read; without values
    int64_t lastId() const { return sqlite3_last_insert_rowid(handle_); }
    int64_t changes() const { return sqlite3_total_changes64(handle_) + undone; }  // another number after each
    [[noreturn]] void complain() const;

    // Whether the file is still the one that was opened. One that was removed or made anew can be read and written for ever
    // without a word: nobody would see what is written, and old rows would pass for those of now.
    bool isThere() const;
    void checkIsThere() const;  // raises when it isn't

    static constexpr int patience = 30000;  // milliseconds to wait for another writer

    sqlite3* handle() const { return handle_; }
    const std::string path;
    std::vector<const Transaction*> transactions;  // that run now, each inside the one before
    // Of a table in memory: writes the rows that have come, changed or gone since the last time to where they belong.
    std::function<void(const Database&, const std::set<int64_t>& rows)> keep;
    std::function<void(const Database&)> renew;  // brings it to what others have written there
    std::function<void(int64_t row, size_t field, const Value& value)> check;  // refuses what can't be written there
    Value checked(int64_t row, size_t field, Value value) const {
        if (check && renew) check(row, field, value);  // while `renew` works it isn't here, and what it brings fits
        return value;
    }
    std::string keptTable;
    std::set<int64_t> touched;  // those rows; some may have been taken back
    int64_t undone = 0;         // transactions that were taken back
    int64_t kept = 0;           // changes() when it was last written
    int64_t layouts = 0;        // another number whenever tables may have other fields than before

    // The extents of rows that were inserted in a transaction, by their index. It gets them together, before anything
    // else is asked of the database.
    std::map<std::string, std::vector<IndexEntry>> held;
    bool holding = false;  // a row is inserted whose extent will be held: triggers take its shape for empty
    void settle();

    // How far the shapes reach that came into a table, until the database's own list of tables tells it.
    void grow(const std::string& table, const Box2& box) {
        if (!box.isEmpty()) grown_[table].add(box);
    }
    void tellExtents();
    void forgetExtents() { grown_.clear(); }

    // What is done before the first change, when there is anything to do: who only reads leaves the file alone.
    std::function<void()> beforeWriting;
    void prepareToWrite() {
        if (const auto prepare = std::exchange(beforeWriting, {})) prepare();
    }

private:
    friend class Statement;
    sqlite3* handle_ = nullptr;
    uint64_t device_ = 0, number_ = 0;  // of the file
    std::map<std::string, Box2> grown_;
    std::unordered_map<std::string, sqlite3_stmt*> idle_;  // prepared before and free now
};

class Statement {
public:
    Statement(Connection& connection, const std::string& sql);
    Statement(Connection& connection, const std::string& sql, const std::vector<Value>& values);
    ~Statement();
    Statement(const Statement&) = delete;
    Statement& operator=(const Statement&) = delete;

    void bind(int place, const Value& value);  // from 1 on
    bool next();                               // false at the end
    void restart();
    Value value(int column) const;
    std::span<const uint8_t> bytes(int column) const;  // until the next row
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

std::string idList(std::span<const int64_t> ids);  // as a value for json_each
std::string quotedName(std::string_view name);     // as SQL has it, whatever the name holds

}  // namespace vexa

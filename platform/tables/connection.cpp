#include "platform/tables/connection.h"

#include "platform/com/error.h"
#include "platform/core/draft.h"
#include "platform/core/file_stamp.h"
#include "platform/tables/database_locks.h"
#include "platform/tables/file_access.h"
#include "platform/tables/gpkg_shape.h"
#include "platform/tables/patience.h"

#include <cerrno>
#include <cstring>
#include <filesystem>
#include <fstream>

namespace vexa {
namespace {

// Turns off SQLite's memory statistics, which are counted under one lock for all threads: eight threads would take ten
// times as long to fill their tables. This can only be set for the whole process. Debian's SQLite has no separate
// memory for connections, and a copy of our own would break the locks on files that GDAL has open, too. docs/limits.md
// tells hosts how to keep the statistics.
[[maybe_unused]] const int isUncounted = sqlite3_config(SQLITE_CONFIG_MEMSTATUS, 0);

constexpr size_t idleStatements = 100, longestIdle = 4000;

// SQL functions for the triggers of a GeoPackage's spatial index; every program that writes to such a table must
// provide them.
enum Side { xMin, xMax, yMin, yMax, isEmpty };
template<Side side> void extentFunction(sqlite3_context* context, int, sqlite3_value** arguments) {
    if (side == isEmpty && static_cast<const Connection*>(sqlite3_user_data(context))->holding)
        return sqlite3_result_int(context, 1);
    const auto* bytes = static_cast<const uint8_t*>(sqlite3_value_blob(arguments[0]));
    if (!bytes) return sqlite3_result_null(context);
    try {
        const Box2 box = packedExtent({bytes, static_cast<size_t>(sqlite3_value_bytes(arguments[0]))});
        if (side == isEmpty) sqlite3_result_int(context, box.isEmpty());
        else if (box.isEmpty()) sqlite3_result_null(context);
        else
            sqlite3_result_double(context, side == xMin   ? box.xMin
                                           : side == xMax ? box.xMax
                                           : side == yMin ? box.yMin
                                                          : box.yMax);
    } catch (const std::exception& problem) {
        sqlite3_result_error(context, problem.what(), -1);
    }
}

// A journal of a transaction over several databases names a master journal, which SQLite deletes when it rolls back. We
// never write such journals. One that comes with a foreign database could name any file, and so have it deleted.
void refuseCommonJournal(const std::string& path) {
    constexpr std::string_view mark = "\xD9\xD5\x05\xF9\x20\xA1\x63\xD7";
    std::error_code none;
    std::ifstream journal(std::filesystem::weakly_canonical(path, none).string() + "-journal", std::ios::binary);
    std::string end(mark.size(), '\0');
    if (journal.seekg(-static_cast<std::streamoff>(mark.size()), std::ios::end).read(end.data(), end.size()) &&
        end == mark)
        fail(E_FAIL,
             path + " can't be opened: " + path + "-journal belongs to several databases, and may harm others.");
}

// The stamps of a file and of its logs. SQLite leaves empty logs beside files that are only read, so they don't count.
std::array<FileStamp, 3> stateOf(const std::string& path) {
    std::error_code none;
    const std::string file = std::filesystem::weakly_canonical(path, none).string();
    std::array<FileStamp, 3> all{stampOf(file), stampOf(file + "-wal"), stampOf(file + "-journal")};
    for (FileStamp& one : all)
        if (one.size == 0) one = {};
    return all;
}
bool hasLog(const std::string& path) {
    const auto [file, log, journal] = stateOf(path);
    return log.size > 0 || journal.size > 0;
}

// The path as an SQLite URI that makes the file count as unchanging: it is read without locks or a log beside it.
std::string unchangingFile(const std::string& path) {
    std::string uri = "file://";
    for (const char c : path) c == '%' ? uri += "%25" : c == '?' ? uri += "%3f" : c == '#' ? uri += "%23" : uri += c;
    return uri + "?immutable=1";
}

// `name` is the path, or a URI that leads to it.
sqlite3* openDatabase(const std::string& path, const std::string& name, int flags, const char* access) {
    sqlite3* database = nullptr;
    if (sqlite3_open_v2(name.c_str(), &database, flags | SQLITE_OPEN_NOMUTEX, access) != SQLITE_OK) {
        const std::string reason = database ? sqlite3_errmsg(database) : "no memory";
        sqlite3_close(database);
        fail(STG_E_FILENOTFOUND, path + " can't be opened: " + reason + ".");
    }
    sqlite3_extended_result_codes(database, 1);
    waitForWriters(database);
    return database;
}

// SQLite also opens a file only for reading when nobody may write to it.
bool isReadOnly(sqlite3* database) { return sqlite3_db_readonly(database, "main") == 1; }

int firstAnswer(sqlite3* database) {
    return sqlite3_exec(database, "SELECT 1 FROM sqlite_master", nullptr, nullptr, nullptr) & 0xFF;
}
bool isRefusal(int answer) { return answer == SQLITE_READONLY || answer == SQLITE_CANTOPEN; }

// An incomplete transaction of a killed writer must be rolled back before the file can be read, which a read-only
// connection can't do.
void rollBackForReaders(const std::string& path) {
    try {
        Connection(path, SQLITE_OPEN_READWRITE).runScript("SELECT 1 FROM sqlite_master");
    } catch (const Failure&) {}  // the first query reports the reason
}

// What `ask` answers, also if a writer was killed since the connection was opened.
template<class Call> int answerAfterRollback(const std::string& path, const Call& ask) {
    const int answer = ask();
    if (answer != SQLITE_READONLY_ROLLBACK) return answer;
    rollBackForReaders(path);
    return ask();
}

// Whether SQLite can read a file on a disk where logs work. False if the file needs one that SQLite can't create.
bool isReadable(sqlite3* database, const std::string& path, int flags) {
    if (!isReadOnly(database)) return true;
    int answer = firstAnswer(database);
    if (answer == SQLITE_READONLY && flags & SQLITE_OPEN_READONLY) {
        rollBackForReaders(path);
        answer = firstAnswer(database);
    }
    return !isRefusal(answer) || hasLog(path);
}

void setUp(sqlite3* database, const std::string& path, bool isOnlyRead) {
    sqlite3_db_config(database, SQLITE_DBCONFIG_DEFENSIVE, 1, nullptr);  // files may come from untrusted sources
    if (isOnlyRead) sqlite3_exec(database, "PRAGMA query_only = ON", nullptr, nullptr, nullptr);
    sqlite3_exec(database, "PRAGMA cache_size = -65536", nullptr, nullptr, nullptr);  // 64 MB instead of 2
    // In a database that is still being made, what nested transactions need for a rollback is small and stays in memory.
    // Otherwise none could be made while the temporary folder is full.
    if (withoutDrafts(path) != path) sqlite3_exec(database, "PRAGMA temp_store = MEMORY", nullptr, nullptr, nullptr);
}

void addExtentFunctions(sqlite3* database, Connection* connection) {
    const auto add = [&](const char* name, auto function) {
        sqlite3_create_function(database, name, 1, SQLITE_UTF8 | SQLITE_DETERMINISTIC | SQLITE_INNOCUOUS, connection,
                                function, nullptr, nullptr);
    };
    add("ST_MinX", &extentFunction<xMin>);
    add("ST_MaxX", &extentFunction<xMax>);
    add("ST_MinY", &extentFunction<yMin>);
    add("ST_MaxY", &extentFunction<yMax>);
    add("ST_IsEmpty", &extentFunction<isEmpty>);
}

}  // namespace

Connection::Connection(const std::string& path, int flags, const char* access)
    : path(path == ":memory:" ? path : std::filesystem::absolute(path).string()) {  // the working folder may change
    refuseCommonJournal(path);
    keepDatabaseLocks();
    const bool canHaveLog = access || !(access = accessTo(this->path));
    // Without a log, a transaction that a killed writer left incomplete must be rolled back before the next query. SQLite
    // does that only where it may write.
    const bool isOnlyRead = !canHaveLog && flags & SQLITE_OPEN_READONLY;
    if (isOnlyRead) flags = SQLITE_OPEN_READWRITE;

    handle_ = openDatabase(path, path, flags, access);
    file_ = DatabaseFile(handle_, this->path);
    if (!file_.removeForeignLog() || !(canHaveLog ? isReadable(handle_, path, flags) : isReadableWithoutLog())) {
        // A file that was copied while a program had it open may still ask for a write-ahead log. SQLite would create one
        // beside it, which fails in a read-only place. Without a log, the file has all rows. The latest ones are missing
        // while another machine uses a log.
        sqlite3_close(handle_);
        handle_ = openDatabase(path, unchangingFile(this->path), flags | SQLITE_OPEN_URI, access);
        file_ = DatabaseFile(handle_, this->path);
        unchanging_ = stateOf(this->path);
    }
    setUp(handle_, path, isOnlyRead);
    addExtentFunctions(handle_, this);
}

bool Connection::isReadableWithoutLog() {
    int answer = firstAnswer(handle_);
    if (answer != SQLITE_CANTOPEN) return answer != SQLITE_READONLY || hasLog(path);
    // The file asks for a log.
    if (isReadOnly(handle_)) return false;
    endLog(500);
    answer = firstAnswer(handle_);
    isUsedElsewhere_ = answer == SQLITE_CANTOPEN;
    return !isRefusal(answer);
}

// Usually, SQLite gives its lock back before it notes in the file that the log has ended. Whoever opened the file in
// between would start a new log, whose rows would be lost. In exclusive mode, it keeps the lock until the next read in
// normal mode.
bool Connection::endLog(int milliseconds, bool isClosing) {
    const auto succeeds = [&](const char* sql) {
        return sqlite3_exec(handle_, sql, nullptr, nullptr, nullptr) == SQLITE_OK;
    };
    sqlite3_busy_timeout(handle_, milliseconds);
    // The first read opens the log in normal mode, as SQLite would wait for all others to close the file otherwise. The
    // note only changes a few bytes at the start of the file, which is valid with any of them, so a closing connection needs
    // no journal on the disk. Others do: if the note can't be written, they go on with the same kind of journal, and a kill
    // during later changes would damage the file. In exclusive mode, DELETE would leave a journal behind.
    const bool hasEnded = firstAnswer(handle_) != SQLITE_BUSY && succeeds("PRAGMA locking_mode = EXCLUSIVE") &&
                          succeeds(isClosing ? "PRAGMA journal_mode = MEMORY" : "PRAGMA journal_mode = TRUNCATE") &&
                          succeeds("PRAGMA locking_mode = NORMAL; PRAGMA journal_mode = DELETE");
    sqlite3_busy_timeout(handle_, 0);
    succeeds("PRAGMA locking_mode = NORMAL; SELECT 1 FROM sqlite_master");
    waitForWriters(handle_);
    return hasEnded;
}

Connection::~Connection() {
    for (const auto& [sql, statement] : reusableStatements_) sqlite3_finalize(statement);
    // Otherwise the last one out writes the log into the file, and removes the log that has this name now.
    if (!isThere()) sqlite3_db_config(handle_, SQLITE_DBCONFIG_NO_CKPT_ON_CLOSE, 1, nullptr);
    sqlite3_close_v2(handle_);
}

bool Connection::isThere() const { return unchanging_ ? stateOf(path) == *unchanging_ : file_.isThere(); }
void Connection::checkIsThere() const {
    if (!isThere())
        fail(E_FAIL, "The database " + withoutDrafts(path) + " was removed or replaced since it was opened.");
}

void Connection::complain() const {
    const int code = sqlite3_extended_errcode(handle_);
    const int kind = code & 0xFF, reason = kind == SQLITE_IOERR ? sqlite3_system_errno(handle_) : 0;
    const bool isFull = kind == SQLITE_FULL || reason == ENOSPC || reason == EFBIG || reason == EDQUOT;
    const HRESULT result = isFull                                           ? STG_E_MEDIUMFULL
                           : kind == SQLITE_READONLY || kind == SQLITE_PERM ? STG_E_ACCESSDENIED
                                                                            : E_FAIL;
    // SQLite doesn't tell which disk it is: large changes also need room for temporary files.
    const std::string answer = kind == SQLITE_FULL ? "its disk, or the one of temporary files (TMPDIR), is full"
                               : kind == SQLITE_READONLY && isUsedElsewhere_
                                   ? "another program has it open, with a log that only works on one machine"
                               : reason ? std::strerror(reason)
                                        : sqlite3_errmsg(handle_);
    fail(result, "The database " + withoutDrafts(path) + " answers: " + answer + ".");
}

void Connection::run(const std::string& sql, const std::vector<Value>& values) {
    Statement statement(*this, sql, values);
    while (statement.step()) {}
}
void Connection::runScript(const char* sql) {
    settle();
    if (sqlite3_exec(handle_, sql, nullptr, nullptr, nullptr) != SQLITE_OK) complain();
}

void Connection::settle() {
    if (pendingExtents.empty()) return;
    std::map<std::string, std::vector<IndexEntry>> extents;
    extents.swap(pendingExtents);
    if (sqlite3_get_autocommit(handle_)) return;  // the database has rolled the rows back by itself
    run("SAVEPOINT extents");
    try {
        for (const auto& [index, entries] : extents) addToIndex(*this, index, entries);
    } catch (...) {
        sqlite3_exec(handle_, "ROLLBACK TO extents; RELEASE extents", nullptr, nullptr, nullptr);
        pendingExtents.swap(extents);
        throw;
    }
    run("RELEASE extents");
}

void Connection::writeExtents() {
    for (const auto& [table, box] : std::exchange(grown_, {}))
        run("UPDATE gpkg_contents SET min_x = min(ifnull(min_x, ?2), ?2), min_y = min(ifnull(min_y, ?3), ?3), "
            "max_x = max(ifnull(max_x, ?4), ?4), max_y = max(ifnull(max_y, ?5), ?5), "
            "last_change = strftime('%Y-%m-%dT%H:%M:%fZ', 'now') WHERE table_name = ?1",
            {table, box.xMin, box.yMin, box.xMax, box.yMax});
}

Statement::Statement(Connection& connection, const std::string& sql) : connection_(connection), sql_(sql) {
    if (!connection.holding) connection.settle();
    if (const auto found = connection.reusableStatements_.find(sql); found != connection.reusableStatements_.end()) {
        statement_ = found->second;
        connection.reusableStatements_.erase(found);
    } else {
        const auto prepare = [&] {  // this reads the file if the statement uses a spatial index
            return sqlite3_prepare_v2(connection.handle_, sql.c_str(), static_cast<int>(sql.size()) + 1, &statement_,
                                      nullptr);
        };
        if (answerAfterRollback(connection.path, prepare) != SQLITE_OK) connection.complain();
    }
    if (connection.beforeWriting && !sqlite3_stmt_readonly(statement_)) connection.prepareToWrite();
}
Statement::Statement(Connection& connection, const std::string& sql, const std::vector<Value>& values)
    : Statement(connection, sql) {
    for (size_t i = 0; i < values.size(); ++i) bind(static_cast<int>(i) + 1, values[i]);
}

Statement::~Statement() {
    sqlite3_reset(statement_);
    sqlite3_clear_bindings(statement_);
    auto& statements = connection_.reusableStatements_;
    // Many different statements were cached: start anew, as those in use are soon prepared again.
    if (statements.size() >= idleStatements) {
        for (const auto& [sql, statement] : statements) sqlite3_finalize(statement);
        statements.clear();
    }
    if (sql_.size() > longestIdle || !statements.emplace(sql_, statement_).second) sqlite3_finalize(statement_);
}

void Statement::bind(int place, const Value& value) {
    int result = SQLITE_OK;
    if (const auto* whole = std::get_if<int64_t>(&value)) result = sqlite3_bind_int64(statement_, place, *whole);
    else if (const auto* real = std::get_if<double>(&value)) result = sqlite3_bind_double(statement_, place, *real);
    else if (const auto* text = std::get_if<std::string>(&value))
        result = sqlite3_bind_text64(statement_, place, text->data(), text->size(), SQLITE_TRANSIENT, SQLITE_UTF8);
    else if (const auto* blob = std::get_if<Blob>(&value))
        result = blob->empty() ? sqlite3_bind_zeroblob(statement_, place, 0)
                               : sqlite3_bind_blob64(statement_, place, blob->data(), blob->size(), SQLITE_TRANSIENT);
    else result = sqlite3_bind_null(statement_, place);
    if (result != SQLITE_OK) connection_.complain();
}

bool Statement::step() {
    const int result = answerAfterRollback(connection_.path, [&] { return sqlite3_step(statement_); });
    if (result == SQLITE_ROW) return true;
    if (result != SQLITE_DONE) connection_.complain();
    return false;
}
void Statement::restart() { sqlite3_reset(statement_); }

Value Statement::value(int column) const {
    switch (sqlite3_column_type(statement_, column)) {
        case SQLITE_INTEGER: return sqlite3_column_int64(statement_, column);
        case SQLITE_FLOAT: return sqlite3_column_double(statement_, column);
        case SQLITE_TEXT: {
            const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(statement_, column));
            return std::string(text, static_cast<size_t>(sqlite3_column_bytes(statement_, column)));
        }
        case SQLITE_BLOB: {
            const std::span<const uint8_t> all = bytes(column);
            return Blob(all.begin(), all.end());
        }
        default: return {};
    }
}

std::span<const uint8_t> Statement::bytes(int column) const {
    const auto* first = static_cast<const uint8_t*>(sqlite3_column_blob(statement_, column));
    return {first, static_cast<size_t>(sqlite3_column_bytes(statement_, column))};
}

std::string idList(std::span<const int64_t> ids) {
    std::string list = "[";
    for (const int64_t id : ids) list.append(list.size() > 1 ? "," : "").append(std::to_string(id));
    return list + ']';
}

std::string quotedName(std::string_view name) {
    std::string quoted = "\"";
    for (const char c : name) quoted.append(c == '"' ? 2 : 1, c);
    return quoted + '"';
}

}  // namespace vexa

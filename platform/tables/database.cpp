#include "platform/com/error.h"
#include "platform/com/text.h"
#include "platform/com/thread_value.h"
#include "platform/core/file.h"
#include "platform/core/shared_folder.h"
#include "platform/tables/gpkg.h"
#include "platform/tables/patience.h"
#include "platform/tables/remove_database.h"

#include <algorithm>
#include <fcntl.h>
#include <filesystem>
#include <map>
#include <unistd.h>

namespace vexa {
namespace {

// Uses a write-ahead log (WAL): readers can go on during a write, and a killed writer leaves either the old state or
// the new. The last connection to close returns the file to the plain journal mode, in which it can also be read from
// read-only disks. The log only works on one machine, so databases that several machines use stay in the plain mode, and
// their readers wait for writers. On network drives, file_access.h sees to that.
std::shared_ptr<Connection> writableFile(const std::string& path, int flags) {
    const auto isChanged = std::make_shared<bool>(false);
    std::shared_ptr<Connection> connection(new Connection(path, flags), [isChanged](Connection* closingConnection) {
        if (*isChanged && closingConnection->isThere()) {
            sqlite3* const handle = closingConnection->handle();
            sqlite3_busy_timeout(handle, 0);
            try {
                closingConnection->writeExtents();
            } catch (const Failure&) {}  // another connection is writing; the extents follow with the next change
            // While others have the file open, the log has to stay. The changes are written to the file itself, so that
            // copies of it are complete.
            if (!closingConnection->endLog(0, true)) {
                sqlite3_busy_timeout(handle, 100);  // milliseconds to wait for readers
                sqlite3_wal_checkpoint_v2(handle, nullptr, SQLITE_CHECKPOINT_TRUNCATE, nullptr, nullptr);
            }
        }
        delete closingConnection;
    });
    connection->beforeWriting = [isChanged, file = connection.get()] {
        sqlite3* const handle = file->handle();
        *isChanged = true;
        const bool canHaveLog = file->removeForeignLog() && !sharesWithMachines();
        constexpr int patience = 1000;  // other programs that are reading may prevent the change of mode
        if (canHaveLog) {
            sqlite3_busy_timeout(handle, patience);
            sqlite3_exec(handle, "PRAGMA journal_mode = WAL", nullptr, nullptr, nullptr);
            waitForWriters(handle);
        } else file->endLog(patience);
        sqlite3_exec(handle, "PRAGMA synchronous = NORMAL", nullptr, nullptr, nullptr);
    };
    return connection;
}

// The connection that this thread has opened last to a file.
std::weak_ptr<Connection>& connectionOfThread(const std::string& path, bool canWrite) {
    // The key includes the process id, because a forked child must not use its parent's connections.
    static thread_local ThreadValue<std::map<std::pair<std::string, pid_t>, std::weak_ptr<Connection>>> ofHere;
    auto& open = *ofHere;
    // weakly_canonical leaves relative paths of missing files as they are, so the path is made absolute first.
    std::error_code none;  // for an empty path, which stays empty and fails later
    const std::string real = std::filesystem::weakly_canonical(std::filesystem::absolute(path, none)).string();
    std::erase_if(open, [](const auto& one) { return one.second.expired(); });
    return open[{real + (canWrite ? "" : "?"), getpid()}];
}

}  // namespace

Database Database::open(const std::string& path, Mode mode) {
    if (mode != create && !fileExists(path)) fail(STG_E_FILENOTFOUND, "There is no database " + path + ".");
    // Creates the file here with the usual mode, as SQLite wouldn't let the group write, whatever the user's umask
    // allows.
    const int newFile = mode == create ? ::open(path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0666) : -1;
    if (newFile >= 0) ::close(newFile);
    try {
        Database base;
        if (mode == read) {
            base.connection_ = std::make_shared<Connection>(path, SQLITE_OPEN_READONLY);
        } else {
            base.connection_ = writableFile(path, SQLITE_OPEN_READWRITE | (mode == create ? SQLITE_OPEN_CREATE : 0));
        }
        if (mode == create && !isPackage(*base.connection_)) {
            Transaction all(base);
            makePackage(*base.connection_);
            all.commit();
            base.flush();  // writes the header to the file itself, so that it is recognised as a GeoPackage
        }
        return base;
    } catch (...) {
        // On a full disk, an empty file would remain that can't be opened, so it is removed.
        if (newFile >= 0 && !isOne(path)) removeDatabase(path);
        throw;
    }
}

Database Database::inMemory() {
    Database base;
    base.connection_ = std::make_shared<Connection>(":memory:", SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE);
    makePackage(*base.connection_);
    return base;
}

Database Database::ofThread(const std::string& path, Mode mode) {
    Database base;
    base.connection_ = connectionOfThread(path, mode != read).lock();
    if (base.connection_ && base.connection_->isThere()) return base;
    base = Database::open(path, mode);
    connectionOfThread(path, mode != read) = base.connection_;
    return base;
}

bool Database::isOne(const std::string& path) {
    constexpr int64_t mark = 0x47504B47;  // "GPKG"
    if (!fileExists(path)) return false;
    try {
        // A new connection takes longer than most queries.
        std::shared_ptr<Connection> file = connectionOfThread(path, true).lock();
        if (!file || !file->isThere()) file = std::make_shared<Connection>(path, SQLITE_OPEN_READONLY);
        Statement id(*file, "PRAGMA application_id");
        return id.step() && id.integer(0) == mark;
    } catch (const Failure&) {
        return false;
    }
}

bool Database::copyWithJournal(const std::string& from, const std::string& to) {
    if (!fileExists(from + "-wal") || !isOne(from)) return false;
    Connection source(from, SQLITE_OPEN_READONLY);
    // Without SQLite's locks, as the target is a draft, which is locked already.
    Connection target(to, SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE, "unix-none");
    sqlite3_backup* const copy = sqlite3_backup_init(target.handle(), "main", source.handle(), "main");
    if (!copy) target.complain();
    sqlite3_backup_step(copy, -1);
    if (sqlite3_backup_finish(copy) != SQLITE_OK) target.complain();
    return true;
}

const std::string& Database::path() const { return connection_->path; }

void Database::flush() {
    keep();
    if (!connection_->transactions.empty()) return;
    connection_->writeExtents();
    const auto checkpoint = [&] {
        return sqlite3_wal_checkpoint_v2(connection_->handle(), nullptr, SQLITE_CHECKPOINT_PASSIVE, nullptr, nullptr);
    };
    int result = checkpoint();
    // SQLite doesn't wait by itself while another process runs a checkpoint.
    for (int waited = 0; result == SQLITE_BUSY && waited < Connection::patience; waited += 5) {
        sqlite3_sleep(5);
        result = checkpoint();
    }
    if (result != SQLITE_OK) connection_->complain();
}
void Database::keepBy(std::function<void(const Database&, const std::set<int64_t>&)> write,
                      std::function<void(const Database&)> renew,
                      std::function<void(int64_t, size_t, const Value&)> check) {
    connection_->keep = std::move(write);
    connection_->renew = std::move(renew);
    connection_->check = std::move(check);
    connection_->keptTable = tables().front();
    sqlite3_update_hook(
        connection_->handle(),
        [](void* self, int, const char*, const char* table, sqlite3_int64 row) {
            auto& connection = *static_cast<Connection*>(self);
            // The hook is also called for metadata and index tables, whose changes don't count.
            if (connection.keptTable == table) connection.changedRows.insert(row);
        },
        connection_.get());
    connection_->savedChangeCount = connection_->changes();
}
void Database::keep() {
    if (!connection_->keep || !connection_->transactions.empty() ||
        connection_->savedChangeCount == connection_->changes())
        return;
    connection_->keep(*this, connection_->changedRows);
    connection_->changedRows.clear();
    connection_->savedChangeCount = connection_->changes();
}

bool Database::isThere() const { return connection_->isThere(); }

void Database::renew() const {
    if (connection_->transactions.empty()) connection_->checkIsThere();
    if (!connection_->renew || !connection_->transactions.empty() ||
        connection_->savedChangeCount != connection_->changes())
        return;
    std::function<void(const Database&)> renewal;
    renewal.swap(connection_->renew);  // unset while it runs, since it queries the table, which would call it again
    try {
        renewal(*this);
    } catch (...) {
        renewal.swap(connection_->renew);
        throw;
    }
    renewal.swap(connection_->renew);
    connection_->changedRows.clear();
    connection_->savedChangeCount = connection_->changes();
}

std::vector<std::string> Database::tables() const {
    connection_->checkIsThere();
    std::vector<std::string> names;
    for (Statement all(
             *connection_,
             "SELECT table_name FROM gpkg_contents WHERE data_type IN ('features', 'attributes') ORDER BY table_name");
         all.step();)
        names.push_back(all.text(0));
    return names;
}

bool Database::has(std::string_view table) const {
    const std::vector<std::string> all = tables();
    return std::any_of(all.begin(), all.end(), [&](const std::string& name) { return equalNoCase(name, table); });
}

Table Database::table(std::string_view name) const {
    for (const std::string& known : tables())
        if (equalNoCase(known, name)) {
            Table table;
            table.connection_ = connection_;
            table.name_ = known;
            table.refresh();
            return table;
        }
    fail(E_FAIL, "There is no table " + std::string(name) + " in " + path() + ".");
}

Table Database::createTable(const std::string& name, const TableSchema& schema) {
    const auto begins = [&](std::string_view word) {
        return equalNoCase(std::string_view(name).substr(0, word.size()), word);
    };
    if (name.empty() || name.size() > 200 || begins("gpkg_") || begins("sqlite_") || begins("rtree_"))
        fail(E_INVALIDARG, "A table can't be called \"" + name + "\".");
    if (has(name)) fail(E_INVALIDARG, "There is a table " + name + " already.");
    Transaction all(*this);
    createPackageTable(*connection_, name, schema);
    all.commit();
    return table(name);
}

void Database::dropTable(const std::string& name) {
    const Table old = table(name);
    Transaction all(*this);
    dropPackageTable(*connection_, old.name(), old.schema());
    all.commit();
}

Transaction::Transaction(const Database& database) : connection_(database.connection_) {
    const size_t level = connection_->transactions.size();
    if (level == 0) {
        database.renew();
        connection_->prepareToWrite();
        connection_->writeExtents();  // of earlier changes, which a rollback of this transaction would otherwise undo
        connection_->runScript("PRAGMA synchronous = FULL; BEGIN IMMEDIATE");
    } else connection_->run("SAVEPOINT part" + std::to_string(level));
    connection_->transactions.push_back(this);
}

void Transaction::commit() {
    auto& running = connection_->transactions;
    if (running.empty() || running.back() != this)
        fail(E_UNEXPECTED, "The transaction has ended, or one inside it still runs.");
    const size_t level = running.size() - 1;
    if (level == 0) {
        connection_->checkIsThere();
        connection_->writeExtents();
        connection_->runScript("COMMIT; PRAGMA synchronous = NORMAL");
    } else connection_->run("RELEASE part" + std::to_string(level));
    running.pop_back();
}

Transaction::~Transaction() {
    auto& running = connection_->transactions;
    const auto place = std::find(running.begin(), running.end(), this);
    if (place == running.end()) return;  // committed, or rolled back with the outer transaction
    const std::string part = "part" + std::to_string(place - running.begin());
    const bool isOutermost = place == running.begin();
    running.erase(place, running.end());
    if (isOutermost) connection_->forgetExtents();
    connection_->pendingExtents.clear();  // those of the outer transaction were written when this one began
    ++connection_->undone;
    ++connection_->layouts;
    // After some errors, such as a full disk, the database has rolled back by itself. This statement then fails without
    // harm.
    const std::string sql =
        isOutermost ? "ROLLBACK; PRAGMA synchronous = NORMAL" : "ROLLBACK TO " + part + "; RELEASE " + part;
    sqlite3_exec(connection_->handle(), sql.c_str(), nullptr, nullptr, nullptr);
}

}  // namespace vexa

#include "platform/tables/database_file.h"

#include <algorithm>
#include <string_view>
#include <unistd.h>
#include <utility>

namespace vexa {
namespace {

// The lock by which SQLite's connections keep each other off a file. At the end, the connection has the same lock as
// before.
class Lock {
public:
    explicit Lock(sqlite3_file* file) : file_(file) {
        file_->pMethods->xFileControl(file_, SQLITE_FCNTL_LOCKSTATE, &levelBefore_);
    }
    ~Lock() { file_->pMethods->xUnlock(file_, levelBefore_); }
    Lock(const Lock&) = delete;
    Lock& operator=(const Lock&) = delete;

    bool wasHeld() const { return levelBefore_ != SQLITE_LOCK_NONE; }
    bool reach(int level, int patience = 0) {
        int result = file_->pMethods->xLock(file_, level);
        for (int waited = 0; result == SQLITE_BUSY && waited < patience; waited += 5) {
            sqlite3_sleep(5);
            result = file_->pMethods->xLock(file_, level);
        }
        return result == SQLITE_OK;
    }

private:
    sqlite3_file* const file_;
    int levelBefore_ = SQLITE_LOCK_NONE;
};

// The header says whether the database has a log. Only a connection that has the file for itself changes that.
constexpr size_t headerSize = 100, placeOfPageSize = 16, placeOfVersion = 19, placeOfChanges = 24;
constexpr size_t placeOfFreeList = 32;
bool saysItHasALog(std::string_view header) { return header[placeOfVersion] > 1; }

uint32_t numberAt(std::string_view bytes, size_t place, size_t size = 4) {
    uint32_t number = 0;
    for (const char byte : bytes.substr(place, size)) number = number << 8 | static_cast<uint8_t>(byte);
    return number;
}

// Whether `start`, the first bytes of the file, differs from `before` only in free pages. A change that was given up
// leaves its bytes there, while SQLite restores all other pages. The free ones are listed in a chain of pages: each has the
// number of the next one, a count, and the numbers of as many free pages.
bool hasSamePages(sqlite3_file* file, std::string start, const std::string& before) {
    if (start == before) return true;  // spares reading the chain, which is long in a file that has lost many rows
    constexpr size_t smallestPage = 512, largestPage = 65536, headSize = 8, numberSize = 4;
    size_t pageSize = numberAt(start, placeOfPageSize, 2);
    if (pageSize == 1) pageSize = largestPage;  // which two bytes can't hold
    sqlite3_int64 fileSize = 0;
    if (pageSize < smallestPage || file->pMethods->xFileSize(file, &fileSize) != SQLITE_OK) return false;
    std::string list(pageSize, '\0');
    uint32_t next = numberAt(start, placeOfFreeList);
    // The chain of a damaged file may have no end.
    for (size_t left = static_cast<size_t>(fileSize) / pageSize; next > 0 && left > 0; --left) {
        const auto place = static_cast<sqlite3_int64>((next - 1) * pageSize);
        if (file->pMethods->xRead(file, list.data(), static_cast<int>(pageSize), place) != SQLITE_OK) return false;
        const size_t end = std::min(headSize + numberAt(list, 4) * numberSize, pageSize);
        for (size_t i = headSize; i < end; i += numberSize) {
            const size_t from = (numberAt(list, i) - 1) * pageSize;
            if (from < start.size()) start.replace(from, pageSize, before, from, pageSize);
        }
        next = numberAt(list, 0);
    }
    return start == before;
}

}  // namespace

DatabaseFile::DatabaseFile(sqlite3* database, const std::string& path) : path_(path), database_(database) {
    sqlite3_file_control(database, "main", SQLITE_FCNTL_FILE_POINTER, &file_);
    if (file_ && !file_->pMethods) file_ = nullptr;  // a database in memory
    if (!file_) return;
    // Another file may have taken the path since SQLite opened it, which only SQLite can tell.
    const FileStamp found = stampOf(sqlite3_db_filename(database, "main"));
    int hasMoved = 0;
    sqlite3_file_control(database, "main", SQLITE_FCNTL_HAS_MOVED, &hasMoved);
    if (!hasMoved) opened_ = found;
}

bool DatabaseFile::removeForeignLog() const {
    if (!file_) return true;
    const char* const name = sqlite3_db_filename(database_, "main");
    const std::string log = sqlite3_filename_wal(name), index = std::string(name) + "-shm";
    if (stampOf(log).number == 0 && stampOf(index).number == 0) return true;

    Lock lock(file_);
    std::string header(headerSize, '\0');
    // Errors are left to the first statement, which reports them. So are files that aren't SQLite's.
    if (lock.wasHeld() || !lock.reach(SQLITE_LOCK_SHARED, 1000) ||
        file_->pMethods->xRead(file_, header.data(), headerSize, 0) != SQLITE_OK ||
        !header.starts_with("SQLite format 3"))
        return true;
    // A copy of a file that was in use says that it has a log, though it has none. If nobody has the copy open, an empty
    // log is of no use. The second look decides, as a program may fill the log and be killed before this connection has
    // the file for itself. The first one spares others the lock.
    const auto hasRows = [&] { return stampOf(log).size > 0; };
    if (saysItHasALog(header) && (hasRows() || !lock.reach(SQLITE_LOCK_EXCLUSIVE) || hasRows())) return true;
    if (!isOpened(stampOf(path_))) return true;
    ::unlink(log.c_str());
    ::unlink(index.c_str());
    return stampOf(log).size == 0;
}

bool DatabaseFile::isThere() {
    if (!file_) return true;
    const FileStamp now = stampOf(path_);
    return isOpened(now) && (now == seen_ || !isWrittenOver());
}

// SQLite counts the changes of a file, and keeps its pages in memory as long as the count stays. The count of a new file
// may be lower, or the same by chance.
bool DatabaseFile::isWrittenOver() {
    if (sqlite3_txn_state(database_, "main") != SQLITE_TXN_NONE) return false;
    Lock lock(file_);
    const bool usesLog = lock.wasHeld();
    // With a journal of a killed writer, the file is in a state that SQLite takes back.
    const char* const journal = sqlite3_filename_journal(sqlite3_db_filename(database_, "main"));
    if (!lock.reach(SQLITE_LOCK_SHARED) || stampOf(journal).size > 0) return false;
    std::string start(1 << 16, '\0');
    const int result = file_->pMethods->xRead(file_, start.data(), static_cast<int>(start.size()), 0);
    if (result != SQLITE_OK && result != SQLITE_IOERR_SHORT_READ) return false;
    Content now{.changes = numberAt(start, placeOfChanges), .hasLog = saysItHasALog(start), .start = std::move(start)};
    const FileStamp stamp = stampOf(path_);
    if (seen_.number != 0) {
        const bool canUseLog = file_->pMethods->iVersion > 1;
        if (now.changes < content_.changes || (usesLog ? !now.hasLog : now.hasLog && !canUseLog)) return true;
        const bool isUnchanged = now.changes == content_.changes && !now.hasLog && !content_.hasLog;
        if (isUnchanged && (stamp.size != seen_.size || !hasSamePages(file_, now.start, content_.start))) return true;
    }
    seen_ = stamp;
    content_ = std::move(now);
    return false;
}

}  // namespace vexa

/*
 * Plays the other program that fills a log, copies over a database or takes its path while SQLite
 * has it open, and checks what DatabaseFile makes of it. Each test gets a fresh folder under /tmp,
 * and its connections are closed before the folder is removed. DatabaseFile is built on a plain
 * SQLite connection, so a test decides what happens to the file before and after it looks.
 */
#include "platform/tables/database_file.h"

#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <fstream>

namespace vexa {
namespace {

class DatabaseFiles : public testing::Test {
protected:
    void SetUp() override {
        char pattern[] = "/tmp/vexa-database-XXXXXX";
        folder = mkdtemp(pattern);
        path = folder + "/base.db";
    }
    void TearDown() override {
        for (sqlite3* one : open) sqlite3_close(one);
        std::filesystem::remove_all(folder);
    }
    // The list gets a null pointer first, which sqlite3_open then fills, so TearDown also closes a
    // handle whose opening failed.
    sqlite3* opened(const std::string& file) {
        EXPECT_EQ(sqlite3_open(file.c_str(), &open.emplace_back()), SQLITE_OK);
        return open.back();
    }
    static void run(sqlite3* base, const char* script) {
        EXPECT_EQ(sqlite3_exec(base, script, nullptr, nullptr, nullptr), SQLITE_OK) << sqlite3_errmsg(base);
    }
    static void copy(const std::string& from, const std::string& to) {
        std::filesystem::copy_file(from, to, std::filesystem::copy_options::overwrite_existing);
    }
    std::string folder, path;
    std::vector<sqlite3*> open;
};

// Another program commits a row and is killed, just when this one has seen that the log is empty.
TEST_F(DatabaseFiles, KeepALogThatIsFilledBeforeTheyAreLocked) {
    // These are static because the lambda for xLock must become a plain function pointer and can't
    // capture anything.
    static std::string log, filledLog;
    static const sqlite3_io_methods* usual;
    const std::string original = folder + "/original.db";
    log = path + "-wal";
    filledLog = original + "-wal";
    // The checkpoint moves the table into the file and empties the log, so the row inserted
    // afterwards is only in the log. The copy below has the table without the row.
    run(opened(original),
        "PRAGMA journal_mode = WAL; CREATE TABLE a (b); PRAGMA wal_checkpoint(TRUNCATE); "
        "INSERT INTO a VALUES (1)");
    copy(original, path);
    std::ofstream(log).close();

    sqlite3* const base = opened(path);
    sqlite3_file* file = nullptr;
    sqlite3_file_control(base, "main", SQLITE_FCNTL_FILE_POINTER, &file);
    usual = file->pMethods;
    sqlite3_io_methods late = *usual;
    late.xLock = [](sqlite3_file* lockedFile, int level) {
        if (level == SQLITE_LOCK_EXCLUSIVE) copy(filledLog, log);
        return usual->xLock(lockedFile, level);
    };
    // The replacement lives on the stack, while TearDown closes the connection later. The usual
    // methods must therefore be back before the test ends.
    file->pMethods = &late;
    EXPECT_TRUE(DatabaseFile(base, path).removeForeignLog());
    file->pMethods = usual;
    // If the log was kept, the count is 1 and passes the CHECK. If it was removed, the count is 0
    // and the INSERT fails.
    run(base, "CREATE TEMP TABLE found (b CHECK (b = 1)); INSERT INTO found SELECT count(*) FROM a");
}

TEST_F(DatabaseFiles, AreThereUntilAnotherIsCopiedOverThem) {
    sqlite3 *const base = opened(path), *const other = opened(path);
    run(base,
        "CREATE TABLE dropped (a); CREATE TABLE kept (a); INSERT INTO kept VALUES (0); "
        "INSERT INTO dropped VALUES (zeroblob(50000)); DROP TABLE dropped");
    const std::string twin = folder + "/twin.db";
    copy(path, twin);
    // From here on both files get one update each, so they agree in their number of changes and
    // pages and differ only in the value, 1 or 2.
    run(base, "UPDATE kept SET a = 1");
    run(opened(twin), "UPDATE kept SET a = 2");
    DatabaseFile file(base, path);
    EXPECT_TRUE(file.isThere());
    // So many pages that some are written to the file before the change is given up.
    run(other, "PRAGMA cache_size = 1; BEGIN; INSERT INTO kept VALUES (randomblob(100000)); ROLLBACK");
    EXPECT_TRUE(file.isThere());
    copy(twin, path);
    // Disks don't tell times apart that are a few milliseconds from each other.
    std::filesystem::last_write_time(path, std::filesystem::last_write_time(path) + std::chrono::seconds(1));
    EXPECT_FALSE(file.isThere()) << "as many changes and pages don't make it the same file";
}

TEST_F(DatabaseFiles, AreGoneIfAnotherTookTheirPathBeforeTheFirstLook) {
    const std::string next = folder + "/next.db";
    run(opened(next), "CREATE TABLE a (b)");
    sqlite3* const base = opened(path);
    // The connection still holds the file that was at the path before, so the path leads to
    // another one when DatabaseFile first looks.
    std::filesystem::rename(next, path);
    DatabaseFile file(base, path);
    EXPECT_FALSE(file.isThere());
    std::filesystem::remove(path);
    EXPECT_FALSE(file.isThere());
}

}  // namespace
}  // namespace vexa

/*
 * Checks that SQLite's locks survive the change to OFD locks, even in the middle of a transaction,
 * and that a readers' lock can move between handles. The change is made once per process, so the
 * first case starts this program again for each journal mode and looks at its exit code. The
 * second case works in the running process and plays the other program with a handle of its own.
 */
#include "platform/tables/database_locks.h"
#include "platform/core/test_process.h"

#include <gtest/gtest.h>
#include <sqlite3.h>

#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <string>
#include <unistd.h>

namespace vexa {

// Runs in a process of its own, as the locks are set up once per process.
TEST(DatabaseLocks, DISABLED_ComeLater) {
    const char* const journal = std::getenv("VEXA_JOURNAL");
    // Without the variable nobody has chosen a journal mode, so a run that includes disabled tests
    // skips this one.
    if (!journal) GTEST_SKIP();
    const std::string path = testing::TempDir() + "vexa_locks_" + std::to_string(::getpid()) + ".db";
    sqlite3 *writer = nullptr, *reader = nullptr;
    const auto run = [](sqlite3* base, const std::string& sql) {
        EXPECT_EQ(sqlite3_exec(base, sql.c_str(), nullptr, nullptr, nullptr), SQLITE_OK) << sql;
    };
    ASSERT_EQ(sqlite3_open(path.c_str(), &writer), SQLITE_OK);
    ASSERT_EQ(sqlite3_open(path.c_str(), &reader), SQLITE_OK);
    run(writer, std::string("PRAGMA cache_size = 1; PRAGMA journal_mode = ") + journal);
    run(writer, "CREATE TABLE a (b); BEGIN; INSERT INTO a VALUES (1)");
    // So many pages that some are written before the commit.
    if (std::getenv("VEXA_MANY")) run(writer, "INSERT INTO a VALUES (zeroblob(1000000))");
    // The writer is inside a transaction here and holds POSIX locks, which the commit below must
    // be able to continue from.
    keepDatabaseLocks();
    run(writer, "INSERT INTO a VALUES (2); COMMIT");
    // The connections now take turns in reading and writing. A leftover lock of either kind would
    // make one of these statements fail.
    run(reader, "SELECT * FROM a");
    run(writer, "BEGIN; INSERT INTO a VALUES (3); COMMIT");
    run(reader, "DELETE FROM a");
    sqlite3_close(writer);
    sqlite3_close(reader);
    EXPECT_FALSE(std::filesystem::exists(path + "-wal")) << "the last one out takes its log along";
    for (const char* end : {"", "-wal", "-shm", "-journal"}) std::filesystem::remove(path + end);
}

TEST(DatabaseLocks, LetAHostCommitWhatItBeganBefore) {
    for (const char* host : {"VEXA_JOURNAL=DELETE", "VEXA_JOURNAL=DELETE VEXA_MANY=1", "VEXA_JOURNAL=WAL"})
        EXPECT_EQ(runInAnotherProcess("DatabaseLocks.DISABLED_ComeLater", host), 0) << host;
}

// The readers' lock moves to a handle that can write, also if another program is writing just then.
TEST(DatabaseLocks, EndWithTheLastReaderAfterARefusedChange) {
    keepDatabaseLocks();
    const std::string path = testing::TempDir() + "vexa_refused_" + std::to_string(::getpid()) + ".db";
    const auto answer = [](sqlite3* base, const char* sql) {
        return sqlite3_exec(base, sql, nullptr, nullptr, nullptr);
    };
    sqlite3 *writer = nullptr, *reader = nullptr;
    sqlite3_open(path.c_str(), &writer);
    ASSERT_EQ(answer(writer, "CREATE TABLE a (b)"), SQLITE_OK);
    sqlite3_open_v2(path.c_str(), &reader, SQLITE_OPEN_READONLY, nullptr);
    // The transaction stays open, so the readers' lock remains after the SELECT. It was taken
    // through a handle that can't write.
    ASSERT_EQ(answer(reader, "BEGIN; SELECT * FROM a"), SQLITE_OK);

    // Another program takes the writers' lock, and then that of the readers.
    const int other = ::open(path.c_str(), O_RDWR | O_CLOEXEC);
    // OFD locks of separately opened handles exclude each other even within one process, so this
    // handle acts like another program.
    const auto locks = [other](off_t from, off_t count) {
        struct flock range = {.l_type = F_WRLCK, .l_whence = SEEK_SET, .l_start = from, .l_len = count, .l_pid = 0};
        return ::fcntl(other, F_OFD_SETLK, &range) == 0;
    };
    EXPECT_TRUE(locks(0x40000001, 1));
    // The reserved byte is taken, so the change is refused. By then the readers' lock has already
    // moved to the writer's handle.
    EXPECT_EQ(answer(writer, "INSERT INTO a VALUES (1)"), SQLITE_BUSY);
    EXPECT_FALSE(locks(0x40000002, 510)) << "somebody is reading";
    EXPECT_EQ(answer(reader, "COMMIT"), SQLITE_OK);
    // This succeeds only if the moved lock was released through the handle that holds it now.
    EXPECT_TRUE(locks(0x40000002, 510));
    ::close(other);
    sqlite3_close(reader);
    sqlite3_close(writer);
    std::filesystem::remove(path);
}

}  // namespace vexa

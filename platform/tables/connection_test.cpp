/*
 * Tests what happens to a database file when connections close or end its write-ahead log while
 * others use it. The first test repeats one round, insert a row and close, and lets a second
 * SQLite connection write at a later lock change each time, until a close has no such moment left.
 * It then compares the row count with the inserts that succeeded. The second test ends a log by
 * hand, with and without another user, and checks that writing still works.
 */
#include "platform/tables/connection.h"

#include "platform/tables/patience.h"
#include "platform/tables/table.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <functional>

namespace vexa {
namespace {

// Lets another program in once, just before or after the connection that was opened last locks or unlocks its file. There
// are two such moments for each time that it does so.
class Visit {
public:
    Visit(int moment, std::function<void()> visit) {
        static const sqlite3_io_methods* usual;
        static sqlite3_io_methods visited;
        left_ = moment;
        visit_ = std::move(visit);
        sqlite3_file* file = nullptr;
        sqlite3_file_control(latest_, "main", SQLITE_FCNTL_FILE_POINTER, &file);
        // The method table is shared and constant, so a copy is changed and given to this one
        // file. The visitor's own file keeps the usual methods and can't trigger another visit.
        // Both tables are static because the file still calls them after this object is gone.
        visited = *(usual = file->pMethods);
        visited.xLock = [](sqlite3_file* locked, int level) { return between(usual->xLock, locked, level); };
        visited.xUnlock = [](sqlite3_file* locked, int level) { return between(usual->xUnlock, locked, level); };
        file->pMethods = &visited;
    }
    static bool hasComeTrue() { return left_ < 0; }
    static int remember(sqlite3* opened, char**, const sqlite3_api_routines*) {
        latest_ = opened;
        return SQLITE_OK;
    }

private:
    // With moment 3, the first call counts down to 1; the second reaches 0 before its change and
    // so visits after it. The count is then -1, which ends further visits and tells the loop to
    // try the next moment.
    static int between(int (*change)(sqlite3_file*, int), sqlite3_file* file, int level) {
        if (left_-- == 0) visit_();
        const int result = change(file, level);
        if (left_-- == 0) visit_();
        return result;
    }
    static inline sqlite3* latest_ = nullptr;
    static inline int left_ = 0;
    static inline std::function<void()> visit_;
};

class Connections : public testing::Test {
protected:
    void SetUp() override {
        char pattern[] = "/tmp/vexa-connection-XXXXXX";
        folder = mkdtemp(pattern);
        path = folder + "/base.gpkg";
    }
    void TearDown() override { std::filesystem::remove_all(folder); }
    std::string folder, path;
};

TEST_F(Connections, KeepRowsThatOthersAddWhileTheyClose) {
    Database::open(path, Database::create).createTable("Notes", {.fields = {{"Text"}}});
    const auto watch = reinterpret_cast<void (*)()>(&Visit::remember);
    int rows = 0, closings = 0;
    for (const bool stays : {false, true})
        for (int moment = 0; moment == 0 || Visit::hasComeTrue(); ++moment, ++closings) {
            SCOPED_TRACE((stays ? "one who stays, " : "one who leaves, ") + std::to_string(moment));
            sqlite3* other = nullptr;
            {
                sqlite3_auto_extension(watch);
                const Database base = Database::open(path);
                // Ends the watch at once, or the visitor's connection would become the latest one.
                sqlite3_cancel_auto_extension(watch);
                Table table = base.table("Notes");
                table.insert(table.newRow());
                ++rows;
                // Set after the insert, so that only the locks of closing count. The connection
                // closes at the end of this block, when `table` and `base` go.
                const Visit visit(moment, [&] {
                    sqlite3_open(path.c_str(), &other);
                    // A visitor that finds the file locked fails at once, and its row isn't
                    // expected.
                    rows += sqlite3_exec(other, "PRAGMA journal_mode = WAL; INSERT INTO Notes DEFAULT VALUES", nullptr,
                                         nullptr, nullptr) == SQLITE_OK;
                    if (!stays) sqlite3_close(std::exchange(other, nullptr));
                });
            }
            // One who stays still has the file open here.
            EXPECT_EQ(Database::open(path).table("Notes").count(), rows);
            sqlite3_close(other);
            Connection file(path, SQLITE_OPEN_READWRITE);
            Statement check(file, "PRAGMA integrity_check"), count(file, "SELECT count(*) FROM Notes");
            ASSERT_TRUE(check.step() && count.step());
            ASSERT_EQ(check.text(0), "ok");
            ASSERT_EQ(count.integer(0), rows);
        }
    // Each round adds one row itself, so a surplus proves that a visitor's insert succeeded.
    EXPECT_GT(rows, closings) << "nobody came in";
}

TEST_F(Connections, KeepNobodyOutAfterTheEndOfTheirLog) {
    const ShortPatience none(0);
    const auto add = [](Connection& file) { EXPECT_NO_THROW(file.runScript("INSERT INTO a VALUES (1)")); };
    constexpr int flags = SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE;
    Connection file(path, flags);
    file.runScript("PRAGMA journal_mode = WAL; CREATE TABLE a (b)");
    {
        Connection other(path, flags);
        add(other);
        EXPECT_FALSE(file.endLog(0)) << "the other one uses it";
        add(file);
        add(other);
    }
    EXPECT_TRUE(file.endLog(0));
    Connection next(path, flags);
    add(next);
    add(file);
}

}  // namespace
}  // namespace vexa

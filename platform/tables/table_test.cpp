/*
 * Tests tables from end to end, mostly on real files in a temporary folder that each test gets for
 * itself. Rows are computed from a running number and lie on a regular grid, so the expected
 * counts can be worked out by hand. Forked processes play the other programs: they write at the
 * same time, get killed in the middle of a change, or wait at a pipe until the test lets them go.
 * A replaced system function makes some paths look like a network drive, and direct SQLite
 * connections look at the files from outside.
 */
#include "platform/com/error.h"
#include "platform/core/file.h"
#include "platform/tables/connection.h"
#include "platform/tables/table.h"

#include <gtest/gtest.h>

#include <linux/magic.h>
#include <sys/syscall.h>
#include <sys/vfs.h>

#include <csignal>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <random>
#include <sys/wait.h>
#include <unistd.h>

// Makes files look as if they were on a network drive if their path says so.
extern "C" int statfs(const char* path, struct statfs* info) noexcept {
    // Makes the system call directly, as calling statfs here would call this function again. The
    // call sets errno itself, so a failure looks as usual to the caller.
    const long result = ::syscall(SYS_statfs, path, info);
    if (result == 0 && std::strstr(path, "network")) info->f_type = NFS_SUPER_MAGIC;
    return static_cast<int>(result);
}

namespace vexa {
namespace {

// The false of Kind means that it must have a value, which a later test relies on when it inserts
// a row without one.
TableSchema places() {
    return {.fields = {{"Name", FieldType::text, 50},
                       {"Height", FieldType::real},
                       {"Kind", FieldType::integer, 0, false},
                       {"Raw", FieldType::blob}},
            .shape = ShapeKind::polygon,
            .reference = SpatialReference::fromCode(32633)};
}
Row place(int i) {
    // Lays squares of 8 on a grid of 10, with 300 in a line, so that gaps of 2 remain. For
    // example, 305 gives x = 50 and y = 10, a square from (50, 10) to (58, 18). Odd rows have a
    // blob and even ones have none.
    const double x = i % 300 * 10, y = i / 300 * 10;
    return {0,
            {std::string("p") + std::to_string(i), i * 0.5, int64_t{i % 7}, i % 2 ? Value(Blob{1, 2, 3}) : Value()},
            polygonOf({x, y, x + 8, y + 8})};
}

// Runs `work` in another process, which ends even when `work` throws, so that it doesn't go on with the tests.
template<class Work> pid_t inAnotherProcess(Work work) {
    // The child leaves by _exit, which runs neither the exit handlers nor the destructors of what
    // it inherited, so it doesn't close the databases of its parent. The parent sees a throw in
    // work as a status other than 0.
    const pid_t child = fork();
    if (child != 0) return child;
    try {
        work();
    } catch (const std::exception& problem) {
        std::fprintf(stderr, "%s\n", problem.what());
        _exit(1);
    }
    _exit(0);
}

class Tables : public testing::Test {
protected:
    void SetUp() override {
        // mkdtemp writes the folder's name over the X's, so the pattern has to be an array of its
        // own and not a literal.
        char pattern[] = "/tmp/vexa-tables-XXXXXX";
        folder = mkdtemp(pattern);
        path = folder + "/base.gpkg";
    }
    void TearDown() override { std::filesystem::remove_all(folder); }
    std::string folder, path;
};

TEST_F(Tables, FindAmongAHundredThousandRows) {
    Database base = Database::open(path, Database::create);
    Table table = base.createTable("Places", places());
    {
        Transaction all(base);
        for (int i = 0; i < 100000; ++i) table.insert(place(i));
        all.commit();
    }
    EXPECT_EQ(table.count(), 100000);
    // Height is half of i, so i is below 200, and the numbers 3, 10, ... 199 leave 3 when divided
    // by 7: 29 rows.
    EXPECT_EQ(table.count({.where = "kind = 3 AND Height < 100"}), 29);
    EXPECT_EQ(table.count({.ids = std::vector<int64_t>{5, 70000, 999999}}), 2);
    const Shape window = polygonOf({100, 100, 199, 199});
    EXPECT_EQ(table.count({.area = window}), 100);
    EXPECT_EQ(table.count({.area = window, .relation = Relation::contains}), 100);
    // Starting at 101 cuts the first column and the first line, so 9 * 9 squares remain whole
    // inside.
    EXPECT_EQ(table.count({.area = polygonOf({101, 101, 199, 199}), .relation = Relation::contains}), 81);
    // As 300 leaves 6 when divided by 7, Kind is 0 where column minus line is a multiple of 7.
    // Among 10 by 10 squares that is 10 on the diagonal and 3 on either side of it: 16.
    EXPECT_EQ(table.count({.where = "Kind = 0", .area = window, .matrix = "T********"}), 16);
    // The last column begins at 2990 and the last line at 3330, and each square adds 8.
    EXPECT_EQ(table.extent(), (Box2{0, 0, 2998, 3338}));
    Row row;
    // Heights from 10 to 12 belong to rows 20 to 24, so the descending order starts with p24.
    Cursor cursor = table.search({.where = "Height BETWEEN 10 AND 12", .orderBy = "ORDER BY Height DESC"});
    ASSERT_TRUE(cursor.readNext(row));
    EXPECT_EQ(row.values[0], Value("p24"));
    EXPECT_EQ(row.shape, place(24).shape);
    EXPECT_EQ(table.count({.area = polygonOf({98.5, 98.5, 99.5, 99.5}), .extentsOnly = true}), 0)
        << "between the shapes";
    EXPECT_EQ(table.count({.area = polygonOf({0, 0, 1, 1}), .relation = Relation::disjoint}), 99999);
    EXPECT_THROW(table.search({.where = "Nothing = 1"}), Failure);
    // The semicolon sticks to the first word, and "Name;" is no field.
    EXPECT_THROW(table.search({.orderBy = "Name; DROP TABLE Places"}), Failure);
    EXPECT_THROW(table.search({.orderBy = "\"Name"}), Failure);

    // The index was built in bulk, and SQLite must be able to continue with it.
    Connection other(path, SQLITE_OPEN_READONLY);
    const auto checkIndex = [&] {
        Statement check(other, "SELECT rtreecheck('rtree_Places_Shape')");
        ASSERT_TRUE(check.step());
        EXPECT_EQ(check.text(0), "ok");
    };
    checkIndex();
    table.remove({.where = "Kind < 3"});
    // After the removal 57142 rows are left, so fewer than 2000 nodes means more than 28 entries
    // in a node on average. An index thinned out row by row would keep more nodes.
    Statement nodes(other, "SELECT count(*) FROM rtree_Places_Shape_node");
    ASSERT_TRUE(nodes.step());
    EXPECT_LT(nodes.integer(0), 2000) << "rows are taken out of the index one by one, which takes ten times as long";
    nodes.restart();
    checkIndex();
    table.remove({.where = "Kind <> 3"});
    for (const int count : {3000, 6000}) {  // few are added to the index, for many it is built anew
        Transaction more(base);
        for (int i = 0; i < count; ++i) table.insert(place(i));
        more.commit();
        checkIndex();
        // Another program has removed the next row, but not its entry.
        Connection(path, SQLITE_OPEN_READWRITE)
            .run("INSERT INTO rtree_Places_Shape SELECT max(id) + 1, 0, 9, 0, 9 FROM rtree_Places_Shape");
    }
    // Each of the two rounds put 100 squares into this window. Of the first rows those with Kind 3
    // are left, where column minus line is 3 or -4: 7 + 6 = 13.
    EXPECT_EQ(table.count({.area = polygonOf({0, 0, 99, 99})}), 100 + 100 + 13);
}

TEST_F(Tables, ShareNoLockAmongThreads) {
    const Table table = Database::inMemory().createTable("t", places());
    // The table is still in memory at this point, so zero means that SQLite isn't counting.
    EXPECT_EQ(sqlite3_memory_used(), 0) << "SQLite takes a lock for each piece of memory that it counts";
}

TEST_F(Tables, ChangeUnderARunningCursor) {
    Database base = Database::inMemory();
    // The quote, the semicolon and the comment sign in the name would break the SQL if the name
    // weren't quoted everywhere.
    Table table = base.createTable("T \"x\"; --", places());
    for (int i = 0; i < 70; ++i) table.insert(place(i));
    // Selects ids 1, 8, 15, ... 64, ten rows. Each pass removes the row 7 further on, so 1, 15,
    // 29, 43 and 57 are seen. The inserted rows also have Kind 0, but must not turn up in the
    // running cursor.
    Cursor zeros = table.search({.where = "Kind = 0"});
    int seen = 0;
    // Each change removes a row from the selection, and the next row from the table.
    for (Row row; zeros.readNext(row); ++seen) {
        row.values[2] = int64_t{100};
        table.update(row);
        table.remove(row.id + 7);
        table.insert(place(0));
    }
    EXPECT_EQ(seen, 5);
    Cursor rows = table.search({.where = "Kind = 100"});
    Row row;
    {
        Transaction forgotten(base);
        // Each pass changes the row that comes next, as id 1 writes to 15. A cursor that had read
        // ahead would go on with values that the rollback then takes back.
        for (Row other; rows.readNext(other) && other.id < 30;) {
            other.values[2] = int64_t{101};
            other.id += 14;
            table.update(other);
        }
    }
    while (rows.readNext(row)) EXPECT_EQ(row.values[2], Value(int64_t{100})) << "what was taken back is read anew";
    EXPECT_EQ(table.count({.where = "Kind = 100"}), 5);
    // Four rows that must be refused: Kind without a value, with text, with 2^40, which is too
    // large for the field, and an update of an id that isn't in the table.
    Row without = place(1);
    without.values[2] = {};
    EXPECT_THROW(table.insert(without), Failure);
    without.values[2] = "many";
    EXPECT_THROW(table.insert(without), Failure);
    without.values[2] = int64_t{1} << 40;
    EXPECT_THROW(table.insert(without), Failure);
    without.id = 12345;
    without.values[2] = int64_t{1};
    EXPECT_THROW(table.update(without), Failure);
    // The name is a keyword of SQL and also the first word that an order may start with. Existing
    // rows get no value in the new field.
    table.addField({"Order", FieldType::bigInteger});
    EXPECT_TRUE(isNull(table.get(1)->values[4]));
    row = *table.get(2);
    row.values[4] = int64_t{1};
    table.update(row);
    // SQLite puts rows without a value last in a descending order, so the one row with a value
    // comes first.
    EXPECT_EQ(table.idsOf({.orderBy = "Order DESC"}).front(), 2);
    // The name differs from the created one in its letter case, and the table must be found all
    // the same.
    base.dropTable("t \"X\"; --");
    EXPECT_TRUE(base.tables().empty());
}

TEST_F(Tables, KeepAllOfATransactionOrNothing) {
    Database base = Database::open(path, Database::create);
    Table table = base.createTable("Places", places());
    {
        // The outer transaction keeps rows 1 and 3. Row 2 goes back with its inner transaction,
        // which ends without a commit, while the work around it stays.
        Transaction outer(base);
        table.insert(place(1));
        {
            Transaction inner(base);
            table.insert(place(2));
        }
        {
            Transaction inner(base);
            table.insert(place(3));
            inner.commit();
        }
        EXPECT_EQ(table.count({.area = polygonOf({0, 0, 100, 8})}), 2) << "they are found before they are sure";
        outer.commit();
    }
    EXPECT_EQ(table.count(), 2);
    {
        Transaction forgotten(base);
        table.insert(place(4));
    }
    EXPECT_EQ(table.count(), 2);

    // The writer is killed at arbitrary moments. Afterwards the table must contain whole transactions of a hundred
    // rows.
    std::minstd_rand random(3);
    // At least ten rounds run. If no writer has committed by then, up to ninety more follow, so
    // that the test doesn't pass without having tried anything.
    for (int round = 0; round < 10 || (table.count() == 2 && round < 100); ++round) {  // takes longer on a busy machine
        const pid_t writer = inAnotherProcess([&] {
            Database own = Database::open(path);
            Table places = own.table("Places");
            for (;;) {
                Transaction hundred(own);
                for (int i = 0; i < 100; ++i) places.insert(place(i));
                hundred.commit();
            }
        });
        // From the tenth round on the waits grow with the square: rounds 10 to 19 wait four times
        // as long, 40 to 200 milliseconds instead of 10 to 50.
        const auto slowness = static_cast<useconds_t>(1 + round / 10);
        usleep(static_cast<useconds_t>(10000 + random() % 40000) * slowness * slowness);
        kill(writer, SIGKILL);
        waitpid(writer, nullptr, 0);
        // Two rows were there before, and each finished transaction adds a hundred. Any other
        // remainder would show a part of one.
        EXPECT_EQ(table.count() % 100, 2);
    }
    EXPECT_GT(table.count(), 2);
}

TEST_F(Tables, TakeBackManyChangesInsideATransaction) {
    Database base = Database::open(path, Database::create);
    Table table = base.createTable("Places", places());
    // Gives the row with id i + 1 the values and the square of place i + shift. The ids start at 1
    // and have no gaps, as the table was filled from empty.
    const auto change = [&](int shift) {
        for (int i = 0; i < 5000; ++i) {
            Row row = place(i + shift);
            row.id = i + 1;
            table.update(row);
        }
    };
    Transaction outer(base);
    for (int i = 0; i < 5000; ++i) table.insert(place(i));
    // Moves every square up one line of the grid, which leaves the lowest line empty.
    change(300);
    {
        Transaction inner(base);
        // Moves them to y = 100 and above, so the window up to 98 is empty until the inner
        // transaction is taken back. Afterwards the shift of 300 must be in force again, in the
        // index as well as in the rows.
        change(3000);
        EXPECT_EQ(table.count({.area = polygonOf({0, 0, 2998, 98})}), 0);
    }
    outer.commit();
    EXPECT_EQ(table.count({.area = polygonOf({0, 0, 2998, 8})}), 0);
    EXPECT_EQ(table.count({.area = polygonOf({0, 10, 2998, 18})}), 300);
    EXPECT_EQ(table.count({.where = "Name = 'p300'"}), 1);
}

TEST_F(Tables, EndTransactionsInTheirOrder) {
    Database base = Database::open(path, Database::create);
    Table table = base.createTable("Places", places());
    // Held by a pointer so that it can end before the inner one, against the usual order of
    // scopes.
    auto outer = std::make_unique<Transaction>(base);
    table.insert(place(1));
    Transaction inner(base);
    table.insert(place(2));
    EXPECT_THROW(outer->commit(), Failure);
    outer.reset();  // also rolls back the inner transaction
    EXPECT_THROW(inner.commit(), Failure);
    // Must work outside any transaction: this is the only row that counts, as the two before it
    // were rolled back.
    table.insert(place(3));
    EXPECT_EQ(table.count(), 1);
}

TEST_F(Tables, KeepExactExtentsAndDates) {
    Database base = Database::open(path, Database::create);
    Table table = base.createTable("Shots", {.fields = {{"Taken", FieldType::date}},
                                             .shape = ShapeKind::point,
                                             .reference = SpatialReference::fromCode(32633)});
    // Day 45351 is 29 February 2024, and a step is six hours, so each day has four rows.
    for (int i = 0; i < 100; ++i)
        table.insert({0, {45351.0 + i * 0.25}, pointShape({412345.1 + i * 0.01, 5654321.3 + i * 0.01})});
    EXPECT_EQ(table.extent(), (Box2{412345.1, 5654321.3, 412345.1 + 99 * 0.01, 5654321.3 + 99 * 0.01}))
        << "the index rounds to half a metre here";
    // The points at .11 and .12 lie between the edges. The index alone couldn't tell them from
    // their neighbours, as its numbers are about 0.03 apart here.
    EXPECT_EQ(table.count({.area = polygonOf({412345.105, 5654321, 412345.125, 5654322}), .extentsOnly = true}), 2);
    // Midnight and six o'clock fit; noon is left out by the <.
    EXPECT_EQ(table.count({.where = "Taken >= DATE '2024-03-01' AND Taken < TIMESTAMP '2024-03-01 12:00:00'"}), 2);
    EXPECT_EQ(table.count({.where = "Taken = DATE '2024-02-29'"}), 1);
}

TEST_F(Tables, AreReadWhileAnotherWrites) {
    Database base = Database::open(path, Database::create);
    Table table = base.createTable("Places", places());
    const pid_t writer = inAnotherProcess([&] {
        Database own = Database::open(path);
        Table places = own.table("Places");
        for (int i = 0; i < 20; ++i) {
            Transaction some(own);
            for (int k = 0; k < 50; ++k) places.insert(place(k));
            some.commit();
        }
    });
    Database one = Database::open(path, Database::read), two = Database::open(path, Database::read);
    int64_t last = 0;
    int status = -1;
    // waitpid gives 0 while the writer runs. Once it has ended well, status is 0 and later calls
    // leave it so, and reading goes on up to the last row. A writer that failed ends the loop
    // instead of letting it run forever.
    while (last < 1000 && (waitpid(writer, &status, WNOHANG) == 0 || status == 0)) {
        const int64_t now = one.table("Places").count();
        EXPECT_EQ(now % 50, 0);
        // The second reader counts after the first one's previous count, so it can't see fewer
        // rows than that. The condition makes it read rows instead of using count(*).
        EXPECT_GE(two.table("Places").count({.where = "Kind >= 0"}), last);
        last = now;
    }
    // A status that is still negative means that the loop ended before the writer was waited for.
    if (status < 0) waitpid(writer, &status, 0);
    EXPECT_EQ(status, 0);
    EXPECT_THROW(one.table("Places").insert(place(1)), Failure);
}

// With POSIX locks, looking at the files would release the locks of this process, and the other process would delete
// the log as if it were the last user.
TEST_F(Tables, StayWholeWhenTheirProcessLooksAtTheFilesAndAnotherWrites) {
    int go[2];
    ASSERT_EQ(pipe(go), 0);
    const pid_t other = inAnotherProcess([&] {  // started before any database is open in this process
        char now;
        // Waits for the byte that the parent writes once the table exists and the files have been
        // looked at.
        if (read(go[0], &now, 1) != 1) _exit(2);
        // Opens and closes the database for each row, so there are fifty closings that could take
        // themselves for the last.
        for (int i = 0; i < 50; ++i) Database::open(path).table("Places").insert(place(i));
    });
    {
        const Database reader = Database::open(path, Database::create), base = Database::open(path);
        Table table = Database(reader).createTable("Places", places());
        const auto fill = [&] {
            Transaction all(base);
            Table same = base.table("Places");
            for (int i = 0; i < 100; ++i) same.insert(place(i));
            all.commit();
        };
        fill();
        // Reads one byte of the file, the log and the shared memory, and closes each again. The
        // closing is what would release POSIX locks.
        for (const char* end : {"", "-wal", "-shm"}) std::ifstream(path + end).get();
        ASSERT_EQ(write(go[1], "", 1), 1);
        int status = -1;
        waitpid(other, &status, 0);
        EXPECT_EQ(status, 0);
        fill();
        // 100 rows from before, 50 of the other process and 100 from after it.
        EXPECT_EQ(table.count(), 250);
        ASSERT_TRUE(Database::copyWithJournal(path, folder + "/copy.gpkg"));
        EXPECT_EQ(Database::open(folder + "/copy.gpkg").table("Places").count(), 250);
    }
    close(go[0]);
    close(go[1]);
    const Database after = Database::open(path);
    EXPECT_EQ(after.table("Places").count(), 250);
    EXPECT_FALSE(Database::copyWithJournal(path, folder + "/none.gpkg"));
}

// A nightly job renews a file that a service has open. The service has read while others wrote, so the file has a log.
TEST_F(Tables, ComeFromTheFileThatTookTheirPlace) {
    const auto fill = [](const std::string& file, int rows) {
        Database base = Database::open(file, Database::create);
        Table table = base.createTable("Places", places());
        for (int i = 0; i < rows; ++i) table.insert(place(i));
    };
    const auto count = [](const std::string& file) { return Database::open(file).table("Places").count(); };
    const std::string next = folder + "/next.gpkg", copy = folder + "/copy.gpkg";
    for (const bool isCopied : {false, true}) {
        SCOPED_TRACE(isCopied ? "copied over it" : "renamed");
        std::filesystem::remove(path);
        std::filesystem::remove(copy);
        fill(path, 2);
        fill(next, 4);
        {
            // Stays open while the file is replaced, and is closed before the last insert. Neither
            // its presence nor its closing may harm the new file.
            const Database service = Database::open(path);
            {
                const Database other = Database::open(path);
                other.table("Places").insert(place(2));
                EXPECT_EQ(service.table("Places").count(), 3);
            }
            std::filesystem::copy_file(path, copy);
            EXPECT_EQ(count(copy), 3) << "whoever copies the file gets all rows";
            Database::open(path).table("Places").insert(place(3));
            // A copy writes new contents into the same file, which the service still has open. A
            // rename puts another file under the name, and the service keeps the old one.
            if (isCopied) std::filesystem::copy_file(next, path, std::filesystem::copy_options::overwrite_existing);
            else std::filesystem::rename(next, path);
            EXPECT_EQ(count(path), 4);
            EXPECT_FALSE(service.isThere());
        }
        // The new file came with four rows, so five shows that it can be written and has lost
        // nothing.
        Database::open(path).table("Places").insert(place(4));
        EXPECT_EQ(count(path), 5);
    }
}

// The last one to close a database writes its log into the file.
TEST_F(Tables, LeaveAFileAloneThatWasCopiedOverTheirs) {
    const std::string next = folder + "/next.gpkg";
    for (const std::string& file : {path, next}) Database::open(file, Database::create).createTable("Places", places());
    Database::open(next).table("Places").insert(place(0));
    {
        const Database service = Database::open(path);
        // Leaves changes for the service to write when it closes at the end of the block, after
        // the file has been copied over.
        for (int i = 0; i < 500; ++i) service.table("Places").insert(place(i));
        std::filesystem::copy_file(next, path, std::filesystem::copy_options::overwrite_existing);
    }
    // Compares every byte, so even a single page written at closing would show.
    EXPECT_TRUE(readFile(path) == readFile(next));
}

// A machine on the network sees the file and its log, but not the memory that tells what the log holds.
TEST_F(Tables, KeepARowOfAnotherMachineOrRefuseIt) {
    int go[2];
    ASSERT_EQ(pipe(go), 0);
    const std::string there = folder + "/network";  // another name of the folder
    // The link leads to the same files, but its path contains the word that the replaced statfs
    // looks for.
    std::filesystem::create_directory_symlink(folder, there);
    const auto addFromAfar = [&] { Database::open(there + "/base.gpkg").table("Places").insert(place(9)); };
    const auto isDone = [](pid_t machine) {
        int status = -1;
        waitpid(machine, &status, 0);
        return status == 0;
    };
    const pid_t early = inAnotherProcess([&] {  // started before any database is open in this process
        char now;
        if (read(go[0], &now, 1) != 1) _exit(2);
        addFromAfar();
    });
    {
        Database base = Database::open(path, Database::create);
        Table table = base.createTable("Places", places());
        // Row 0 is added after the flush, so it may stand in the log alone when the process from
        // afar tries to write.
        base.flush();
        table.insert(place(0));
        ASSERT_EQ(write(go[1], "", 1), 1);
        EXPECT_FALSE(isDone(early)) << "it can't know what else is written";
        table.insert(place(1));
    }
    // With the last local user gone, the same write must succeed. The three rows are 0, 1 and 9,
    // so the refused attempt left nothing behind.
    EXPECT_TRUE(isDone(inAnotherProcess(addFromAfar)));
    EXPECT_EQ(Database::open(path).table("Places").count(), 3);
    close(go[0]);
    close(go[1]);
}

TEST_F(Tables, AreReadAfterTheirWriterWasKilled) {
    for (const char* disk : {"local", "network"}) {
        SCOPED_TRACE(disk);
        const std::string there = folder + "/" + disk;
        std::filesystem::create_directory(there);
        path = there + "/base.gpkg";
        Database::open(path, Database::create).createTable("Places", places()).insert(place(0));
        const Database reader = Database::open(path, Database::read);
        const Table table = reader.table("Places");
        // One query is counted by SQLite, the other goes through the search with shapes and index.
        // Both must cope with what the killed writer left.
        for (const Query& query : {Query{}, Query{.area = place(0).shape}}) {
            const pid_t writer = inAnotherProcess([&] {
                Connection own(path, SQLITE_OPEN_READWRITE);
                // A cache of one page makes SQLite write changed pages to disk before the commit,
                // so the kill leaves an unfinished change in the files. The deleted row was never
                // committed away and must still be found.
                own.runScript(
                    "PRAGMA cache_size = 1; BEGIN; DELETE FROM Places; CREATE TABLE Large AS SELECT zeroblob(1000000)");
                kill(getpid(), SIGKILL);
            });
            waitpid(writer, nullptr, 0);
            EXPECT_EQ(table.count(query), 1);
        }
        EXPECT_THROW(reader.table("Places").insert(place(2)), Failure) << "it was opened only for reading";
    }
}

TEST_F(Tables, AreFlushedByTwoAtOnce) {
    Database base = Database::open(path, Database::create);
    base.createTable("Places", places());
    const auto work = [&] {
        Database own = Database::open(path);
        Table places = own.table("Places");
        // Both processes flush after each row, so their flushes and inserts meet often, and
        // neither may fail because of the other.
        for (int i = 0; i < 300; ++i) {
            places.insert(place(i));
            own.flush();
        }
    };
    const pid_t other = inAnotherProcess(work);
    EXPECT_NO_THROW(work());
    int status = -1;
    waitpid(other, &status, 0);
    EXPECT_EQ(status, 0);
}

TEST_F(Tables, AreReadByOtherPrograms) {
    {
        Database base = Database::open(path, Database::create);
        Table table = base.createTable("Places", places());
        Row ring = place(5);
        // Cuts a hole into the square from (50, 0) to (58, 8), to see that other programs read
        // both rings as one polygon.
        const Coord hole[] = {{52, 2}, {56, 2}, {56, 6}, {52, 6}};
        ring.shape.addPart(hole);
        table.insert(ring);
        base.createTable("Plain", {.fields = {{"A", FieldType::guid}}});
    }
    // What follows is left out where the tool is missing; only the creation of the file has been
    // run by then.
    if (std::system("which ogrinfo >/dev/null 2>&1") != 0) GTEST_SKIP() << "ogrinfo isn't installed";
    const auto answer = [&](const std::string& command) {
        FILE* pipe = popen(command.c_str(), "r");
        std::string text(4000, 0);
        text.resize(fread(text.data(), 1, text.size(), pipe));
        pclose(pipe);
        return text;
    };
    const std::string text = answer("ogrinfo -al " + path + " Places 2>&1");
    EXPECT_NE(text.find("ID[\"EPSG\",32633]"), std::string::npos) << text;
    EXPECT_NE(text.find("Extent: (50.000000, 0.000000) - (58.000000, 8.000000)"), std::string::npos) << text;
    EXPECT_NE(text.find("MULTIPOLYGON (((50 0,50 8,58 8,58 0,50 0),(52 2,56 2,56 6,52 6,52 2)))"), std::string::npos)
        << text;
    // The quiet listing has one line for each table, so the table without shapes has to show up
    // too.
    EXPECT_EQ(answer("ogrinfo -q " + path + " 2>&1 | wc -l"), "2\n");
    // Copies the row into another file and appends it to the first. -unsetFid gives it a new id,
    // as the old one is taken.
    answer("ogr2ogr " + folder + "/copy.gpkg " + path + " Places 2>&1; ogr2ogr -append -unsetFid " + path + " " +
           folder + "/copy.gpkg Places 2>&1");
    // The window lies in the ring, left of the hole, and finds the row and its copy.
    EXPECT_EQ(Database::open(path).table("Places").count({.area = polygonOf({51, 1, 51.5, 1.5})}), 2)
        << "rows of another program are in the index";
}

}  // namespace
}  // namespace vexa

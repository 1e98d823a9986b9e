// Interpolates a surface from a million points, compared with gdal_grid, both from the same GeoPackage into a TIFF
// file; and sorts a million stereo pairs, compared with SQLite's ORDER BY:
//
//     bench_surfaces FOLDER
#include "platform/com/attach.h"
#include "platform/geometry/objects.h"
#include "registration/base/point_table.h"
#include "registration/base/registration_tables.h"
#include "registration/surfaces/operations.h"
#include "registration/surfaces/stereo_pairs.h"
#include "stopwatch.h"

#include <sqlite3.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <random>

using namespace vexa;

namespace {

const Attached attached;
constexpr int million = 1'000'000;

void surfaces(const std::string& folder) {
    const std::string file = folder + "/points.gpkg";
    Database base = Database::ofThread(file, Database::create);
    const auto table = createRegistrationTable(RegistrationTable::solutionPoints, newWorkspace(base).get(), "Points",
                                               newReference(SpatialReference::fromCode(32633)).get());
    {
        // The table's rows and the change live in a scope of their own, so both are gone before
        // the surfaces are measured. The million rows go in as one change, committed at the end.
        SolutionPointTable rows(table.get());
        TableChange all(rows);
        // A fixed seed gives the same points in every run of the program.
        std::mt19937 random(7);
        // The generator gives 32 bits, and dividing by 2 to the 32nd brings them to 0 or more and
        // below 1; so the points fall within a square of 1000 units.
        const auto some = [&] { return static_cast<double>(random()) / 4294967296.0 * 1000; };
        for (int i = 0; i < million; ++i) {
            const double x = some(), y = some();
            rows.insert({.point = i + 1,
                         .place = {500000 + x, 5000000 + y, 300 + 20 * std::sin(x / 50) * std::cos(y / 70)},
                         .residual = 0.1});
        }
        all.commit();
    }
    struct Case {
        const char *own, *theirs;
        int cells;
    };
    // Our name for a method stands beside gdal_grid's; the empty one is paired with "linear".
    for (const auto& [own, theirs, cells] :
         {Case{"", "linear", 1000}, {"IDW", "invdist", 200}, {"IDW", "invdist", 1000}}) {
        // The same square is given to gdal_grid as -txe and -tye below. The cells follow from it:
        // 200 across are 5 units wide, 1000 are 1 unit.
        const auto extent = newEnvelope({500000, 5000000, 501000, 5001000});
        const double cell = 1000.0 / cells;
        const std::string output = folder + "/own.tif", other = folder + "/theirs.tif";
        // The old output is removed before each run, off the clock, so both programs write a new
        // file each time.
        const double time = bestSeconds(
            2,
            [&] {
                interpolateSurface(Job({}, newPropertySet(), nullptr), {.name = output,
                                                                        .workspace = nullptr,
                                                                        .points = table.get(),
                                                                        .cellWidth = cell,
                                                                        .cellHeight = cell,
                                                                        .minimumZ = 0,
                                                                        .maximumZ = 0,
                                                                        .maximumResidual = 0,
                                                                        .extent = extent.get(),
                                                                        .fill = nullptr,
                                                                        .isTerrain = false,
                                                                        .interpolation = own});
            },
            [&] { std::filesystem::remove(output); });
        const std::string size = std::to_string(cells);
        // The ends in y are given from high to low, so that the first row is the northern one.
        const std::string command = std::string("gdal_grid -q -a ") + theirs + " -l Points -outsize " + size + " " +
                                    size + " -txe 500000 501000 -tye 5001000 5000000 " + file + " " + other;
        const double peer = bestSeconds(
            2,
            [&] {
                // A failed command would leave a meaningless time, so the whole program ends here.
                if (std::system(command.c_str()) != 0) std::exit(1);
            },
            [&] { std::filesystem::remove(other); });
        std::printf("%s, %d x %d cells: %.2f s, gdal_grid %.2f s (%.2f)\n", theirs, cells, cells, time, peer,
                    time / peer);
    }
}

void pairs() {
    std::mt19937 random(7);
    const auto some = [&] { return static_cast<double>(random()) / 4294967296.0; };
    // Designated members are initialized in order, so the random numbers are drawn in a fixed
    // sequence. Overlap and quality lie between 0 and 1, the angles between 0 and 60, diffGSD
    // between 1 and 2, diffOP between 0 and 20.
    std::vector<RatedPair> all;
    for (int i = 0; i < million; ++i)
        all.push_back({.first = i,
                       .second = i + 1,
                       .overlap = some(),
                       .angle = some() * 60,
                       .diffGSD = 1 + some(),
                       .diffOP = some() * 20,
                       .quality = some(),
                       .obliqueness = some() * 60,
                       .id = i + 1});
    sqlite3* base = nullptr;
    sqlite3_stmt* statement = nullptr;
    sqlite3_open(":memory:", &base);
    // The columns stand for overlap, angle, diffGSD, diffOP, quality and obliqueness. BEGIN
    // gathers the million inserts into one transaction, which COMMIT closes below.
    sqlite3_exec(base, "CREATE TABLE p (id INTEGER PRIMARY KEY, o, a, g, d, q, b); BEGIN", nullptr, nullptr, nullptr);
    sqlite3_prepare_v2(base, "INSERT INTO p VALUES (?, ?, ?, ?, ?, ?, ?)", -1, &statement, nullptr);
    for (const RatedPair& pair : all) {
        sqlite3_bind_int64(statement, 1, pair.id);
        // SQLite counts parameters from 1, which is the id; raised before use, `place` runs from 2
        // to 7 for the values.
        int place = 1;
        for (const double value : {pair.overlap, pair.angle, pair.diffGSD, pair.diffOP, pair.quality, pair.obliqueness})
            sqlite3_bind_double(statement, ++place, value);
        sqlite3_step(statement);
        // A statement that has been stepped must be reset before new values can be bound to it.
        sqlite3_reset(statement);
    }
    sqlite3_finalize(statement);
    sqlite3_exec(base, "COMMIT", nullptr, nullptr, nullptr);

    std::vector<RatedPair> sorted;
    // The limits 0.5, 1.5 and 10 are repeated in the query below and have to change together with
    // it. The query's limit of 30 for `b` isn't among those passed here.
    const StereoPairSort sort{0.5, 0.5, 1.5, 10};
    // The sort works in place, so each run starts from a fresh copy in the original order, made
    // off the clock.
    const double time = bestSeconds(
        3, [&] { sort(sorted); }, [&] { sorted = all; });
    std::vector<int64_t> ids;
    const double peer = bestSeconds(3, [&] {
        ids.clear();
        // Pairs come first by how many of four limits they meet, then by overlap, angle and
        // overlap again. An overlap below 0.5 counts in rounded tenths, 0.43 as 4, while larger
        // ones all count as 99 and leave the decision to the rounded angle. Preparing the
        // statement is part of SQLite's time.
        sqlite3_prepare_v2(
            base,
            "SELECT id FROM p ORDER BY (q >= 0.5) + (g <= 1.5) + (d <= 10) + (b <= 30) DESC, CASE WHEN o < 0.5 "
            "THEN round(o * 10) ELSE 99 END DESC, round(a) DESC, o DESC",
            -1, &statement, nullptr);
        while (sqlite3_step(statement) == SQLITE_ROW) ids.push_back(sqlite3_column_int64(statement, 0));
        sqlite3_finalize(statement);
    });
    size_t same = 0;
    // Compares the two orders place by place: a million means that they agree throughout.
    for (size_t i = 0; i < ids.size(); ++i) same += ids[i] == sorted[i].id;
    std::printf("a million pairs in order: %.2f s, SQLite %.2f s (%.2f); %zu in the same place\n", time, peer,
                time / peer, same);
    sqlite3_close(base);
}

}  // namespace

int main(int count, char** arguments) {
    if (count < 2) return 1;
    // The pairs are sorted in memory and need no folder; the surfaces keep their files in the one
    // named.
    pairs();
    surfaces(arguments[1]);
}

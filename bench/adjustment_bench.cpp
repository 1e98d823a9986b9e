// Reading and writing the documents of a large block adjustment: bench_adjustment FOLDER. The JSON text is compared
// with the nlohmann library, the solution tables with ogr2ogr, which copies the same rows.
#include "bench/stopwatch.h"
#include "platform/core/file.h"
#include "platform/core/json.h"
#include "platform/core/json_text.h"
#include "registration/adjustment/operations.h"
#include "registration/base/registration_tables.h"
#include "registration/base/test_photos.h"

#include <nlohmann/json.hpp>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>

using namespace vexa;

namespace {

// Fills a table with two million regular made-up tie points and times how long the program takes
// to write them as a JSON description. The description is parsed back into plain numbers, which
// both JSON writers then turn into text, and the two texts are parsed again and compared. The
// second half writes a solution of a million points to disk and times loading it into new tables.
// The order matters at the end: ogr2ogr copies the table Points1, which exists only once the load
// has been timed.
constexpr int32_t measurements = 2'000'000, solved = 1'000'000, rays = 3;

// Writes two files that share a path: a text with an empty list of adjustments and a binary file
// with the points. The binary file has 8 bytes in front, then 36 bytes for each point and 24 for
// each of its three rays, so 108 bytes a point and 108,000,008 in all.
void writeSolution(const std::string& path) {
    replaceFile(path + ".bao", "{\"adjustments\": []}");
    std::ofstream file(path + ".brf", std::ios::binary);
    // The type of the argument decides how many bytes are written: 4 for an int32_t, 8 for a
    // double. A changed literal, such as 1.0 for int32_t{1}, would shift all that follows.
    const auto put = [&](auto value) { file.write(reinterpret_cast<const char*>(&value), sizeof value); };
    put(int32_t{6178}), put(solved);
    for (int32_t i = 0; i < solved; ++i) {
        // The points form a grid 1000 wide. For i = 1234 that is number 1235, 234.25 east and 1.5
        // north of the block's origin, at a height of 300.2.
        put(i + 1), put(TestBlock::east + i % 1000 + 0.25), put(TestBlock::north + i / 1000 + 0.5),
            put(300 + i % 7 * 0.1);
        put(int32_t{1}), put(rays);
        for (int32_t ray = 0; ray < rays; ++ray) put(ray + 1), put(0.1 * ray), put(0.3), put(int32_t{1});
    }
}

}  // namespace

int main(int count, char** words) {
    if (count < 2) return std::fprintf(stderr, "usage: bench_adjustment FOLDER\n"), 2;
    const std::string folder = words[1], tables = folder + "/Tables.gpkg";
    // The folder is deleted with all that is in it, so it must not be one that holds anything to
    // keep. The tables below can then be created under the same names in every run.
    std::filesystem::remove_all(folder);
    std::filesystem::create_directories(folder);
    const auto city = writeTestCatalog(folder);
    const Ref<IFeatureWorkspace> home = newWorkspace(Database::ofThread(tables, Database::create));
    const auto make = [&](RegistrationTable kind, const std::string& name) {
        return createRegistrationTable(kind, home.get(), name, newReference(testMap()).get());
    };
    const auto points = make(RegistrationTable::tiePoints, "TiePoints");
    {
        // The block ends the change and the rows before the description is written from the same
        // table.
        PointTable rows(points.get());
        TableChange all(rows);
        // Four measurements in a row share a point, so i = 0 to 3 belong to point 1 and there are
        // 500,000 points. The image number moves on with each measurement and starts again after
        // the last image. The two remainders have different periods, which keeps the pairs of
        // coordinates varied.
        for (int32_t i = 0; i < measurements; ++i)
            rows.insert({.image = i % TestBlock::images + 1,
                         .point = i / 4 + 1,
                         .place = {TestBlock::east, TestBlock::north, 300},
                         .v1 = i % 64007 * 0.00999,
                         .v2 = -(i % 47017 * 0.0101),
                         .score = 0.01 * (i % 100)});
        all.commit();
    }
    const std::string described = folder + "/block.bai";
    const double ours = bestSeconds(3, [&] {
        writeDescription(described, {city.get(), nullptr, points.get(), nullptr, nullptr, "Frame"}, {}, nullptr);
    });
    // The same numbers as they lie in memory, by both.
    std::vector<std::array<double, 4>> values;
    // This parse is not timed. It only supplies the numbers, so that neither writer below has to
    // read a table.
    const Json whole = Json::parse(readFile(described));
    for (const Json& image : whole["images"])
        for (const Json& one : image["tiepoints"]) values.push_back({one["pointId"], one["score"], one["x"], one["y"]});
    const double text = bestSeconds(3, [&] {
        std::ofstream file(folder + "/ours.json");
        // The writer is declared after the file and so is destroyed before it: the file is still
        // open for any text handed over at the end.
        JsonText json(
            [&](std::string_view block) { file.write(block.data(), static_cast<std::streamsize>(block.size())); });
        json.start('[');
        for (size_t i = 0; i < values.size(); ++i) {
            const auto& [point, score, x, y] = values[i];
            json.start('{');
            // The point's number was kept as a double among the other values, which is exact for
            // every int32_t. The cast makes it a whole number in the text again.
            json.put("id", i), json.put("pointId", static_cast<int32_t>(point)), json.put("score", score);
            json.put("x", x), json.put("y", y), json.put("z", 0.0);
            json.end('}');
        }
        json.end(']');
    });
    // A start larger than any real time, so that the first round's time replaces it.
    double dump = 1e9;
    const double theirs = bestSeconds(3, [&] {
        Json json = Json::array();
        for (size_t i = 0; i < values.size(); ++i) {
            const auto& [point, score, x, y] = values[i];
            json.push_back({{"id", i},
                            {"pointId", static_cast<int32_t>(point)},
                            {"score", score},
                            {"x", x},
                            {"y", y},
                            {"z", 0.0}});
        }
        // Timed inside the round that also builds the document, which separates the two costs. The
        // unnamed stream is closed at the end of the statement, so closing the file counts, too.
        dump = std::min(dump, bestSeconds(1, [&] { std::ofstream(folder + "/theirs.json") << json.dump(); }));
    });
    // Both programs write numbers that read back exactly, if not always in the same digits.
    if (Json::parse(readFile(folder + "/ours.json")) != Json::parse(readFile(folder + "/theirs.json")))
        std::printf("the texts differ\n");
    std::printf(
        "description of %d measurements, read from their table: %.2f s\nits text alone: %.2f s; nlohmann %.2f s, of "
        "which "
        "%.2f s for a document that is there already\n",
        measurements, ours, text, theirs, dump);

    writeSolution(folder + "/block");
    int round = 0;
    Ref<ITable> images, solution;
    // Each round needs tables of its own. The second function makes them under the next number,
    // starting with Solution1 and Points1, and the load takes them from the two variables outside.
    const double load = bestSeconds(
        3,
        [&] {
            loadSolution(folder + "/block.bao", "Frame", {}, {}, {images.get(), solution.get()}, nullptr);
        },
        [&] {
            const std::string number = std::to_string(++round);
            images = make(RegistrationTable::solution, "Solution" + number);
            solution = make(RegistrationTable::solutionPoints, "Points" + number);
        });
    const std::string copy = "ogr2ogr " + folder + "/copy.gpkg " + tables + " Points1";
    // The copy is removed between rounds, since ogr2ogr would otherwise find a file that exists
    // already.
    const double ogr = bestSeconds(
        3,
        [&] {
            if (std::system(copy.c_str()) != 0) std::exit(1);
        },
        [&] { std::filesystem::remove(folder + "/copy.gpkg"); });
    std::printf("solution of %d points, %d rays each: %.2f s; ogr2ogr %.2f s\n", solved, rays, load, ogr);
}

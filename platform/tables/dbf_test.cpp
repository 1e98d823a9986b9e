/*
 * Tests dBASE tables and the shapefiles they belong to by writing real files in a temporary folder
 * and reading them back. Most tests open one file as several tables at once, which stand for
 * separate programs: each holds its own copy of the rows, and `keep` of its database brings the
 * changes to the file. What counts is then what a freshly opened table finds, what the other open
 * tables show, or the exact bytes. Files of other programs are either made with GDAL or put
 * together and patched byte by byte.
 */
#include "platform/com/error.h"
#include "platform/core/file.h"
#include "platform/core/test_locale.h"
#include "platform/tables/dbf.h"
#include "platform/tables/shapefile.h"

#include <gtest/gtest.h>

#include <gdal.h>
#include <ogr_api.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <random>

namespace vexa {
namespace {

// Covers the way from a table to a new file and back, including names and texts that are too long,
// nulls, a number too big for its column, and files cut off at many places.
TEST(Dbf, KeepsValuesAndIsReadByOthers) {
    char pattern[] = "/tmp/vexa-dbf-XXXXXX";
    const std::string folder = mkdtemp(pattern), path = folder + "/ground.vat.dbf";
    Database base = Database::inMemory();
    Table table = base.createTable("t", {.fields = {{"Value", FieldType::integer},
                                                    {"Count", FieldType::real},
                                                    {"A name that is long", FieldType::text, 12},
                                                    {"A name that is longer", FieldType::text},
                                                    {"Day", FieldType::date},
                                                    {"Big", FieldType::bigInteger}}});
    table.insert({0,
                  {int64_t{-5}, 0.1, std::string("M\xC3\xBCll"), std::string("x"), std::string("2024-02-29"),
                   int64_t{123456789012345}},
                  {}});
    // The text takes 11 bytes plus 2 for the last letter in UTF-8, one more than the 12 of its
    // field. The three nulls have to come back as nulls from a text, a date and a number column.
    table.insert({0, {int64_t{7}, 1e300, std::string("elf Zeichen\xC3\xBC"), Value(), Value(), Value()}, {}});
    writeDbf(path, table);
    writeDbf(folder + "/same.dbf", table);

    const Table back = openDbf(folder + "/same.dbf");
    // Both long names would be cut to "A name tha", so the second ends in a number that makes it
    // unique within ten characters.
    EXPECT_EQ(back.schema().fields[3].name, "A name t_1");
    Row one = *back.get(1), two = *back.get(2);
    // The date was inserted without a time, but the table gives it back with midnight in UTC.
    EXPECT_EQ(one.values, (std::vector<Value>{int64_t{-5}, 0.1, std::string("M\xC3\xBCll"), std::string("x"),
                                              std::string("2024-02-29T00:00:00.000Z"), int64_t{123456789012345}}));
    EXPECT_EQ(two.values[1], Value(1e300));
    EXPECT_EQ(two.values[2], Value("elf Zeichen")) << "cut before the character that doesn't fit";
    EXPECT_TRUE(isNull(two.values[3]) && isNull(two.values[4]) && isNull(two.values[5]));

    // 2 to the power of 62 has 19 digits, one more than an integer column may have, so writing
    // fails. The two rows written before must still be there, which means that the old file isn't
    // touched before all cells are known to fit.
    table.insert({0, {int64_t{1}, 0.0, Value(), Value(), Value(), int64_t{1} << 62}, {}});
    EXPECT_THROW(writeDbf(path, table), Failure);
    EXPECT_EQ(openDbf(path).count(), 2) << "the old file stays";
    // This part runs where GDAL's command-line tool is installed; elsewhere the test passes
    // without it.
    if (std::system("which ogrinfo >/dev/null 2>&1") == 0) {
        FILE* pipe = popen(("ogrinfo -al " + path + " 2>&1").c_str(), "r");
        std::string text(3000, 0);
        text.resize(fread(text.data(), 1, text.size(), pipe));
        pclose(pipe);
        EXPECT_NE(text.find("Value (Integer64) = -5"), std::string::npos) << text;
        EXPECT_NE(text.find("= M\xC3\xBCll"), std::string::npos) << text;
    }
    writeDbf(path, back);
    writeDbf(path, base.createTable("ids", {.fields = {{"ObjectID", FieldType::integer}}, .idName = "Row"}));
    // Here the table comes from the very file that is replaced.
    writeDbf(path, openDbf(path));
    EXPECT_EQ(openDbf(path).schema().fields[0].name, "ObjectID") << "the file's own fields keep their names";

    writeDbf(path, back);
    // A truncated file is refused, or read up to its end.
    const std::string whole = readFile(path);
    // Only `Failure` is caught, so any other exception fails the test. Steps of 7 share no factor
    // with the 32 bytes of a column's description, so the cuts fall on changing places within it.
    for (size_t length = 0; length < whole.size(); length += 7) {
        replaceFile(path, whole.substr(0, length));
        try {
            openDbf(path);
        } catch (const Failure&) {}
    }
    std::filesystem::remove_all(folder);
}

// Gives each test a folder of its own and removes it afterwards with all that lies beside the
// table, such as .shp, .shx and .cpg files.
class DbfChanges : public testing::Test {
protected:
    void SetUp() override {
        // mkdtemp writes the final name into this array, so it can't be a constant.
        char pattern[] = "/tmp/vexa-dbf-XXXXXX";
        folder = mkdtemp(pattern);
        path = folder + "/t.dbf";
    }
    void TearDown() override { std::filesystem::remove_all(folder); }
    // Changes a value of a table in the same way as hosts do.
    static void put(Table& table, int64_t id, int field, const Value& value) {
        // `update` gets the whole row although one value differs. The tests with several open
        // tables rely on that: the other values may be out of date and must not reach the file.
        // Ids start at 1 and fields at 0.
        Row row = *table.get(id);
        row.values[static_cast<size_t>(field)] = value;
        table.update(row);
        table.database().keep();
    }
    std::string folder, path;
};

// Some programs store all numbers of a raster's attribute table as reals.
TEST_F(DbfChanges, ValuesOfPixelsAreWhole) {
    // The same real number goes into two files. Under the name of a raster's attribute table it
    // comes back as an integer field, under a plain name as a real one.
    Table rows = Database::inMemory().createTable("rows", {.fields = {{.name = "VALUE", .type = FieldType::real}}});
    rows.insert({.values = {12.0}});
    for (const auto& [name, type] : {std::pair("/a.tif.vat.dbf", FieldType::integer), {"/a.dbf", FieldType::real}}) {
        writeDbf(folder + name, rows);
        const Table found = openDbf(folder + name);
        EXPECT_EQ(found.schema().fields[0].type, type);
        EXPECT_EQ(numberOf(found.get(1)->values[0]), 12);
    }
}

// `second` is opened before `first` changes anything, so its copy of the row may still hold 1 in A
// and the point (3, 4). When it keeps its new B, neither of these may replace the 10 and the point
// (30, 40) that are already in the files.
TEST_F(DbfChanges, TwoWhoChangeOneRowOfAShapefileKeepBoth) {
    const std::string shapes = folder + "/s.shp";
    createShapefile(shapes,
                    {.fields = {{"A", FieldType::integer}, {"B", FieldType::integer}}, .shape = ShapeKind::point});
    Table first = openShapefile(shapes);
    first.insert({.values = {int64_t{1}, int64_t{2}}, .shape = {.kind = ShapeKind::point, .points = {{3, 4}}}});
    first.database().keep();

    // Opened anew, both tables start from the same state of the files.
    first = openShapefile(shapes);
    Table second = openShapefile(shapes);
    const auto change = [](Table& table, auto&& edit) {
        Row row = *table.get(1);
        edit(row);
        table.update(row);
        table.database().keep();
    };
    change(first, [](Row& row) { row.values[0] = int64_t{10}; });
    change(first, [](Row& row) { row.shape.points[0] = {30, 40}; });
    change(second, [](Row& row) { row.values[1] = int64_t{20}; });
    const Row both = *openShapefile(shapes).get(1);
    EXPECT_EQ(both.values, (std::vector<Value>{int64_t{10}, int64_t{20}}));
    EXPECT_EQ(both.shape.points[0], (Coord{30, 40}));
}

// Covers a removal, a change and two insertions made through two tables, each of which must end up
// with the rows of both.
TEST_F(DbfChanges, ShowWhatOthersHaveMadeOfTheFile) {
    writeDbf(path, Database::inMemory().createTable("t", {.fields = {{"A", FieldType::integer}}}));
    Table first = openDbf(path);
    for (int64_t i = 1; i <= 4; ++i) first.insert({.values = {i}});
    first.database().keep();
    Table second = openDbf(path);
    // The removal waits in the table until `put` keeps it together with the changed value.
    second.remove(2);
    put(second, 3, 0, int64_t{30});
    // Both new rows are pending at the same time, and either could claim the place after record 4.
    // The table that keeps last has to move on to the next free one.
    first.insert({.values = {int64_t{5}}});
    second.insert({.values = {int64_t{6}}});
    first.database().keep();
    second.database().keep();
    // The values are sorted because the two tables may number and order the new rows differently.
    const auto valuesOf = [](const Table& table) {
        std::vector<Value> values;
        Cursor rows = table.search();
        for (Row row; rows.readNext(row);) values.push_back(row.values[0]);
        std::sort(values.begin(), values.end());
        return values;
    };
    const std::vector<Value> expected{int64_t{1}, int64_t{4}, int64_t{5}, int64_t{6}, int64_t{30}};
    EXPECT_EQ(valuesOf(first), expected);
    EXPECT_EQ(valuesOf(second), expected);
    // The first table turns 6 into 60. The second then finds the row only if it has noticed that,
    // and makes it 600, so the final check fails if either change is missed.
    for (Table* table : {&first, &second})  // each table may know the row by another id
        for (const int64_t id : table->idsOf({.where = "A = 6 OR A = 60"}))
            put(*table, id, 0, int64_t{std::get<int64_t>(table->get(id)->values[0]) * 10});
    EXPECT_EQ(valuesOf(openDbf(path)).back(), Value(int64_t{600}));
}

// Three threads add, change and delete their own rows and write them at intervals. They must not affect the rows of the
// others.
TEST_F(DbfChanges, ThreeWhoChangeOneFileKeepAll) {
    // Three tables take turns in random order, and `expected` records what the file has to hold in
    // the end. The generator starts from the seed, so a failing round can be repeated from the
    // number in its message.
    const TableSchema schema{.fields = {{"K", FieldType::integer}, {"V", FieldType::integer}}};
    TableSchema places = schema;
    places.shape = ShapeKind::point;
    for (unsigned seed = 0; seed < 40; ++seed) {
        // Odd seeds use a shapefile, whose records move up after deletions, and even seeds a plain
        // table, whose deleted records are only marked.
        const bool hasShapes = seed % 2;
        const std::string file = folder + "/" + std::to_string(seed) + (hasShapes ? ".shp" : ".dbf");
        if (hasShapes) createShapefile(file, places);
        else writeDbf(file, Database::inMemory().createTable("t", schema));
        const auto open = [&] { return hasShapes ? openShapefile(file) : openDbf(file); };
        std::vector<Table> tables{open(), open(), open()};
        std::map<int64_t, int64_t> expected;
        std::mt19937 random(seed);
        for (int64_t step = 0; step < 60; ++step) {
            const int64_t who = random() % 3, value = random() % 1000;
            Table& table = tables[static_cast<size_t>(who)];
            // A key is 3 * step + who, so its remainder tells the owner and no key occurs twice:
            // step 7 of table 2 gives 23, and 23 % 3 = 2. Thus no two tables change the same row,
            // and `expected` doesn't depend on who keeps first.
            const std::vector<int64_t> own = table.idsOf({.where = "K % 3 = " + std::to_string(who)});
            // Of the eight numbers, 0 to 2 insert, 3 and 4 change, 5 deletes, and 6 and 7 keep. A
            // table without rows of its own keeps instead of changing or deleting. Changes
            // therefore pile up for a random time before they meet those of the others.
            const unsigned action = random() % 8;
            if (action < 3) {
                const int64_t key = 3 * step + who;
                table.insert(
                    {.values = {key, value}, .shape = hasShapes ? pointShape({static_cast<double>(key), 0}) : Shape()});
                expected[key] = value;
            } else if (action < 6 && !own.empty()) {
                Row row = *table.get(own[random() % own.size()]);
                const int64_t key = std::get<int64_t>(row.values[0]);
                row.values[1] = value;
                if (action == 5) {
                    table.remove(row.id);
                    expected.erase(key);
                } else {
                    table.update(row);
                    expected[key] = value;
                }
            } else {
                table.database().keep();
            }
        }
        // The first table keeps before the other two have written their last changes. It must pick
        // these up when it is read below, as must the second. The table added next shows what the
        // file itself holds.
        for (Table& table : tables) table.database().keep();
        tables.push_back(open());
        for (const Table& table : tables) {
            std::map<int64_t, int64_t> seen;
            Cursor rows = table.search();
            for (Row row; rows.readNext(row);) {
                const int64_t key = std::get<int64_t>(row.values[0]);
                // `emplace` reports a key that is already there, so a row that appears twice is
                // noticed even if both have the same value.
                EXPECT_TRUE(seen.emplace(key, std::get<int64_t>(row.values[1])).second) << key;
                if (hasShapes) {
                    // A point has its key as x, which shows whether a shape still stands beside
                    // its own attributes.
                    EXPECT_EQ(row.shape.points[0].x, static_cast<double>(key));
                }
            }
            ASSERT_EQ(seen, expected) << seed;
        }
    }
}

// Other programs remove deleted records and move up the rest, and so do shapefiles, which this table may belong to.
TEST_F(DbfChanges, RecordsThatHaveMovedAreReadAnewAndNeverWrittenInto) {
    // The shapefile's table is the file at `path`, which two more tables open directly, without
    // the shapes.
    const std::string shapes = folder + "/t.shp";
    createShapefile(shapes, {.fields = {{"A", FieldType::integer}}, .shape = ShapeKind::point});
    Table all = openShapefile(shapes);
    for (int64_t i = 1; i <= 4; ++i) all.insert({.values = {i}, .shape = pointShape({static_cast<double>(i), 0})});
    all.database().keep();
    Table reader = openDbf(path), writer = openDbf(path);
    // The change to record 3 is pending while the records move.
    Row row = *writer.get(3);
    row.values[0] = int64_t{30};
    writer.update(row);
    // Without record 1, the values 2, 3 and 4 move to the records 1 to 3. The place that `writer`
    // knows as record 3 now holds the value 4.
    all.remove(1);
    all.database().keep();
    EXPECT_EQ(reader.count(), 3);
    // Writing 30 there would destroy the 4, so `keep` has to fail. The last check finds 2, 3 and 4
    // untouched.
    EXPECT_THROW(writer.database().keep(), Failure);
    EXPECT_EQ(all.idsOf({.where = "A IN (2, 3, 4)"}).size(), 3u);
}

TEST_F(DbfChanges, OthersCanAddFieldsToAShapefile) {
    const std::string shapes = folder + "/s.shp";
    createShapefile(shapes, {.fields = {{"A", FieldType::integer}}, .shape = ShapeKind::point});
    Table first = openShapefile(shapes);
    first.insert({.values = {int64_t{1}}, .shape = pointShape({1, 0})});
    first.database().keep();
    // This table adds field B while `first` goes on with a layout of one column.
    Table second = openShapefile(shapes);
    second.addField({"B", FieldType::integer});
    put(second, 1, 1, int64_t{2});
    // Column A is still at its place, so the older table may write it. It doesn't show B, though.
    put(first, 1, 0, int64_t{10});
    EXPECT_EQ(first.get(1)->values, std::vector<Value>{int64_t{10}});
    // Adding C in `first` succeeds, but to this table C is the second field, and in the file the
    // second column is B. Writing the 3 must fail, and the file keeps 10 and 2.
    first.addField({"C", FieldType::integer});
    EXPECT_THROW(put(first, 1, 1, int64_t{3}), Failure) << "it would come to stand in B";
    EXPECT_EQ(openShapefile(shapes).get(1)->values, (std::vector<Value>{int64_t{10}, int64_t{2}}));
}

// When rows are deleted, a shapefile moves up the rest. A process that has it open must not mistake other records for
// its rows.
TEST_F(DbfChanges, RowsOfAShapefileAreFoundAgainWhenOthersDeleteSome) {
    // Two tables have a shapefile open while one of them deletes rows twice, once before and once
    // after the other has made a change that it hasn't kept.
    const std::string shapes = folder + "/s.shp";
    createShapefile(shapes, {.fields = {{"A", FieldType::integer}}, .shape = ShapeKind::point});
    const auto row = [](int64_t value) {
        return Row{.values = {value}, .shape = {.kind = ShapeKind::point, .points = {{static_cast<double>(value), 0}}}};
    };
    Table first = openShapefile(shapes);
    for (int64_t i = 1; i <= 9; ++i) first.insert(row(i));
    first.database().keep();

    Table second = openShapefile(shapes);
    // This copy is taken before any deletion and is used for an update afterwards, when the row no
    // longer has its old record number.
    Row last = *second.get(8);
    // Of nine rows two are deleted and one is added, which leaves the 8 counted below. The other
    // table must find row 4 with its new value although its record is now the third.
    for (const int64_t id : {2, 5}) first.remove(id);
    put(first, 4, 0, int64_t{40});
    first.insert(row(10));
    first.database().keep();
    EXPECT_EQ(second.count(), 8);
    EXPECT_FALSE(second.get(5));
    EXPECT_EQ(second.get(4)->values[0], Value(int64_t{40}));
    last.values[0] = int64_t{80};
    second.update(last);
    EXPECT_EQ(second.count(), 8) << "what isn't kept yet stays";
    // Deleting row 1 moves the records again while the 80 for row 8 is pending. That change has to
    // follow its row to the new place.
    first.remove(1);  // between a change and `keep`
    first.database().keep();
    second.database().keep();

    const auto valuesOf = [](const Table& table) {
        std::vector<int64_t> values;
        Cursor rows = table.search();
        for (Row one; rows.readNext(one);) {
            values.push_back(std::get<int64_t>(one.values[0]));
            // Each x was set from the first value of its row. 40 and 80 were made from 4 and 8 and
            // so are divided by ten, while 10 was inserted as such. A value beside a wrong shape
            // fails here.
            EXPECT_EQ(one.shape.points[0].x, values.back() % 10    ? values.back()
                                             : values.back() == 10 ? 10
                                                                   : values.back() / 10);
        }
        std::sort(values.begin(), values.end());
        return values;
    };
    const std::vector<int64_t> expected{3, 6, 7, 9, 10, 40, 80};
    EXPECT_EQ(valuesOf(first), expected);
    EXPECT_EQ(valuesOf(second), expected);
    EXPECT_EQ(valuesOf(openShapefile(shapes)), expected);
}

// After a deletion, packed files replace the old ones one by one. The process may be killed between any two steps.
TEST_F(DbfChanges, ShapefilesAreWholeAfterAKilledProcessHasDeletedRows) {
    // Makes a shapefile with the values from `first` to 4, each also the x of its point.
    const auto write = [&](const std::string& name, int64_t first) {
        createShapefile(folder + "/" + name + ".shp",
                        {.fields = {{"A", FieldType::integer}}, .shape = ShapeKind::point});
        Table table = openShapefile(folder + "/" + name + ".shp");
        for (int64_t i = first; i < 5; ++i)
            table.insert({.values = {i}, .shape = pointShape({static_cast<double>(i), 0})});
        table.database().keep();
    };
    const std::string old = folder + "/s", packed = folder + "/s_packed";
    // The exchange takes six steps: removing the old file and renaming the packed one, for .dbf,
    // .shp and .shx in turn. Every stop after 1 to 5 steps is tried. After three steps, for
    // example, the table is new, the .shp is gone and the .shx is old.
    for (int steps = 1; steps <= 5; ++steps) {
        write("s", 0);
        write("s_packed", 2);
        for (int step = 0; step < steps; ++step) {
            const std::string part = std::array{".dbf", ".shp", ".shx"}[static_cast<size_t>(step / 2)];
            if (step % 2 == 0) std::filesystem::remove(old + part);
            else std::filesystem::rename(packed + part, old + part);
        }
        // Opening has to finish the exchange. The packed files hold 2, 3 and 4, so `next` ends at
        // 5, and rows of the old five files' worth of data must not show up.
        Cursor rows = openShapefile(old + ".shp").search();
        int64_t next = 2;
        for (Row row; rows.readNext(row); ++next) {
            EXPECT_EQ(row.values[0], Value(next)) << steps;
            EXPECT_EQ(row.shape.points[0].x, static_cast<double>(next)) << steps;
        }
        EXPECT_EQ(next, 5) << steps;
        EXPECT_FALSE(std::filesystem::exists(packed + ".shp")) << steps;
        // The renaming above leaves this side file behind, and the next round should start without
        // it.
        std::filesystem::remove(packed + ".cpg");
    }
    // an unrelated shapefile with the name that GDAL gives to packed files
    write("s", 0);
    // These are ten rows from -5 to 4, more than the five of the other file, so they can't be what
    // a deletion left of it. With the .dbf missing, the shapes must still open on their own, and
    // the ten rows must stay where they are.
    write("s_packed", -5);
    std::filesystem::remove(old + ".dbf");
    EXPECT_EQ(openShapefile(old + ".shp").count(), 5);
    EXPECT_EQ(openShapefile(packed + ".shp").count(), 10);
}

TEST_F(DbfChanges, ShapesKeepTheirAttributes) {
    // GDAL makes the file here, with each N equal to the x of its point, and later reads what was
    // changed. This shows whether another reader still pairs shapes and attributes rightly.
    GDALAllRegister();
    const auto driver = GDALGetDriverByName("ESRI Shapefile");
    GDALDatasetH file = GDALCreate(driver, (folder + "/t.shp").c_str(), 0, 0, 0, GDT_Unknown, nullptr);
    OGRLayerH layer = GDALDatasetCreateLayer(file, "t", nullptr, wkbPoint, nullptr);
    const OGRFieldDefnH field = OGR_Fld_Create("N", OFTInteger);
    OGR_L_CreateField(layer, field, true);
    // The layer keeps its own copy of the definition, so this one can go.
    OGR_Fld_Destroy(field);
    for (int i = 0; i < 5; ++i) {
        const OGRFeatureH feature = OGR_F_Create(OGR_L_GetLayerDefn(layer));
        OGR_F_SetFieldInteger(feature, 0, i);
        const OGRGeometryH point = OGR_G_CreateGeometry(wkbPoint);
        OGR_G_SetPoint_2D(point, 0, i, 0);
        // The feature takes over the point, which therefore isn't destroyed separately.
        OGR_F_SetGeometryDirectly(feature, point);
        EXPECT_EQ(OGR_L_CreateFeature(layer, feature), OGRERR_NONE);
        OGR_F_Destroy(feature);
    }
    // Closing writes what GDAL still holds in memory, so it must come before the file is opened in
    // another way.
    GDALClose(file);

    // The row is removed from the table alone. Its record stays, marked as deleted, and GDAL skips
    // it together with its shape. If the records moved up instead, each later N would stand beside
    // the wrong x.
    Table table = openDbf(path);
    table.remove(2);
    table.database().keep();
    file = GDALOpenEx((folder + "/t.shp").c_str(), GDAL_OF_VECTOR, nullptr, nullptr, nullptr);
    layer = GDALDatasetGetLayer(file, 0);
    int seen = 0;
    while (const OGRFeatureH feature = OGR_L_GetNextFeature(layer)) {
        EXPECT_EQ(OGR_F_GetFieldAsInteger(feature, 0), OGR_G_GetX(OGR_F_GetGeometryRef(feature), 0));
        OGR_F_Destroy(feature);
        ++seen;
    }
    EXPECT_EQ(seen, 4);
    GDALClose(file);

    // Deleting a row together with its shape moves up the remaining records, too.
    Table shapes = openShapefile(folder + "/t.shp");
    // This removes N = 0 together with its shape, so the files are packed, without the record
    // marked before either. The open table still knows the row with N = 3 by the id 4, and the 30
    // must land beside x = 3.
    shapes.remove(1);
    shapes.database().keep();
    put(shapes, 4, 0, int64_t{30});
    Cursor rows = openShapefile(folder + "/t.shp").search();
    std::vector<std::pair<Value, double>> left;
    for (Row row; rows.readNext(row);) left.emplace_back(row.values[0], row.shape.points[0].x);
    EXPECT_EQ(left, (std::vector<std::pair<Value, double>>{{int64_t{2}, 2}, {int64_t{30}, 3}, {int64_t{4}, 4}}));
}

// Checks the file byte for byte after small changes, then makes two changes that require rewriting
// it as a whole and compares the values.
TEST_F(DbfChanges, CellsKeepTheirTypesAndTheRestItsBytes) {
    // A file as other programs write it: a memo, a binary integer, a logical value, a number with decimals, a wide
    // text.
    std::string bytes(32, 0), records;
    // The widths add up to 28, and the deletion mark makes 29 bytes per record. Within it, MEMO
    // starts at 1, BIN at 11, YES at 15, PART at 16 and TEXT at 24.
    const struct {
        const char* name;
        char type;
        int width, decimals;
    } columns[] = {
        {"MEMO", 'M', 10, 0}, {"BIN", 'I', 4, 0}, {"YES", 'L', 1, 0}, {"PART", 'N', 8, 2}, {"TEXT", 'C', 5, 0}};
    for (const auto& column : columns) {
        std::string one(32, 0);
        one.replace(0, strlen(column.name), column.name);
        one[11] = column.type;
        one[16] = static_cast<char>(column.width);
        one[17] = static_cast<char>(column.decimals);
        bytes += one;
    }
    bytes += '\r';
    // 2c 01 in little-endian order is 0x12c, or 300. PART ends at its first zero byte, so the 9
    // after it must not be read.
    records +=
        " "
        "         7" +
        std::string("\x2c\x01\0\0", 4) + "T" + std::string("1.50\0 9\0", 8) +  // some programs end numbers with a 0
        "M\xFCll ";
    // The star marks this record as deleted, so row 2 doesn't exist, yet the next record still
    // counts as the third.
    records +=
        "*"
        "         8" +
        std::string("\x2d\x01\0\0", 4) +
        "F"
        "    2.50"
        "gone ";
    records +=
        " "
        "         9" +
        std::string("\x2e\x01\0\0", 4) +
        "?"
        "        "
        "     ";
    bytes[0] = '\x30';
    bytes[4] = 3;
    // The header takes 32 + 5 * 32 + 1 = 193 bytes, which fits into the one byte set here.
    bytes[8] = static_cast<char>(bytes.size());
    bytes[10] = 29;
    bytes[29] = 3;
    const size_t head = bytes.size();
    bytes += records;
    replaceFile(path, bytes + '\x1a');

    Table table = openDbf(path);
    EXPECT_EQ(table.get(1)->values, (std::vector<Value>{"7", int64_t{300}, int64_t{1}, 1.5, "M\xC3\xBCll"}));
    EXPECT_FALSE(table.get(2));
    EXPECT_TRUE(isNull(table.get(3)->values[2]));
    put(table, 1, 3, 2.25);
    put(table, 3, 2, int64_t{1});
    put(table, 3, 1, int64_t{-2});
    // `bytes` follows the three changes by hand. The third record begins at 2 * 29 = 58, its YES
    // is at 15 and its BIN at 11, where -2 is FE FF FF FF.
    bytes.replace(head + 16, 8, "    2.25");
    bytes[head + 58 + 15] = 'T';
    bytes.replace(head + 58 + 11, 4, "\xFE\xFF\xFF\xFF");
    EXPECT_EQ(readFile(path), bytes + '\x1a');
    // With two decimals this takes 12 characters and without padding 11, but the column has 8.
    // Only whole numbers widen a column, so it is refused.
    EXPECT_THROW(put(table, 1, 3, 123456789.5), Failure) << "too wide";
    // A refused value must not block later changes of the same row. This one equals what the file
    // holds, so the bytes stay the same.
    EXPECT_NO_THROW(put(table, 1, 2, int64_t{1})) << "one value keeps no others out";
    EXPECT_EQ(readFile(path), bytes + '\x1a');
    table = openDbf(path);
    EXPECT_THROW(put(table, 1, 0, "8"), Failure) << "a memo's place";

    // A new field and characters that the code page lacks leave all other values unchanged.
    table = openDbf(path);
    // The file has no room for another column in its records, so this rewrites it. The name has a
    // letter outside ASCII and must survive in the file's code page.
    table.addField({"GR\xC3\x96SSE", FieldType::integer});
    put(table, 3, 5, int64_t{5});
    EXPECT_EQ(openDbf(path).schema().fields[5].name, "GR\xC3\x96SSE");
    put(table, 3, 4, "\xD0\x9C\xD0\xB8");
    table = openDbf(path);
    EXPECT_EQ(table.get(1)->values, (std::vector<Value>{"7", int64_t{300}, int64_t{1}, 2.25, "M\xC3\xBCll", Value()}));
    EXPECT_EQ(table.get(3)->values,
              (std::vector<Value>{"9", int64_t{-2}, int64_t{1}, Value(), "\xD0\x9C\xD0\xB8", int64_t{5}}));
    EXPECT_FALSE(table.get(2));
}

// The code page is given by a mark in the header, or by a .cpg file in various spellings.
TEST_F(DbfChanges, TextsOfAnyCodePageAreRead) {
    // The cases show the order of precedence: a known name in the .cpg file wins over the mark,
    // while an unknown one leaves the decision to the mark. With neither, the bytes themselves
    // decide between Latin letters and UTF-8. The last letter of the Polish word is 9F in
    // Windows-1250 but BC in ISO 8859-2, so mixing up the two would show.
    const struct {
        char mark;
        const char *cpgName, *cpg, *cell, *text;
    } cases[] = {{'\x4D', "", "", "\xCB\xAE\xCC\xEF", "\u6C34\u7530"},
                 {'\x13', "", "", "\x90\x85\x93\x63\x90", "\u6C34\u7530"},  // the last character was cut in the file
                 {'\x26', "", "", "\x8B\xA5\xE1", "\u041B\u0435\u0441"},
                 {'\xCB', "", "", "\xC4\xDC\xF3\xEF\xF2", "\u0394\u03AC\u03C3\u03BF\u03C2"},
                 {'\0', "", "", "M\xFCll", "M\u00FCll"},
                 {'\0', "", "", "M\xC3\xBCll", "M\u00FCll"},  // copied without its .cpg file
                 {'\x4D', "t.CPG", "1251\r\n", "\xCB\xE5\xF1", "\u041B\u0435\u0441"},
                 {'\0', "t.cpg", "ANSI 1250", "\xA3\xF3\x64\x9F", "\u0141\u00F3d\u017A"},
                 {'\0', "t.cpg", "88592", "\xA3\xF3\x64\xBC", "\u0141\u00F3d\u017A"},
                 {'\0', "t.cpg", "8859-2", "\xA3\xF3\x64\xBC", "\u0141\u00F3d\u017A"},
                 {'\xC9', "t.cpg", "klingon", "\xCB\xE5\xF1", "\u041B\u0435\u0441"}};
    for (const auto& one : cases) {
        writeDbf(path, Database::inMemory().createTable("t", {.fields = {{"A", FieldType::text, 9}}}));
        // `writeDbf` may leave a .cpg file, and so may the previous case, which would override the
        // mark under test.
        std::filesystem::remove(folder + "/t.cpg");
        std::filesystem::remove(folder + "/t.CPG");
        std::string bytes = readFile(path), cell = one.cell;
        // The header is patched for two records. The final byte of the empty file is dropped and
        // put back after them. Each record has ten bytes: a blank as the deletion mark and nine
        // for the cell.
        bytes[4] = 2;
        bytes[29] = one.mark;
        bytes.pop_back();
        cell.resize(9, ' ');
        replaceFile(path, bytes + " " + cell + " other    \x1a");
        if (*one.cpgName) replaceFile(folder + "/" + one.cpgName, one.cpg);
        Table table = openDbf(path);
        EXPECT_EQ(table.get(1)->values[0], Value(one.text));
        // A character that none of these code pages has: the file is converted to UTF-8.
        put(table, 2, 0, "\xE1\xBC\x80");
        EXPECT_EQ(openDbf(path).get(1)->values[0], Value(one.text));
    }
}

TEST_F(DbfChanges, FilesBehindLinksAreWrittenWhereTheyLie) {
    // The Polish text can't be stored as Latin-1, so the file is converted and replaced as a
    // whole. That must happen to the file behind the link: if the link itself were replaced,
    // `path` would still read as x.
    Table made = Database::inMemory().createTable("t", {.fields = {{"A", FieldType::text, 9}}});
    made.insert({.values = {"x"}});
    writeDbf(path, made);
    std::filesystem::remove(folder + "/t.cpg");  // without it the file is read as Latin-1
    const std::string link = folder + "/link.dbf";
    std::filesystem::create_symlink(path, link);
    Table table = openDbf(link);
    put(table, 1, 0, "\u0141\u00F3d\u017A");
    for (const std::string& name : {path, link})
        EXPECT_EQ(openDbf(name).get(1)->values[0], Value("\u0141\u00F3d\u017A"));
}

// Shapefiles of other programs, with their own column widths and code pages.
TEST_F(DbfChanges, ShapefilesOfOthersKeepAllThatIsWrittenOrRefuseIt) {
    GDALAllRegister();
    const std::string shapes = folder + "/t.shp";
    const GDALDatasetH file =
        GDALCreate(GDALGetDriverByName("ESRI Shapefile"), shapes.c_str(), 0, 0, 0, GDT_Unknown, nullptr);
    const OGRLayerH layer = GDALDatasetCreateLayer(file, "t", nullptr, wkbPoint, nullptr);  // in Latin-1
    const OGRFieldDefnH name = OGR_Fld_Create("N", OFTString), area = OGR_Fld_Create("AREA", OFTReal);
    // A column of 19 characters with 11 decimals leaves 7 digits before the point.
    OGR_Fld_SetWidth(area, 19);
    OGR_Fld_SetPrecision(area, 11);
    OGR_L_CreateField(layer, name, true);
    OGR_L_CreateField(layer, area, true);
    OGR_Fld_Destroy(name);
    OGR_Fld_Destroy(area);
    GDALClose(file);
    const CommaLocale commas;
    Table table = openShapefile(shapes);
    // Too many digits beside the column's 11 decimals.
    table.insert({.values = {"M\u00FCll", 12345678.5}, .shape = pointShape({1, 0})});
    table.insert({.values = {"Ort", 1.0}, .shape = pointShape({2, 0})});
    table.database().keep();
    put(table, 2, 0, "\u0141\u00F3d\u017A");
    EXPECT_THROW(put(table, 2, 1, 1e20), Failure) << "it would be cut to another number";
    // The extension is in upper case and the text starts with a UTF-8 byte order mark. Neither may
    // hide the reference system.
    replaceFile(folder + "/t.PRJ", "\xEF\xBB\xBF" + SpatialReference::fromCode(32633).prjText());
    const Table back = openShapefile(shapes);
    EXPECT_EQ(back.schema().reference.code(), 32633);
    EXPECT_EQ(back.get(1)->values, (std::vector<Value>{"M\u00FCll", 12345678.5}));
    EXPECT_EQ(back.get(2)->values, (std::vector<Value>{"\u0141\u00F3d\u017A", 1.0}));
}

// GDAL knows no code page for these.
TEST_F(DbfChanges, ShapefilesAreInTheCodePageOfTheirTable) {
    // `place` has six bytes and is overwritten below with texts of the same length, so that no
    // offset in the file changes.
    const std::string shapes = folder + "/t.shp", place = "M__ll ";
    createShapefile(shapes, {.fields = {{"A", FieldType::text, 250}}, .shape = ShapeKind::point});
    {
        Table made = openShapefile(shapes);
        Transaction all(made.database());
        // Only the last row gets the text that can reveal the code page. With 251 bytes per record
        // it starts beyond 75000, past the first 65536 bytes in which the layout looks for the
        // code page. The 299 rows before it are plain ASCII.
        for (int i = 1; i <= 300; ++i)
            made.insert({.values = {i < 300 ? "x" : place + "."}, .shape = pointShape({1, 0})});
        all.commit();
        made.database().keep();
    }
    const std::string table = readFile(path);
    const struct {
        char mark;
        const char *cpg, *cells;
    } cases[] = {{'\0', "", "M\xFCll  "},
                 {'\x57', "ANSI 1252", "M\xFCll  "},
                 {'\0', "", "M\xC3\xBCll "},
                 {'\xFF', "", "M\xC3\xBCll "}};
    // Row 1 gets a new text with the same letter that row 300 already has in the given encoding.
    // If the two were written and read in different code pages, one of them would come back
    // garbled.
    for (const auto& [mark, cpg, cells] : cases) {
        std::string bytes = table;
        bytes[29] = mark;
        bytes.replace(bytes.rfind(place), place.size(), cells);
        replaceFile(path, bytes);
        replaceFile(folder + "/t.cpg", cpg);
        Table opened = openShapefile(shapes);
        put(opened, 1, 0, "M\u00FCll");
        for (const int64_t row : {1, 300})
            EXPECT_EQ(textOf(openShapefile(shapes).get(row)->values[0]).substr(0, 5), "M\u00FCll") << cpg << cells;
    }
    const std::string name = "\u00C4";
    // The two bytes of this letter replace the A and the zero after it in the first column's name,
    // which starts at offset 32.
    replaceFile(path, std::string(table).replace(32, name.size(), name));
    EXPECT_EQ(openShapefile(shapes).schema().fields[0].name, name) << "nothing else tells the code page";

    replaceFile(path, table);
    // ASCII bytes mean the same in each of these code pages, so the table can take on whichever
    // one the new text needs.
    for (const char* text : {"M\u00FCll", "\u0394"}) {
        Table opened = openShapefile(shapes);
        put(opened, 1, 0, text);
        EXPECT_EQ(openShapefile(shapes).get(1)->values[0], Value(text)) << "ASCII leaves room for all letters";
    }

    // Polish texts look like French ones, so the table can't be converted for a Greek letter.
    const std::string polish = std::string(table).replace(table.rfind(place), place.size(), "\xA3\xF3\x64\x9F  ");
    replaceFile(path, polish);
    Table opened = openShapefile(shapes);
    // The change is refused and the file stays as it was, but the open table still holds the
    // letter for later.
    EXPECT_THROW(put(opened, 1, 0, "\u0394"), Failure);
    EXPECT_TRUE(readFile(path) == polish);
    // Now the code page is known, so the next `keep` can convert the file. It is caused by a
    // change to row 2 and has to write the pending letter of row 1 as well.
    replaceFile(folder + "/t.cpg", "1250");
    put(opened, 2, 0, "y");
    const Table back = openShapefile(shapes);
    EXPECT_EQ(textOf(back.get(1)->values[0]), "\u0394") << "it was kept until the code page was known";
    EXPECT_EQ(textOf(back.get(300)->values[0]).substr(0, 7), "\u0141\u00F3d\u017A");

    replaceFile(path, "");
    EXPECT_EQ(openShapefile(shapes).count(), 300) << "shapes can be read without their table";
}

// Some programs make columns only as wide as their widest value.
TEST_F(DbfChanges, WholeNumbersWidenTheirColumn) {
    // Covers an integer column, a floating one and one with decimals, each too narrow for -30000,
    // while two other tables have the file open in its old layout.
    struct Kind {
        char type;
        int width, decimals;
    };
    for (const auto& [type, width, decimals] : {Kind{'N', 1, 0}, {'F', 4, 0}, {'N', 5, 2}}) {
        SCOPED_TRACE(std::string(1, type) + " " + std::to_string(width));
        Table made = Database::inMemory().createTable(
            "t", {.fields = {{"A", FieldType::text, width}, {"B", FieldType::text, 5}}});
        for (const char* digit : {"1", "2", "3", "4"}) made.insert({.values = {digit, "x"}});
        writeDbf(path, made);
        std::string bytes = readFile(path);
        // The column is written as text and then turned into a number column by patching its type
        // and decimals, which gives widths as small as 1.
        bytes[32 + 11] = type;
        bytes[32 + 17] = static_cast<char>(decimals);
        replaceFile(path, bytes);
        // Columns with decimals and those of type F are read as reals, so the expected values need
        // the same type.
        const auto number = [&](int64_t whole) {
            return type == 'N' && decimals == 0 ? Value(whole) : Value(static_cast<double>(whole));
        };
        Table one = openDbf(path), two = openDbf(path), three = openDbf(path);
        one.remove(2);
        // The number takes 6 characters, or 9 with two decimals, so each of these columns grows to
        // 11. That rewrites the file and moves column B within its records.
        put(one, 3, 0, number(-30000));
        // This table still has the old offsets. The text has to go to the new place of B and not
        // into the widened number.
        put(two, 3, 1, "two");
        EXPECT_EQ(two.get(3)->values, (std::vector<Value>{number(-30000), "two"})) << "who had it open goes on";
        three.insert({.values = {number(10), "three"}});
        three.database().keep();
        const Table all = openDbf(path);
        // The deleted record 2 stays in the rewritten file, so 3 and 4 keep their ids and the new
        // row gets 5.
        EXPECT_EQ(all.idsOf({}), (std::vector<int64_t>{1, 3, 4, 5}));
        EXPECT_EQ(all.get(3)->values, (std::vector<Value>{number(-30000), "two"}));
        EXPECT_EQ(all.get(4)->values, (std::vector<Value>{number(4), "x"}));
    }
}

// Covers two open tables that change different cells of one row and then each add a row.
TEST_F(DbfChanges, OfTwoWhoHaveItOpenBothStay) {
    Database base = Database::inMemory();
    Table made = base.createTable("t", {.fields = {{"A", FieldType::integer}, {"B", FieldType::text, 5}}});
    for (int i = 0; i < 3; ++i) made.insert({0, {int64_t{i}, "x"}, {}});
    writeDbf(path, made);
    Table one = openDbf(path), two = openDbf(path);
    put(one, 1, 0, int64_t{10});
    put(two, 1, 1, "two");
    put(two, 3, 0, int64_t{30});
    one.insert({0, {int64_t{4}, "one"}, {}});
    one.database().keep();
    // The other table has already filled record 4, so this row goes to record 5, whatever id it
    // has here. The change to 6 below must follow it there and leave the other's row alone.
    const int64_t id = two.insert({0, {int64_t{5}, "two"}, {}});
    two.database().keep();
    put(two, id, 0, int64_t{6});
    const Table both = openDbf(path);
    EXPECT_EQ(both.count(), 5);
    EXPECT_EQ(both.get(1)->values, (std::vector<Value>{int64_t{10}, "two"}));
    EXPECT_EQ(both.get(3)->values[0], Value(int64_t{30}));
    EXPECT_EQ(both.get(4)->values, (std::vector<Value>{int64_t{4}, "one"}));
    EXPECT_EQ(both.get(5)->values, (std::vector<Value>{int64_t{6}, "two"}));
}

}  // namespace
}  // namespace vexa

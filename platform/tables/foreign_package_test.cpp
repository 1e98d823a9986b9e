// Tests with GeoPackages as other programs create them.
#include "platform/com/error.h"
#include "platform/core/file.h"
#include "platform/tables/connection.h"
#include "platform/tables/objects.h"
#include "platform/tables/table.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <gdal.h>
#include <ogr_api.h>
#include <ogr_srs_api.h>
#include <sys/wait.h>
#include <unistd.h>

namespace vexa {
namespace {

// Checks that tables made by GDAL or by plain SQL can be read and changed through Database, and
// that GDAL understands what was written. Each test starts with an empty GeoPackage in a temporary
// folder of its own and fills it through the GDAL handle or a raw Connection. The handle must be
// closed before the file is opened another way, since GDAL may hold back changes until then.
// Several tests reopen the file with GDAL at the end to compare what it finds.
class ForeignPackage : public testing::Test {
protected:
    void SetUp() override {
        // A writable array, because mkdtemp replaces the X characters in place.
        char pattern[] = "/tmp/vexa-package-XXXXXX";
        folder = mkdtemp(pattern);
        path = folder + "/theirs.gpkg";
        GDALAllRegister();
        // Zero width, height and bands ask for a file without a raster, which leaves room for
        // vector layers.
        file = GDALCreate(GDALGetDriverByName("GPKG"), path.c_str(), 0, 0, 0, GDT_Unknown, nullptr);
    }
    void TearDown() override {
        close();
        std::filesystem::remove_all(folder);
    }
    void close() {
        // Clears the handle while closing, so that TearDown can call this again after a test has
        // done so.
        if (file) GDALClose(std::exchange(file, nullptr));
    }
    // The layer belongs to the open file, so the returned handle is valid until close(). The
    // reference and the field definition are only needed for the calls and are released here.
    OGRLayerH layer(const char* name, OGRwkbGeometryType type, const char* field, OGRFieldType fieldType) {
        const OGRSpatialReferenceH reference = OSRNewSpatialReference(nullptr);
        OSRImportFromEPSG(reference, 32633);
        const OGRLayerH made = GDALDatasetCreateLayer(file, name, reference, type, nullptr);
        OSRDestroySpatialReference(reference);
        const OGRFieldDefnH definition = OGR_Fld_Create(field, fieldType);
        OGR_L_CreateField(made, definition, true);
        OGR_Fld_Destroy(definition);
        return made;
    }
    static void add(OGRLayerH layer, int64_t id, const char* wkt, const char* value) {
        const OGRFeatureH feature = OGR_F_Create(OGR_L_GetLayerDefn(layer));
        OGR_F_SetFID(feature, id);
        OGR_F_SetFieldString(feature, 0, value);
        OGRGeometryH shape = nullptr;
        // The parser moves the pointer it is given past the text it has read, so it gets a copy
        // and a pointer of its own.
        std::string text = wkt;
        char* rest = text.data();
        EXPECT_EQ(OGR_G_CreateFromWkt(&rest, nullptr, &shape), OGRERR_NONE);
        // Hands the shape over to the feature, which frees it. Destroying it here as well would
        // free it twice.
        OGR_F_SetGeometryDirectly(feature, shape);
        EXPECT_EQ(OGR_L_CreateFeature(layer, feature), OGRERR_NONE);
        OGR_F_Destroy(feature);
    }
    std::string folder, path;
    GDALDatasetH file = nullptr;
};

// The words table has a text key but still SQLite's hidden rowid, the tight one has no rowid at
// all, and the view has no key. Rows must be found by id in each of them, though only the first
// can be changed.
TEST_F(ForeignPackage, ViewsAndTablesWithoutWholeKeysGiveAllRows) {
    close();
    {
        Connection raw(path, SQLITE_OPEN_READWRITE);
        raw.runScript(R"(
            CREATE TABLE words (word TEXT PRIMARY KEY, size INTEGER);
            CREATE TABLE tight (word TEXT PRIMARY KEY, size INTEGER) WITHOUT ROWID;
            WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 3000)
                INSERT INTO words SELECT 'w' || i, i FROM n;
            INSERT INTO tight SELECT * FROM words;
            CREATE VIEW seen AS SELECT word, size FROM words;
            INSERT INTO gpkg_contents (table_name, data_type, identifier) VALUES
                ('words', 'attributes', 'words'), ('tight', 'attributes', 'tight'), ('seen', 'attributes', 'seen');)");
    }
    const Database base = Database::open(path);
    // The words come last because their update sets a size to -1. The view shows the same rows,
    // and would count 2989 instead of 2990 if it came later.
    for (const char* name : {"seen", "tight", "words"}) {
        Table table = base.table(name);
        int64_t sum = 0, ids = 0, count = 0;
        Cursor rows = table.search({.where = "size > 10"});
        for (Row row; rows.readNext(row); ++count) {
            sum += std::get<int64_t>(row.values[1]);
            ids += row.id;
        }
        EXPECT_EQ(count, 2990) << name;
        // The sizes 1 to 3000 add up to 4501500, and the ten that the filter leaves out to 55.
        EXPECT_EQ(sum, 3000 * 3001 / 2 - 55) << name;
        // Row i was inserted as number i, so ids and sizes have equal sums. This also shows that a
        // view's ids count all its rows: numbering just the 2990 matches would give 4471545.
        EXPECT_EQ(ids == sum, table.name() != "tight") << "its rows lie in the order of the words";
        const std::vector<int64_t> found = table.idsOf({.where = "word = 'w77'"});
        ASSERT_EQ(found.size(), 1u) << name;
        Row row = *table.get(found[0]);
        EXPECT_EQ(row.values[1], Value(int64_t{77})) << name;
        row.values[1] = int64_t{-1};
        // The row is the same kind of value for all three tables, so the refusal must come from
        // the table itself.
        if (table.name() == "words") table.update(row);
        else EXPECT_THROW(table.update(row), Failure) << name;
    }
    // The change made through the table of words is visible in the view above it.
    EXPECT_EQ(base.table("seen").count({.where = "size < 0"}), 1);
}

// Uses shapes that are no plain polygons. Both have to take part in an area search, and the curve
// has to survive a change to another field of its row.
TEST_F(ForeignPackage, CurvesAndCollectionsDontStopASearch) {
    const OGRLayerH all = layer("all", wkbUnknown, "day", OFTDate);
    add(all, 1, "CURVEPOLYGON (CIRCULARSTRING (0 0, 1 1, 2 0, 1 -1, 0 0))", "2024/02/28");
    add(all, 2, "GEOMETRYCOLLECTION (POINT (1 0), POLYGON ((0 0, 1 0, 1 1, 0 0)))", "2024/02/29");
    add(all, 3, "POLYGON ((5 5, 6 5, 6 6, 5 5))", "2024/03/01");
    close();
    // Reads the stored bytes past the table layer, which gives curves as straight pieces. The name
    // is in quotes because ALL is an SQL keyword.
    const auto curve = [&] {
        Connection raw(path, SQLITE_OPEN_READONLY);
        Statement one(raw, "SELECT geom FROM \"all\" WHERE fid = 1");
        one.step();
        return one.value(0);
    };
    const Value before = curve();
    {
        Table table = Database::open(path).table("all");
        Row row;
        // The box cuts the circle around (1, 0) and the triangle of the collection, but lies far
        // from the third shape, which starts at (5, 5).
        Cursor rows = table.search({.area = polygonOf({0.2, 0.1, 1.5, 0.3})});
        ASSERT_TRUE(rows.readNext(row));
        // The arcs form a circle of radius 1, so its area is pi. The tolerance leaves room for the
        // straight pieces that replace them.
        EXPECT_NEAR(areaOf(row.shape), M_PI, 0.01);
        row.values[0] = "2024-02-27";
        // Changes a row while the cursor is still open. The next read must go on with the second
        // row all the same.
        table.update(row);
        ASSERT_TRUE(rows.readNext(row));
        // Half of a unit square: the point in the collection adds no area.
        EXPECT_DOUBLE_EQ(areaOf(row.shape), 0.5);
        EXPECT_FALSE(rows.readNext(row));

        EXPECT_EQ(table.idsOf({.where = "day = '2024-02-29'"}), std::vector<int64_t>{2});
        // The first id depends on the update above. The second shows that a literal with a time at
        // midnight matches a column that holds dates alone.
        EXPECT_EQ(table.idsOf({.where = "day IN ('2024-02-27', '2024-03-01T00:00:00Z')"}),
                  (std::vector<int64_t>{1, 3}));
        EXPECT_EQ(table.get(1)->values[0], Value("2024-02-27")) << "a date without a time stays one";
    }
    EXPECT_EQ(curve(), before) << "a change beside it leaves the curve alone";
}

TEST_F(ForeignPackage, GetsShapesOfTheKindsThatItDeclares) {
    layer("one", wkbPolygon, "name", OFTString);
    layer("several", wkbMultiPolygon, "name", OFTString);
    layer("way", wkbLineString25D, "name", OFTString);
    close();
    // One height for each point. The comparison of whole shapes below would notice if they were
    // lost.
    Shape way{.kind = ShapeKind::line, .points = {{0, 0}, {1, 1}}, .z = {5, 6}, .parts = {0}};
    {
        const Database base = Database::open(path);
        // The same simple polygon goes into both layers, so the second table has to store it as a
        // multipolygon. The id 0 leaves the number to the table, and the first row gets 1.
        for (const char* name : {"one", "several"}) base.table(name).insert({0, {"a"}, polygonOf({0, 0, 2, 1})});
        base.table("way").insert({0, {"a"}, way});
        EXPECT_EQ(base.table("way").get(1)->shape, way);
        EXPECT_EQ(areaOf(base.table("one").get(1)->shape), 2);
    }
    file = GDALOpenEx(path.c_str(), GDAL_OF_VECTOR, nullptr, nullptr, nullptr);
    // GDAL reports the type of each stored shape, not the one declared for the layer, so a polygon
    // left single in "several" would show up here.
    for (const auto& [name, type] :
         {std::pair("one", wkbPolygon), {"several", wkbMultiPolygon}, {"way", wkbLineString25D}}) {
        const OGRFeatureH feature = OGR_L_GetNextFeature(GDALDatasetGetLayerByName(file, name));
        EXPECT_EQ(OGR_G_GetGeometryType(OGR_F_GetGeometryRef(feature)), type) << name;
        OGR_F_Destroy(feature);
    }
}

// The shape column of these files is called "geom".
TEST_F(ForeignPackage, GetsThePointsOfCopiedRows) {
    const std::pair<const char*, OGRwkbGeometryType> kinds[] = {
        {"points", wkbPoint}, {"several", wkbMultiPoint}, {"any", wkbUnknown}, {"areas", wkbPolygon}};
    for (const auto& [name, type] : kinds) layer(name, type, "name", OFTString);
    close();
    // The field is "Name" here and "name" in the targets, so copying has to match fields
    // regardless of letter case.
    Table found = Database::inMemory().createTable(
        "found", {.fields = {{"Name"}}, .shape = ShapeKind::point, .reference = SpatialReference::fromCode(32633)});
    for (const double x : {3.0, 4.0}) found.insert({0, {"a"}, pointShape({x, 5})});
    const auto copyTo = [&](const char* name) {
        Ref<ICursor> rows;
        check(newTable(found)->Search(nullptr, rows.out()));
        CopyRows(rows.get(), nullptr, newTable(Database::open(path).table(name)).get());
    };
    for (const char* name : {"points", "several", "any"}) {
        copyTo(name);
        // The second row copied is the one with x = 4, which shows that both rows arrived and in
        // order.
        const std::optional<Row> row = Database::open(path).table(name).get(2);
        ASSERT_TRUE(row) << name;
        EXPECT_EQ(row->values[0], Value("a")) << name;
        EXPECT_EQ(row->shape.points, (std::vector<Coord>{{4, 5}})) << name;
    }
    // A point can't become a polygon, so the copy has to fail rather than store rows without their
    // shapes.
    EXPECT_THROW(copyTo("areas"), Failure);
}

// A read-only connection can't roll back the killed writer's transaction.
TEST_F(ForeignPackage, IsReadAfterItsWriterWasKilled) {
    layer("places", wkbPoint, "n", OFTInteger);
    close();
    const pid_t child = fork();
    // The child opens its own connection and passes its result on through the exit code, since a
    // failed expectation in it wouldn't reach the parent's test run.
    if (child == 0) {
        sqlite3* base = nullptr;
        // A cache of one page makes SQLite write changed pages into the file before any commit.
        // The 50000 rows need far more than that, so the file is left half changed, with a journal
        // to undo it.
        const bool isHalfDone = sqlite3_open(path.c_str(), &base) == SQLITE_OK &&
                                sqlite3_exec(base,
                                             "PRAGMA cache_size = 1; BEGIN; CREATE TABLE a AS WITH RECURSIVE c(x) AS "
                                             "(SELECT 1 UNION ALL SELECT x + 1 FROM c LIMIT 50000) SELECT x FROM c",
                                             nullptr, nullptr, nullptr) == SQLITE_OK;
        // Ends the process without closing the connection, which would roll the transaction back
        // and remove the journal.
        _exit(isHalfDone ? 0 : 1);
    }
    int status = 1;
    waitpid(child, &status, 0);
    ASSERT_EQ(status, 0);
    // Without a journal left behind, the checks below would pass without testing the recovery.
    ASSERT_TRUE(fileExists(path + "-journal"));
    EXPECT_TRUE(Database::isOne(path));
    EXPECT_EQ(Database::open(path, Database::read).table("places").count(), 0);
}

// A file that was copied while open asks for a log beside it, which nobody can create in a read-only place.
TEST_F(ForeignPackage, IsReadFromReadOnlyPlacesIfItWasCopiedWhileOpen) {
    layer("places", wkbPoint, "n", OFTInteger);
    close();
    // The characters %, # and ? have a meaning in SQLite's URI file names, so a path that is
    // passed on in that form without escaping would name another file.
    const std::string place = folder + "/read-only", copy = place + "/50% of #1?.gpkg";
    std::filesystem::create_directory(place);
    {
        Connection other(path, SQLITE_OPEN_READWRITE);
        // The mode is recorded in the file itself and so goes along with the copy. The checkpoint
        // first moves all changes from the log into the file, which makes the copy complete
        // without its log.
        other.runScript("PRAGMA journal_mode = WAL; CREATE TABLE a (x); PRAGMA wal_checkpoint(TRUNCATE)");
        std::filesystem::copy_file(path, copy);
    }
    // mkdtemp gives access to the owner alone, so the other user below couldn't even reach the
    // copy.
    std::filesystem::permissions(folder, std::filesystem::perms{0755});
    std::filesystem::permissions(copy, std::filesystem::perms{0444});
    std::filesystem::permissions(place, std::filesystem::perms{0555});
    const uid_t user = ::geteuid();
    ASSERT_EQ(::seteuid(user == 0 ? 65534 : user), 0);  // root could write there
    // Asking to write must not keep such a file from being read.
    for (const Database::Mode mode : {Database::read, Database::write})
        EXPECT_NO_THROW(EXPECT_EQ(Database::open(copy, mode).table("places").count(), 0));
    const Database opened = Database::open(copy, Database::read);
    // Only the owner or root may change the permissions back. That is needed for the write below
    // and for TearDown to empty the folder.
    ASSERT_EQ(::seteuid(user), 0);
    std::filesystem::permissions(place, std::filesystem::perms{0755});
    std::filesystem::permissions(copy, std::filesystem::perms{0644});
    EXPECT_TRUE(opened.isThere());
    Connection(copy, SQLITE_OPEN_READWRITE).runScript("CREATE TABLE b (x)");
    EXPECT_FALSE(opened.isThere()) << "it would go on with old rows";
}

TEST_F(ForeignPackage, ReadingLeavesTheFileAlone) {
    const OGRLayerH points = layer("points", wkbPoint, "name", OFTString);
    // An explicit id of 0 is a valid row, although inserting a row with id 0 asks for a new
    // number.
    add(points, 0, "POINT (1 2)", "first");
    close();
    // Compares whole files, so even a changed header or a new entry in a metadata table would
    // count as a difference.
    const std::string bytes = readFile(path);
    {
        const Database base = Database::open(path);
        EXPECT_EQ(base.table("points").count(), 1);
        EXPECT_EQ(base.table("points").get(0)->values[0], Value("first"));
    }
    EXPECT_EQ(readFile(path), bytes);
    {
        const Database base = Database::open(path);
        Table table = base.table("points");
        table.insert({0, {"second"}, pointShape({-5, 7})});
        // The table was taken from the base before the transaction began, and its insert still has
        // to belong to it.
        Transaction more(base);
        table.insert({0, {"third"}, pointShape({0, 90})});
        more.commit();
    }
    OGREnvelope told{};
    file = GDALOpenEx(path.c_str(), GDAL_OF_VECTOR, nullptr, nullptr, nullptr);
    // The extent stored in the file, not that of the shapes.
    OGR_L_GetExtent(GDALDatasetGetLayer(file, 0), &told, false);
    // The points are (1, 2), (-5, 7) and (0, 90), so each insert had to widen the stored extent,
    // the one inside the transaction too.
    EXPECT_EQ((Box2{told.MinX, told.MinY, told.MaxX, told.MaxY}), (Box2{-5, 2, 1, 90}));
}

// Some metadata tables are optional, names may differ in letter case, and references of other organisations can have
// any number.
TEST_F(ForeignPackage, TakeNewTablesWithShapesWhateverListsTheyHave) {
    // The connection lives for one statement and is closed before the next Database opens the
    // file.
    const auto run = [&](const char* script) { Connection(path, SQLITE_OPEN_READWRITE).runScript(script); };
    const TableSchema schema{.shape = ShapeKind::point, .reference = SpatialReference::fromCode(32633)};
    const Row row{.shape = pointShape({1, 2})};
    // One file as GDAL makes it, one without two of its lists, and one whose list of references
    // has a further column that must not be null.
    for (const char* change : {"SELECT 1", "DROP TABLE IF EXISTS gpkg_extensions; DROP TABLE gpkg_geometry_columns",
                               "ALTER TABLE gpkg_spatial_ref_sys ADD definition_12_063 TEXT NOT NULL DEFAULT ''"}) {
        close();
        // Each change needs a fresh file, since the last pass has already added a table.
        std::filesystem::remove(path);
        file = GDALCreate(GDALGetDriverByName("GPKG"), path.c_str(), 0, 0, 0, GDT_Unknown, nullptr);
        close();
        run(change);
        Table made = Database::open(path, Database::write).createTable("Made", schema);
        made.insert(row);
        EXPECT_EQ(made.schema().reference.code(), 32633) << change;
        EXPECT_EQ(made.count({.area = polygonOf({0, 0, 3, 3})}), 1) << change;
    }
    run("INSERT INTO gpkg_spatial_ref_sys (srs_name, srs_id, organization, organization_coordsys_id, definition) "
        "VALUES ('Undefined SRS', 99999, 'GDAL', 99999, 'LOCAL_CS[\"Undefined SRS\",LOCAL_DATUM[\"unknown\",32767],"
        "UNIT[\"unknown\",0],AXIS[\"Easting\",EAST],AXIS[\"Northing\",NORTH]]'); "
        "UPDATE gpkg_geometry_columns SET srs_id = 99999");
    // The definition names no real system, so the table has to open with an unknown reference
    // instead of failing.
    EXPECT_FALSE(Database::open(path, Database::read).table("Made").schema().reference.isKnown());
    // A reference on the Moon whose number is that of a Japanese system in EPSG.
    run("INSERT INTO gpkg_ogr_contents VALUES ('Made', 77); UPDATE gpkg_geometry_columns SET column_name = 'SHAPE', "
        "srs_id = 30161; INSERT INTO gpkg_spatial_ref_sys "
        "(srs_name, srs_id, organization, organization_coordsys_id, definition) VALUES ('Moon', 30161, 'IAU_2015', "
        "30161, "
        "'GEOGCS[\"Moon\",DATUM[\"Moon\",SPHEROID[\"Moon\",1737400,0]],PRIMEM[\"Reference\",0],"
        "UNIT[\"degree\",0.0174532925199433],AUTHORITY[\"IAU_2015\",\"30161\"]]')");
    Database base = Database::open(path, Database::write);
    Table made = base.table("Made");
    // The radius comes from the definition in the file. Looking up the bare number in EPSG would
    // give the Earth's ellipsoid.
    EXPECT_EQ(made.schema().reference.ellipsoid().semiMajorAxis, 1737400);
    EXPECT_EQ(made.get(made.insert(row))->shape, row.shape);
    // Both references have the number 30161, so each new table must get back its own and not the
    // one already listed under that number. The list holds copies, which is why dropping the table
    // first does no harm.
    for (const SpatialReference& reference : {made.schema().reference, SpatialReference::fromCode(30161)}) {
        base.dropTable("Made");
        made = base.createTable("Made", {.shape = ShapeKind::point, .reference = reference});
        EXPECT_TRUE(made.schema().reference == reference);
    }
    file = GDALOpenEx(path.c_str(), GDAL_OF_VECTOR, nullptr, nullptr, nullptr);
    // Without force, GDAL may answer from the stored count. The 77 put in above must not outlive
    // the table that was dropped.
    EXPECT_EQ(OGR_L_GetFeatureCount(GDALDatasetGetLayerByName(file, "Made"), false), 0);
}

// The columns have a computed default each: the current time for a field that must not be null,
// and an expression. The key isn't among the values, so index 0 is the time, 1 the text and 2 the
// size.
TEST_F(ForeignPackage, WorkOutWhatNewRowsLack) {
    close();
    Connection(path, SQLITE_OPEN_READWRITE)
        .runScript(
            "CREATE TABLE notes (id INTEGER PRIMARY KEY, made TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP, "
            "text TEXT, size INTEGER DEFAULT (2 * 3)); "
            "INSERT INTO gpkg_contents (table_name, data_type, identifier) VALUES ('notes', 'attributes', 'notes')");
    Table notes = Database::open(path, Database::write).table("notes");
    Row row = notes.newRow();
    row.values[1] = "one";
    const Row stored = notes.get(notes.insert(row)).value();
    // Only the start of the year is compared, because the time depends on when the test runs.
    EXPECT_EQ(textOf(stored.values[0]).substr(0, 2), "20");
    EXPECT_EQ(stored.values[1], Value("one"));
    EXPECT_EQ(stored.values[2], Value(int64_t{6}));
    // The list names the fields that were set by hand. With index 2 in it, the null stays null
    // instead of turning into 6.
    EXPECT_TRUE(isNull(notes.get(notes.insert(row, {2}))->values[2])) << "what was put in is empty on purpose";
}

}  // namespace
}  // namespace vexa

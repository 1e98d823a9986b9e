/*
 * Checks the attribute table of a raster band: a row for each value, with its count and whatever
 * names or colours a host adds. The fixture's helpers fetch a band and its table through the COM
 * interfaces and read a column as a map from value to text. The tests then change names, rows or
 * pixels and look at the result again, often through a newly fetched table, a reopened dataset or
 * GDAL, so that what is stored counts and not just what an object remembers. The table may lie in
 * the raster's own metadata or in a .vat.dbf file beside it, and several tests run through both.
 * Blocks that hold a GDAL dataset end before the library reads, as closing the dataset writes its
 * changes.
 */
#include <vexa/attribute_table.h>
#include <vexa/colormap.h>
#include <vexa/dataset_edit.h>
#include <vexa/events.h>
#include <vexa/raster_edit.h>
#include <vexa/statistics.h>
#include <vexa/table.h>

#include "dataset/test_ramps.h"
#include "platform/com/object.h"
#include "platform/com/variant.h"
#include "platform/core/file.h"
#include "platform/tables/dbf.h"
#include "platform/tables/objects.h"
#include "raster/value_table.h"

#include <gdal_priv.h>
#include <gdal_rat.h>

#include <functional>
#include <thread>

namespace vexa {
namespace {

class BandTable : public RampFolder {
protected:
    // Bands are numbered from 0 here but from 1 in GDAL, so this is the band that the tests reach
    // there with GetRasterBand(1).
    static Ref<IRasterBand> bandOf(const Ref<IRasterDataset>& dataset) {
        Ref<IRasterBand> band;
        check(dataset.query<IRasterBandCollection>()->Item(0, band.out()));
        return band;
    }
    // Expects S_OK itself, since a band without a table answers S_FALSE and check() lets that
    // pass. Tests that want no table call get_AttributeTable directly.
    static Ref<ITable> tableOf(const Ref<IRasterBand>& band) {
        Ref<ITable> table;
        EXPECT_EQ(band->get_AttributeTable(table.out()), S_OK);
        return table;
    }
    static bool hasTable(const Ref<IRasterBand>& band) {
        VARIANT_BOOL has = VARIANT_FALSE;
        check(band->HasTable(&has));
        return has;
    }
    // The cells of a field, by the value of their row.
    static std::map<int64_t, std::string> column(const Ref<ITable>& table, std::string_view name) {
        // The map sorts the rows by value, so tests can compare whole columns whatever order the
        // cursor has, and begin() is the lowest value. Looking up a missing value with [] gives an
        // empty text, not a failure.
        std::map<int64_t, std::string> cells;
        Ref<ICursor> rows;
        check(table->Search(nullptr, rows.out()));
        // check() hands the result back, so the loop ends at the first answer other than S_OK,
        // which is how the cursor tells that no row is left. The row is released before the next
        // one is fetched.
        for (Ref<IRow> row; check(rows->NextRow(row.out())) == S_OK; row = nullptr) {
            Variant value, cell;
            check(row->get_Value(fieldIndex(table.get(), "Value"), value.out()));
            check(row->get_Value(fieldIndex(table.get(), name), cell.out()));
            cells[value.as<int64_t>()] = cell.text();
        }
        return cells;
    }
    // The field is text, and no width is set for it. It goes to the end of the table, where
    // toldByGdal looks for it.
    static void addClass(const Ref<ITable>& table) {
        const auto field = create<IFieldEdit>(classes::Field);
        check(field->put_Name(Bstr("Class")));
        check(field->put_Type(FieldString));
        check(table->AddField(field.get()));
    }
    // Adds names for the values, as a host does.
    static void nameValues(const Ref<ITable>& table, const std::string& name) {
        // A missing field has the index -1. Adding the field only then lets a test name the values
        // of a table that has classes already.
        if (fieldIndex(table.get(), "Class") < 0) addClass(table);
        Ref<ICursor> rows;
        check(table->Update(nullptr, rows.out()));
        for (Ref<IRow> row; check(rows->NextRow(row.out())) == S_OK; row = nullptr) {
            Variant value;
            check(row->get_Value(fieldIndex(table.get(), "Value"), value.out()));
            // The text of the value is appended to the name: "class " and the value 302 make
            // "class 302". Tests can thus tell whether a name still stands at its own value.
            check(row->put_Value(fieldIndex(table.get(), "Class"), Variant(name + value.text())));
            check(rows->UpdateRow(row.get()));
        }
    }
    // The last column of a row as GDAL reads it.
    std::string toldByGdal(const char* name, int row) {
        // Opens the file anew for each question, so that the answer comes from what is stored and
        // not from the band that a test still holds. The row is counted from 0 and is a value only
        // in formats where the two agree.
        const std::unique_ptr<GDALDataset> file(GDALDataset::Open(path(name).c_str()));
        const GDALRasterAttributeTable* table = file->GetRasterBand(1)->GetDefaultRAT();
        return table ? table->GetValueAsString(row, table->GetColumnCount() - 1) : "no table";
    }
};

// Merely asking for a table counts the pixels but writes nothing. The first change to it makes it
// part of the file, with the counts as well as the names.
TEST_F(BandTable, IsCountedAndKeptOnceItIsChanged) {
    const Ref<IRasterBand> band = bandOf(make("a.tif", 1, PT_U16));
    EXPECT_FALSE(hasTable(band));
    std::map<int64_t, int> counts;
    // Counts the pixels independently of the library. The pixel in column 5 of row 0 adds 0, as it
    // isn't expected in the table.
    for (int32_t y = 0; y < rows; ++y)
        for (int32_t x = 0; x < columns; ++x) counts[static_cast<int64_t>(valueAt(x, y))] += y != 0 || x != 5;
    // Adding 0 has still made an entry for the value of the left out pixel. If no other pixel has
    // that value the entry must go, for the table has no row for it.
    std::erase_if(counts, [](const auto& one) { return one.second == 0; });
    std::map<int64_t, std::string> expected;
    for (const auto& [value, count] : counts) expected[value] = std::to_string(count);

    const Ref<ITable> table = tableOf(band);
    EXPECT_EQ(column(table, "Count"), expected);
    int32_t valueField = -1;
    // The table itself must name the same field as its value that the helpers find by the name
    // "Value".
    check(table.query<IRasterTable>()->get_ValueFieldIndex(&valueField));
    EXPECT_EQ(valueField, fieldIndex(table.get(), "Value"));
    EXPECT_FALSE(hasTable(band)) << "nobody wanted the file changed";
    nameValues(table, "class ");
    EXPECT_TRUE(hasTable(band));
    EXPECT_EQ(toldByGdal("a.tif", 1), "class 2");
    // Opens the dataset a second time while the first band is still held, so the names and counts
    // must come from the file.
    const Ref<ITable> again = tableOf(bandOf(open("a.tif")));
    EXPECT_EQ(column(again, "Class")[302], "class 302");
    EXPECT_EQ(column(again, "Count"), expected);

    Ref<IUnknown> values;
    // The unique values of the band must agree with the table. The variable count first takes the
    // number of values and later the number of pixels that have the value 302.
    check(band.query<IRasterBandImpl>()->get_UniqueValues(values.out()));
    int32_t count = 0, position = -1;
    check(values.query<IUniqueValues>()->get_UniqueCount(&count));
    check(values.query<IUniqueValues>()->FindValue(302, &position));
    EXPECT_EQ(static_cast<size_t>(count), expected.size());
    check(values.query<IUniqueValues>()->get_ValueCount(position, &count));
    EXPECT_EQ(count, counts[302]);

    // The table is deleted through the second dataset, yet the band opened first must notice it,
    // and so must GDAL.
    ASSERT_EQ(again.query<IDataset>()->Delete(), S_OK);
    EXPECT_FALSE(hasTable(band));
    EXPECT_EQ(toldByGdal("a.tif", 1), "no table");
}

// Many programs keep the table beside the raster. Changes there must reach GDAL, too.
TEST_F(BandTable, IsThatBesideTheRaster) {
    const Ref<IRasterBand> band = bandOf(make("a.tif", 1, PT_U8));
    // Makes the same columns with a value field of any name: "VALUE" gives a usable table here and
    // "Code", further down, one that is ignored.
    const auto schema = [](const char* value) {
        TableSchema made;
        for (const char* name : {value, "Red", "Green", "Blue"})
            made.fields.push_back({.name = name, .type = FieldType::integer});
        made.fields.push_back({.name = "Class"});
        return made;
    };
    // This table hides the fixture's number of rows, which has the same name, to the end of the
    // test.
    Table rows = Database::inMemory().createTable("rows", schema("VALUE"));
    rows.insert({.values = {int64_t{7}, int64_t{0}, int64_t{0}, int64_t{255}, "water"}});
    rows.insert({.values = {int64_t{9}, int64_t{90}, int64_t{80}, int64_t{70}, "rock"}});
    // The file appears after the band has been opened, so the band can't rely on what it found at
    // that time. Its name is the whole name of the raster, extension included, with .vat.dbf
    // behind it.
    writeDbf(path("a.tif.vat.dbf"), rows);
    EXPECT_TRUE(hasTable(band));
    const Ref<ITable> table = tableOf(band);
    EXPECT_EQ(column(table, "Class"), (std::map<int64_t, std::string>{{7, "water"}, {9, "rock"}}));
    // The band can be asked for the interfaces of a table directly, without get_AttributeTable.
    EXPECT_EQ(column(band.query<ITable>(), "Class")[7], "water");
    EXPECT_TRUE(band.query<IClass>() && band.query<IObjectClass>() && band.query<IRasterTable>());
    Ref<IRasterColormap> colormap;
    Variant colors;
    ASSERT_EQ(band->get_Colormap(colormap.out()), S_OK) << "of the columns for it";
    check(colormap->get_Colors(colors.out()));
    // Red is in the lowest byte and opacity in the highest. The row of value 9 has 90, 80 and 70,
    // which are 5A, 50 and 46 in hexadecimal, so the colour reads FF46505A.
    EXPECT_EQ(colors.list<int32_t>().at(9), static_cast<int32_t>(0xFF46505A));
    // Ten entries reach from value 0 to value 9. They are red without an opacity, and are read
    // back with FF in the highest byte.
    check(colormap->put_Colors(Variant(std::vector<int32_t>(10, 0x0000FF))));
    check(band.query<IRasterBandColormap>()->AlterColormap(colormap.get()));
    check(band->get_Colormap(colormap.out()));
    check(colormap->get_Colors(colors.out()));
    EXPECT_EQ(colors.list<int32_t>().at(9), static_cast<int32_t>(0xFF0000FF)) << "the file's own go before them";
    check(band.query<IRasterBandColormap>()->AlterColormap(nullptr));
    nameValues(table, "class ");
    EXPECT_EQ(column(tableOf(band), "Class")[9], "class 9");
    // The row with index 1 is that of value 9. GDAL must give the new name although the table came
    // from the .vat.dbf file.
    EXPECT_EQ(toldByGdal("a.tif", 1), "class 9");
    {
        const std::unique_ptr<GDALDataset> file(GDALDataset::Open(path("a.tif").c_str()));
        EXPECT_EQ(file->GetRasterBand(1)->GetDefaultRAT()->GetRowOfValue(9.0), 1) << "GDAL finds the row of a pixel";
    }
    // Deleting the table also removes the file beside the raster. Otherwise it would be found
    // again at the next question.
    ASSERT_EQ(table.query<IDataset>()->Delete(), S_OK);
    EXPECT_FALSE(hasTable(band));
    EXPECT_FALSE(listing().contains("a.tif.vat.dbf"));

    // The same columns under "Code" instead of "VALUE" can't be matched with pixels. The band
    // still gives a table, but not this one.
    writeDbf(path("a.tif.vat.dbf"), Database::inMemory().createTable("rows", schema("Code")));
    EXPECT_EQ(fieldIndex(tableOf(band).get(), "Code"), -1) << "a table that doesn't speak of values";
}

// Another program replaces the table twice while the band stays open. The second one has more rows
// and real numbers as its values, so neither the number of rows nor the type of the field may be
// kept from the first.
TEST_F(BandTable, IsThatWhichAnotherProgramHasWritten) {
    const Ref<IRasterBand> band = bandOf(make("a.tif", 1, PT_U8));
    for (const int rows : {3, 7}) {
        GDALDefaultRasterAttributeTable written;
        written.CreateColumn("Value", rows == 7 ? GFT_Real : GFT_Integer, GFU_MinMax);
        written.CreateColumn("Count", GFT_Integer, GFU_PixelCount);
        for (int i = 0; i < rows; ++i) {
            written.SetValue(i, 0, i);
            written.SetValue(i, 1, 1);
        }
        // The dataset is a temporary that closes at the end of this statement, and so the table is
        // in the file before the pause begins.
        GDALDatasetUniquePtr(GDALDataset::Open(path("a.tif").c_str(), GDAL_OF_RASTER | GDAL_OF_UPDATE))
            ->GetRasterBand(1)
            ->SetDefaultRAT(&written);
        // Waits between the foreign change and the next question. The test doesn't demand that a
        // change is seen at once.
        std::this_thread::sleep_for(std::chrono::milliseconds(150));
        Ref<IRow> row;
        Variant value;
        check(tableOf(band)->GetRow(1, row.out()));
        check(row->get_Value(fieldIndex(tableOf(band).get(), "Value"), value.out()));
        EXPECT_EQ(value.type(), VT_I4) << "selections take whole numbers alone";
        nameValues(tableOf(band), "a");
        // The values run from 0 to rows - 1 without repeating, so the size of the map is the
        // number of rows. In the second pass the values were real numbers in the file and must
        // still all be there once names are stored.
        EXPECT_EQ(column(tableOf(band), "Class").size(), static_cast<size_t>(rows)) << "none is lost";
    }
}

// Several table objects of one band are changed in turn. A change through one must not undo those
// of another, whether rows are stored singly or through cursors, and even if the object was
// fetched before a field was added.
TEST_F(BandTable, KeepsWhatTwoWhoHaveItOpenChange) {
    const Ref<IRasterBand> band = bandOf(make("a.tif", 1, PT_S16));
    // Fetched before the field "Class" exists and used again after others have added it.
    const Ref<ITable> first = tableOf(band);
    nameValues(tableOf(band), "class ");
    const Ref<ITable> one = tableOf(band), other = tableOf(band);
    // One table changes the row with the ID 1 and the other that with the ID 2. As the checks
    // below show, these are the rows of the lowest value and the one after it.
    for (const auto& [table, name] : {std::pair(other, "water"), {one, "rock"}}) {
        Ref<IRow> row;
        check(table->GetRow(table == one ? 2 : 1, row.out()));
        check(row->put_Value(fieldIndex(table.get(), "Class"), Variant(name)));
        check(row->Store());
    }
    {
        Ref<IRow> row;
        // This object still knows the fields of the time before "Class". Storing its row must not
        // drop the names that the others have written, and adding the field again must be accepted
        // and show their cells.
        check(first->GetRow(3, row.out()));
        check(row->put_Value(fieldIndex(first.get(), "Count"), Variant(5)));
        check(row->Store());
        addClass(first);  // as the others have done
        EXPECT_EQ(column(first, "Class")[302], "class 302");
    }
    EXPECT_EQ(std::next(column(one, "Count").begin(), 2)->second, "5");
    {  // a cursor stores its changes when it ends
        // Both cursors are open together and take turns at the same rows. The first ten rows are
        // only read; of the next ten, one cursor changes the class and the other the count. If a
        // cursor stored whole rows as it had read them, it would put back the old cell of the
        // other.
        std::vector<std::pair<Ref<ITable>, Ref<ICursor>>> cursors{{one, {}}, {other, {}}};
        for (auto& [table, rows] : cursors) check(table->Update(nullptr, rows.out()));
        for (int i = 0; i < 20; ++i)
            for (auto& [table, rows] : cursors) {
                Ref<IRow> row;
                check(rows->NextRow(row.out()));
                if (i < 10) continue;
                check(row->put_Value(fieldIndex(table.get(), table == one ? "Class" : "Count"), Variant("77")));
                check(rows->UpdateRow(row.get()));
            }
    }
    for (const Ref<ITable>& table : {one, other, tableOf(bandOf(open("a.tif")))}) {
        auto names = column(table, "Class");
        // Rows 11 to 20 must have "77" in both fields, which makes ten cells in each. The names in
        // the first two rows and that of 302 lie outside them and must have stayed.
        for (const char* field : {"Class", "Count"})
            EXPECT_EQ(std::ranges::count(column(table, field), "77", [](const auto& row) { return row.second; }), 10);
        EXPECT_EQ(names.begin()->second, "water");
        EXPECT_EQ(std::next(names.begin())->second, "rock");
        EXPECT_EQ(names[302], "class 302");
    }
}

// Other programs don't update the table when they change pixels, wherever it is stored.
TEST_F(BandTable, IsCountedAnewWhenAnotherProgramHasChangedPixels) {
    for (const bool isBeside : {false, true}) {
        const Ref<IRasterDataset> dataset = make("a.tif", 1, PT_S32);
        if (isBeside) check(dataset.query<IRasterDatasetEdit2>()->BuildAttributeTable());
        nameValues(tableOf(bandOf(dataset)), "class ");
        // Puts some time between storing the table and changing the pixels, so that the two writes
        // don't fall together.
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        std::vector<int32_t> pixels(16, 7);
        {
            const GDALDatasetUniquePtr file(GDALDataset::Open(path("a.tif").c_str(), GDAL_OF_UPDATE));
            // Sets the 4 by 4 pixels from column 8 and row 8 to 7. The enclosing block then closes
            // the dataset, which writes them to the file.
            ASSERT_EQ(file->GetRasterBand(1)->RasterIO(GF_Write, 8, 8, 4, 4, pixels.data(), 4, 4, GDT_Int32, 0, 0),
                      CE_None);
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(150));
        const std::string file = path(isBeside ? "a.tif.vat.dbf" : "a.tif.aux.xml"), old = readFile(file);
        // Finding a field must not start a count, which would store the table. The comparison of
        // the file before and after proves it.
        EXPECT_GE(fieldIndex(tableOf(bandOf(dataset)).get(), "Class"), 0);
        EXPECT_EQ(readFile(file), old) << "names of fields need no counts";
        auto counts = column(tableOf(bandOf(dataset)), "Count"), classes = column(tableOf(bandOf(dataset)), "Class");
        EXPECT_EQ(counts[7], "16");
        // The pixel at 9, 9 lies within the painted square, and its value occurs nowhere else. Its
        // count falls to 0, but the row must stay, as the name in it can't be counted again.
        const auto covered = static_cast<int64_t>(valueAt(9, 9));
        EXPECT_EQ(counts[covered], "0");
        EXPECT_EQ(classes[covered], "class " + std::to_string(covered));
        check(dataset.query<IDataset>()->Delete());
    }
}

// Changes a pixel whenever the progress of the count is reported.
class Painter final : public Object<Painter, IRasterStatusEvent> {
public:
    explicit Painter(Ref<IRasterBand> band) : band_(std::move(band)) {}
    HRESULT Start(int32_t, int32_t) override { return S_OK; }
    HRESULT Step(int32_t) override {
        const Ref<IPixelBlock> dot = newPixelBlock({1, 1, 1, PT_S32});
        // Paints the same value at the same place at every step. The pixels are thus written again
        // and again while the right count for 7 remains 1.
        planeOf(dot.get(), 0).as<int32_t>().pixels[0] = 7;
        return band_.query<IRawPixels>()->Write(newPnt(8, 8).get(), dot.get());
    }
    HRESULT Stop() override { return S_OK; }

private:
    const Ref<IRasterBand> band_;
};

// Counts that were taken while pixels changed aren't stored until somebody changes a row, and then all of them are: a
// table with some counts would never be counted again.
TEST_F(BandTable, IsCountedWhilePixelsChange) {
    const Ref<IRasterDataset> dataset = make("a.tif", 1, PT_S32);
    const Ref<IRasterBand> band = bandOf(dataset);
    check(dataset.query<IRasterDatasetEdit2>()->BuildAttributeTable());
    addClass(tableOf(band));
    const Ref<Painter> painter = vexa::make<Painter>(band);
    // Paints once by hand before anybody listens. This makes the stored counts outdated, so that
    // the table must be counted again below while the painter is connected.
    check(painter->Step(0));

    Ref<IConnectionPoint> point;
    uint32_t cookie = 0;
    // The status object is made just for this and isn't handed to the band. The listener hears of
    // the count all the same.
    check(create<IConnectionPointContainer>(classes::RasterStatus)
              ->FindConnectionPoint(IRasterStatusEvent::iid, point.out()));
    // The painter is passed as the interface that the events are sent to. The cookie is what ends
    // the connection later.
    check(point->Advise(Ref<IRasterStatusEvent>(painter).get(), &cookie));
    const Ref<ITable> table = tableOf(band);
    EXPECT_EQ(column(table, "Count")[7], "1");
    // Disconnects before the row is stored, so that no later count is disturbed. Then the painted
    // pixels are flushed.
    check(point->Unadvise(cookie));
    check(band.query<IRawPixels>()->Flush());

    Ref<IRow> row;
    // Changes a name in a single row. Afterwards the counts of other rows must be right too, such
    // as those of 7 and 302.
    check(table->GetRow(3, row.out()));
    check(row->put_Value(fieldIndex(table.get(), "Class"), Variant("third")));
    check(row->Store());
    auto counts = column(tableOf(band), "Count");
    EXPECT_EQ(counts[7], "1");
    EXPECT_EQ(counts[302], "1");
}

// Other programs make columns only as wide as their widest value.
TEST_F(BandTable, HasRoomForClassesWithMoreDigits) {
    const Ref<IRasterBand> band = bandOf(make("a.tif", 1, PT_S32));
    // Makes fields that are one character wide. They are text at first because the width can be
    // set that way; two of them are turned into numbers below.
    const auto digit = [](const char* name) { return Field{.name = name, .type = FieldType::text, .length = 1}; };
    Table rows = Database::inMemory().createTable("rows", {.fields = {digit("VALUE"), digit("COUNT"), digit("Class")}});
    rows.insert({.values = {"7", "1", "a"}});
    writeDbf(path("a.tif.vat.dbf"), rows);
    std::string bytes = readFile(path("a.tif.vat.dbf"));
    // A DBF header takes 32 bytes, then each field has a description of 32 bytes with its type at
    // offset 11. Bytes 43 and 75 are therefore the types of VALUE and COUNT, which become numeric
    // and stay one digit wide. Class remains text.
    bytes[32 + 11] = bytes[64 + 11] = 'N';
    replaceFile(path("a.tif.vat.dbf"), bytes);

    const Ref<IPixelBlock> painted = newPixelBlock({1, 4, 4, PT_S32});
    // The value 40000 needs five digits and its count of 16 needs two, while both columns have
    // room for one. They must be widened and not cut.
    std::fill_n(planeOf(painted.get(), 0).as<int32_t>().pixels, 16, 40000);
    check(band.query<IRawPixels>()->Write(newPnt(8, 8).get(), painted.get()));
    EXPECT_EQ(column(tableOf(band), "COUNT")[40000], "16");
    EXPECT_EQ(column(tableOf(band), "Class")[7], "a");
    // Reads the file itself and not the band's table. The wide numbers must be stored there, in
    // one and the same row.
    EXPECT_EQ(openDbf(path("a.tif.vat.dbf")).idsOf({.where = "VALUE = 40000 AND COUNT = 16"}).size(), 1u);
}

// Text files are written as a whole.
TEST_F(BandTable, StaysWhenCellsOfATextFileAreErased) {
    // Four cells have the value 1 and four the value 2. Erasing the first cell leaves three of
    // value 1, which is the count expected at the end.
    replaceFile(path("a.asc"), "ncols 4\nnrows 2\nxllcorner 0\nyllcorner 0\ncellsize 10\n1 1 2 2\n1 1 2 2\n");
    const Ref<IRasterBand> band = bandOf(open("a.asc"));
    nameValues(tableOf(band), "class ");
    const Ref<IPixelBlock> erased = newPixelBlock({1, 1, 1, PT_S32});
    // Clearing the mask marks the pixel as having no data, so that it is written as an erased
    // cell.
    planeOf(erased.get(), 0).mask.clearAll();
    const auto edits = band.query<IRasterTransaction2>();
    // The limit is set before the operation begins. The write belongs to the operation, and Commit
    // follows once that has ended. The names must outlast all of it.
    check(edits->put_MaxOperations(1));
    check(edits->BeginOperation());
    check(band.query<IRawPixels>()->Write(newPnt(0, 0).get(), erased.get()));
    check(edits->EndOperation());
    check(edits->Commit());
    EXPECT_EQ(column(tableOf(band), "Class"), (std::map<int64_t, std::string>{{1, "class 1"}, {2, "class 2"}}));
    EXPECT_EQ(column(tableOf(band), "Count")[1], "3");
}

// Follows one table through building, replacing, painting and deleting. The order matters, as each
// step starts from the table that the previous one has left, names included.
TEST_F(BandTable, IsBuiltAndReplacedByTheDataset) {
    const Ref<IRasterDataset> dataset = make("a.tif", 1, PT_S16);
    const auto edit = dataset.query<IRasterDatasetEdit2>();
    const Ref<IRasterBand> band = bandOf(dataset);
    ASSERT_EQ(edit->BuildAttributeTable(), S_OK);
    // The file must have a row for each distinct value, just like the table that the band gives.
    EXPECT_EQ(openDbf(path("a.tif.vat.dbf")).count(), static_cast<int64_t>(column(tableOf(band), "Count").size()));
    EXPECT_EQ(column(tableOf(band), "Count")[302], "1");

    const Ref<ITable> own = tableOf(band);
    nameValues(own, "class ");
    // The source is the very table that is to be replaced. Its rows must be read before the old
    // table goes, or nothing would be left to copy.
    ASSERT_EQ(edit->AlterAttributeTable(own.get()), S_OK) << "made of itself it keeps its rows";
    EXPECT_EQ(column(tableOf(band), "Class")[302], "class 302");
    EXPECT_EQ(toldByGdal("a.tif", 1), "class 2");

    const auto edits = band.query<IRasterTransaction2>();
    const Ref<IPixelBlock> painted = newPixelBlock({1, 4, 4, PT_S16});
    check(edits->put_MaxOperations(1));
    check(edits->BeginOperation());
    check(band.query<IRawPixels>()->Write(newPnt(8, 8).get(), painted.get()));
    check(edits->EndOperation());
    check(edits->Commit());
    EXPECT_EQ(column(tableOf(band), "Class")[302], "class 302") << "painting loses no table";
    EXPECT_EQ(toldByGdal("a.tif", 1), "class 2");

    Table dated = copyInMemory(tableOf(band).get());
    dated.addField({.name = "Seen", .type = FieldType::date});
    Row first = dated.get(dated.idsOf({.where = "Value = 302"}).at(0)).value();
    // The new field was added last, so its cell is the last one of the row.
    first.values.back() = "2026-05-04";
    dated.update(first);
    ASSERT_EQ(edit->AlterAttributeTable(newTable(dated).get()), S_OK);
    // Building where a table exists counts again but keeps further columns. The date that was just
    // added must still be there, and as a date, not as text.
    ASSERT_EQ(edit->BuildAttributeTable(), S_OK);
    EXPECT_EQ(openDbf(path("a.tif.vat.dbf")).idsOf({.where = "Seen = DATE '2026-05-04'"}).size(), 1u);
    EXPECT_EQ(openDbf(path("a.tif.vat.dbf")).schema().fields.back().type, FieldType::date);

    // A table without a value field is refused, and the refusal must leave the present table in
    // place.
    const Table other = Database::inMemory().createTable("other", {.fields = {{.name = "Name"}}});
    EXPECT_EQ(edit->AlterAttributeTable(newTable(other).get()), E_INVALIDARG);
    EXPECT_TRUE(hasTable(band));
    ASSERT_EQ(edit->DeleteAttributeTable(), S_OK);
    EXPECT_FALSE(hasTable(band));
    // Deleting a table that isn't there succeeds as well, so callers needn't ask first.
    EXPECT_EQ(edit->DeleteAttributeTable(), S_OK);

    VARIANT_BOOL can = VARIANT_FALSE;
    // A raster with three bands is refused with one code, both when asked whether it can have a
    // table and when given one. The raster made with the defaults gets another code.
    const auto several = make("b.tif", 3, PT_U8).query<IRasterDatasetEdit2>();
    EXPECT_EQ(several->CanHaveAttributeTable(&can), static_cast<HRESULT>(0x80048012u));
    EXPECT_EQ(several->AlterAttributeTable(own.get()), static_cast<HRESULT>(0x80048012u));
    EXPECT_EQ(make("c.tif").query<IRasterDatasetEdit2>()->BuildAttributeTable(), static_cast<HRESULT>(0x80048011u));
}

// Goes through two formats, two places for the table and three ways to change pixels, which makes
// twelve cases. In each the value 7 gets sixteen pixels, and values that existed before must keep
// their names.
TEST_F(BandTable, IsCountedAnewWhenPixelsChange) {
    using Change = std::function<void(const Ref<IRasterDataset>&)>;
    // Makes a change that mosaics a square of 4 by 4 pixels into the dataset. The argument is the
    // distance from the top of the raster to the top of the square.
    const auto patch = [&](double down) -> Change {
        return [this, down](const Ref<IRasterDataset>& dataset) {
            Ref<IRasterDataset> made;
            // The point given is the lower left corner, hence the further 4 cells subtracted from
            // the top. A distance of rows * cell puts the upper edge of the square on the lower
            // edge of the raster.
            check(workspace.query<IRasterWorkspace2>()->CreateRasterDataset(
                Bstr("patch.tif"), Bstr("TIFF"), newPoint({left + 80, top - down - 4 * cell}).get(), 4, 4, cell, cell,
                1, PT_S32, newReference(SpatialReference::fromCode(32633)).get(), VARIANT_TRUE, made.out()));
            const Ref<IPixelBlock> block = newPixelBlock({1, 4, 4, PT_S32});
            std::fill_n(planeOf(block.get(), 0).as<int32_t>().pixels, 16, 7);
            check(full(made).query<IRasterEdit>()->Write(newPnt(0, 0).get(), block.get()));
            // Flushes the pixels of the patch before the mosaic reads it, and deletes the patch
            // afterwards, since the next case makes one of the same name.
            check(made.query<IRawBlocks>()->Flush());
            check(dataset.query<IRasterDatasetEdit>()->Mosaic(full(made).get(), 0));
            check(made.query<IDataset>()->Delete());
        };
    };
    const Change write = [](const Ref<IRasterDataset>& dataset) {
        const Ref<IPixelBlock> block = newPixelBlock({1, 4, 4, PT_S32});
        std::fill_n(planeOf(block.get(), 0).as<int32_t>().pixels, 16, 7);
        check(bandOf(dataset).query<IRawPixels>()->Write(newPnt(8, 8).get(), block.get()));
    };
    // The first two changes cover existing pixels. The third lies entirely below the raster, so it
    // has to grow and loses none of its old pixels.
    const std::pair<const char*, Change> changes[] = {
        {"written", write}, {"pasted", patch(80)}, {"grown", patch(rows * cell)}};
    for (const auto& [format, name] : {std::pair("TIFF", "a.tif"), {"IMAGINE Image", "a.img"}})
        for (const bool isBeside : {false, true})
            for (const auto& [how, change] : changes) {
                SCOPED_TRACE(std::string(name) + ", " + how + (isBeside ? ", table beside" : ""));
                const Ref<IRasterDataset> dataset = make(name, 1, PT_S32, format);
                const Ref<IRasterBand> band = bandOf(dataset);
                if (isBeside) check(dataset.query<IRasterDatasetEdit2>()->BuildAttributeTable());
                nameValues(tableOf(band), "class ");
                change(dataset);
                auto counts = column(tableOf(band), "Count"), classes = column(tableOf(band), "Class");
                EXPECT_EQ(counts[7], "16");
                // The value 7 is new, so its row is added without a name. An empty text here also
                // means that no name has moved over from another row.
                EXPECT_EQ(classes[7], "");
                const auto covered = static_cast<int64_t>(valueAt(9, 9)), other = static_cast<int64_t>(valueAt(1, 1));
                // When the raster has grown, the pixel at 9, 9 is untouched and its value still
                // counts 1. In the other cases the square covers it. The pixel at 1, 1 lies
                // outside the square in all of them.
                EXPECT_EQ(counts[covered], how == std::string("grown") ? "1" : "0");
                EXPECT_EQ(classes[covered], "class " + std::to_string(covered));
                EXPECT_EQ(counts[other], "1");

                Ref<IUnknown> values;
                int32_t position = -1;
                // The unique values must be renewed together with the table, otherwise 7 wouldn't
                // be found.
                check(band.query<IRasterBandImpl>()->get_UniqueValues(values.out()));
                check(values.query<IUniqueValues>()->FindValue(7, &position));
                EXPECT_GE(position, 0);
                check(dataset.query<IDataset>()->Delete());
            }
}

TEST_F(BandTable, GoesWithARasterThatIsSaved) {
    const Ref<IRasterDataset> dataset = make("a.tif", 1, PT_S16);
    nameValues(tableOf(bandOf(dataset)), "class ");
    const Ref<IRaster> raster = full(dataset);
    // Saves with half the columns, so the copy isn't a plain copy of the file and the names have
    // to be carried over by value.
    check(raster.query<IRasterProps>()->put_Width(columns / 2));
    Ref<IDataset> saved;
    check(raster.query<ISaveAs>()->SaveAs(Bstr("half.img"), place.get(), Bstr("IMAGINE Image"), saved.out()));
    EXPECT_EQ(column(tableOf(bandOf(saved.query<IRasterDataset>())), "Class")[300], "class 300");
    // Real numbers have no table. Saving must still succeed and not fail because of the names of
    // the source.
    check(raster.query<IRasterProps>()->put_PixelType(PT_F32));
    check(raster.query<ISaveAs>()->SaveAs(Bstr("real.tif"), place.get(), Bstr("TIFF"), saved.out()));
}

TEST_F(BandTable, IsKnownToBelongToItsBand) {
    const auto manager = create<IRasterAttributeTableManager>(classes::RasterAttributeTableManager);
    // Tables are looked up by their address, passed as a number. FindOwner is expected to answer
    // S_OK in any case; an unknown table shows as an empty owner.
    const auto ownerOf = [&](int64_t table) {
        Ref<IUnknown> owner;
        EXPECT_EQ(manager->FindOwner(table, owner.out()), S_OK);
        return owner.query<IRasterBand>();
    };
    Ref<IRasterBand> band = bandOf(make("a.tif", 1, PT_U8));
    Ref<ITable> table = tableOf(band);
    // A plain number, which keeps no reference. It can therefore be used to ask for the table
    // after that has been released.
    const int64_t key = reinterpret_cast<intptr_t>(table.get());
    EXPECT_EQ(ownerOf(key).get(), band.get());
    // From here on just the table is held. The owner must still be found and usable, so the table
    // has to keep its band alive.
    band = nullptr;
    EXPECT_EQ(column(tableOf(ownerOf(key)), "Count"), column(table, "Count")) << "the table keeps its band";
    // With the last reference the table is gone, and its address must no longer lead to a band.
    table = nullptr;
    EXPECT_FALSE(ownerOf(key));
}

// Some formats store a histogram as the table, where the row number is the value. It may also name classes that don't
// occur.
TEST_F(BandTable, IsAHistogramInSomeFormats) {
    make("a.img", 1, PT_U8, "IMAGINE Image");
    // Of the 256 rows just those up to the last one that says something are expected. With 17
    // pixels at row 3 that is 0 to 3; with a name at row 5 it becomes 0 to 5, the added rows
    // having a count of 0.
    std::map<int64_t, std::string> counts{{0, "0"}, {1, "0"}, {2, "0"}, {3, "17"}};
    for (const char* name : {"", "Wood"}) {
        GDALDefaultRasterAttributeTable given;
        given.CreateColumn("Histogram", GFT_Real, GFU_PixelCount);
        given.CreateColumn("Class_Names", GFT_String, GFU_Name);
        // The first bin starts at 0 and each is 1 wide, so row 3 stands for the value 3.
        given.SetLinearBinning(0, 1);
        for (int row = 0; row < 256; ++row) given.SetValue(row, 0, row == 3 ? 17.0 : 0.0);
        given.SetValue(5, 1, name);
        {
            const std::unique_ptr<GDALDataset> file(GDALDataset::Open(path("a.img").c_str(), GDAL_OF_UPDATE));
            ASSERT_EQ(file->GetRasterBand(1)->SetDefaultRAT(&given), CE_None);
        }
        if (*name) counts.insert({{4, "0"}, {5, "0"}});
        EXPECT_EQ(column(tableOf(bandOf(open("a.img"))), "Count"), counts);
    }

    // GDAL ignores a histogram in which a count is missing.
    const Ref<ITable> table = tableOf(bandOf(open("a.img")));
    Ref<ICursor> rows;
    Ref<IRow> row;
    check(table->Insert(rows.out()));
    check(table->CreateRowBuffer(row.out()));
    // Adds a class without giving its count. The file must get some count for it nevertheless, or
    // GDAL would drop the histogram.
    check(row->put_Value(fieldIndex(table.get(), "Value"), Variant(9)));
    check(rows->InsertRow(row.get(), nullptr));
    // The cursor is still alive when the file is opened below, so its row has to be stored
    // explicitly.
    check(rows->Flush());
    const std::unique_ptr<GDALDataset> file(GDALDataset::Open(path("a.img").c_str()));
    EXPECT_TRUE(file->GetRasterBand(1)->GetMetadataItem("STATISTICS_HISTOBINVALUES"));
}

// IMAGINE files have colours in their tables, where a row's number is its value.
TEST_F(BandTable, LeavesColorsWithTheirValues) {
    const Ref<IRasterDataset> land = make("a.tif", 1, PT_U8);
    const auto colormap = create<IRasterColormap>(classes::RasterColormap);
    // All values are red except 8, which is green. A colour that had slipped to another row would
    // thus show at 8.
    std::vector<int32_t> colors(256, 0x0000FF);
    colors[8] = 0x00FF00;
    check(colormap->put_Colors(Variant(colors)));
    check(bandOf(land).query<IRasterBandColormap>()->AlterColormap(colormap.get()));
    Ref<IDataset> plain, named;
    // Saves once before the values have names and once after. The first copy gets its names in the
    // IMAGINE file, the second brings them along from the TIFF file, and the colours must be the
    // same.
    check(full(land).query<ISaveAs>()->SaveAs(Bstr("plain.img"), place.get(), Bstr("IMG"), plain.out()));
    nameValues(tableOf(bandOf(plain.query<IRasterDataset>())), "class ");
    nameValues(tableOf(bandOf(land)), "class ");
    check(full(land).query<ISaveAs>()->SaveAs(Bstr("named.img"), place.get(), Bstr("IMG"), named.out()));
    for (const char* name : {"plain.img", "named.img"}) {
        EXPECT_EQ(toldByGdal(name, 8), "class 8") << name;
        const std::unique_ptr<GDALDataset> file(GDALDataset::Open(path(name).c_str()));
        const GDALColorTable* const found = file->GetRasterBand(1)->GetColorTable();
        ASSERT_TRUE(found) << name;
        EXPECT_EQ(found->GetColorEntry(8)->c2, 255) << name;
        EXPECT_EQ(found->GetColorEntry(200)->c1, 255) << name;
    }
}

// A host that adds a class leaves its colour empty.
TEST_F(BandTable, ShowsClassesThatAreAdded) {
    // The drivers must be registered before one is asked for by name, as GDAL is used here before
    // the library has opened anything.
    GDALAllRegister();
    {
        const std::unique_ptr<GDALDataset> file(GetGDALDriverManager()->GetDriverByName("HFA")->Create(
            path("a.img").c_str(), 10, 10, 1, GDT_Byte, nullptr));
        GDALColorTable colors;
        // The values 1 and 2 have the same opaque black, so that hiding one of them can be told
        // from leaving the other alone. The value 0 is transparent from the start.
        const GDALColorEntry palette[]{
            {9, 9, 9, 0}, {0, 0, 0, 255}, {0, 0, 0, 255}, {0, 0, 255, 255}, {255, 0, 0, 255}};
        for (int i = 0; i < 5; ++i) colors.SetColorEntry(i, &palette[i]);
        ASSERT_EQ(file->GetRasterBand(1)->SetColorTable(&colors), CE_None);
    }
    const Ref<ITable> table = tableOf(bandOf(open("a.img")));
    // A red of 0 means that the cell is left empty, not that it is set to 0. The values come out
    // of order: 6 leaves a gap at 5, which the last pass then fills. Each cursor ends with its
    // pass, and this stores the row.
    for (const auto& [value, red] : {std::pair(6, 0), {7, 200}, {5, 0}}) {
        Ref<ICursor> rows;
        Ref<IRow> row;
        check(table->Insert(rows.out()));
        check(table->CreateRowBuffer(row.out()));
        check(row->put_Value(fieldIndex(table.get(), "Value"), Variant(value)));
        if (red) check(row->put_Value(fieldIndex(table.get(), "Red"), Variant(red)));
        check(rows->InsertRow(row.get(), nullptr));
    }
    {
        Ref<ICursor> rows;
        check(table->Update(nullptr, rows.out()));
        // All five rows are updated, but just those of 1 and 4 get new cells. Storing the others
        // unchanged must not alter their colours or their opacity.
        for (int value = 0; value < 5; ++value) {
            Ref<IRow> row;
            check(rows->NextRow(row.out()));
            for (const char* channel : {"Red", "Green", "Blue", "Opacity"})
                if (value == 1 || value == 4) check(row->put_Value(fieldIndex(table.get(), channel), Variant(0)));
            check(rows->UpdateRow(row.get()));
        }
    }
    const std::unique_ptr<GDALDataset> file(GDALDataset::Open(path("a.img").c_str()));
    const GDALColorTable* const colors = file->GetRasterBand(1)->GetColorTable();
    EXPECT_EQ(colors->GetColorEntry(0)->c4, 0) << "as it was";
    EXPECT_EQ(colors->GetColorEntry(1)->c4, 0) << "a host has hidden it";
    EXPECT_EQ(colors->GetColorEntry(2)->c4, 255) << "black, as it was";
    EXPECT_EQ(colors->GetColorEntry(3)->c3, 255) << "as it was";
    EXPECT_EQ(colors->GetColorEntry(4)->c4, 0) << "a host has hidden it, and its colour";
    EXPECT_EQ(colors->GetColorEntry(5)->c4, 255) << "class 6 has made room for it";
    // A new class with no colour must be opaque, as must the one that has just a red. An empty
    // opacity is thus not the same as the 0 that hid the values 1 and 4.
    EXPECT_EQ(colors->GetColorEntry(6)->c4, 255);
    EXPECT_EQ(colors->GetColorEntry(7)->c1, 200);
    EXPECT_EQ(colors->GetColorEntry(7)->c4, 255);
}

// Counted values without a class must not become invisible.
TEST_F(BandTable, ShowsValuesBeyondThePalette) {
    GDALAllRegister();
    {
        const std::unique_ptr<GDALDataset> file(GetGDALDriverManager()->GetDriverByName("HFA")->Create(
            path("a.img").c_str(), 10, 10, 1, GDT_Byte, nullptr));
        GDALColorTable colors;
        // The palette ends at 0 while all pixels are 9. Building the table makes it reach to 9,
        // and the entry for 9 has to be opaque.
        const GDALColorEntry blue{0, 0, 255, 255};
        colors.SetColorEntry(0, &blue);
        ASSERT_EQ(file->GetRasterBand(1)->SetColorTable(&colors), CE_None);
        ASSERT_EQ(file->GetRasterBand(1)->Fill(9), CE_None);
    }
    check(open("a.img").query<IRasterDatasetEdit2>()->BuildAttributeTable());
    const std::unique_ptr<GDALDataset> file(GDALDataset::Open(path("a.img").c_str()));
    const GDALColorTable* const colors = file->GetRasterBand(1)->GetColorTable();
    EXPECT_EQ(colors->GetColorEntry(0)->c3, 255);
    EXPECT_EQ(colors->GetColorEntry(9)->c4, 255);
}

// Other programs find names and colours by what the columns are used for.
TEST_F(BandTable, KeepsWhatItsColumnsAreUsedFor) {
    const Ref<IRasterDataset> dataset = make("a.tif", 1, PT_U8);
    {
        GDALDefaultRasterAttributeTable given;
        given.CreateColumn("Value", GFT_Integer, GFU_MinMax);
        given.CreateColumn("Land", GFT_String, GFU_Name);
        given.SetValue(0, 0, 7);
        given.SetValue(0, 1, "forest");
        const std::unique_ptr<GDALDataset> file(GDALDataset::Open(path("a.tif").c_str(), GDAL_OF_UPDATE));
        ASSERT_EQ(file->GetRasterBand(1)->SetDefaultRAT(&given), CE_None);
    }
    // Adds a second text column, "Class", after "Land". When the table is stored again, "Land" at
    // index 1 must still be the column marked as the name.
    nameValues(tableOf(bandOf(open("a.tif"))), "class ");
    const std::unique_ptr<GDALDataset> file(GDALDataset::Open(path("a.tif").c_str()));
    EXPECT_EQ(file->GetRasterBand(1)->GetDefaultRAT()->GetColOfUsage(GFU_Name), 1);
}

// The table of a grid lies in its folder. It is described in another folder beside it, which all grids there share.
TEST_F(BandTable, IsThatOfAGrid) {
    // Copies the whole folder of samples and not just the grid, since the description of the table
    // lies outside the folder of the grid.
    std::filesystem::copy(DATASET_SAMPLES, path(""), std::filesystem::copy_options::recursive);
    const Ref<IRasterBand> band = bandOf(open("land"));
    EXPECT_TRUE(hasTable(band));
    EXPECT_EQ(column(tableOf(band), "Count"), (std::map<int64_t, std::string>{{1, "22"}, {2, "21"}, {3, "21"}}));
}

TEST_F(BandTable, ListsWhatTheSettingsAskFor) {
    // Sets the variable just while the table is fetched and removes it at once, so that it doesn't
    // affect the other questions. The result stays -1 if the band gives no table.
    const auto with = [](const char* setting, const char* value, const Ref<IRasterBand>& band) {
        ::setenv(setting, value, 1);
        Ref<ITable> table;
        int64_t rows = -1;
        check(band->get_AttributeTable(table.out()));
        ::unsetenv(setting);
        if (table) check(table->RowCount(nullptr, &rows));
        return rows;
    };
    const Ref<IRasterBand> bit = bandOf(make("a.tif", 1, PT_U1)), byte = bandOf(make("b.tif", 1, PT_U8));
    EXPECT_EQ(with("VEXA_Raster_PseudoTableCreationMode", "1", bit), 2);
    EXPECT_GT(with("VEXA_Raster_PseudoTableCreationMode", "2", byte), 100) << "counted";
    EXPECT_GT(with("VEXA_Raster_grid_max_table_range", "0", bandOf(make("c.tif", 1, PT_U8))), 100) << "no limit";
    // The same band gave a table with more than 100 rows above and now gives none, so the setting
    // is read at each request and not once for the process.
    EXPECT_EQ(with("VEXA_Raster_FileSystemTableMode", "2", byte), -1);
}

TEST_F(BandTable, IsntThereWhenItIsEmpty) {
    const Ref<IRasterDataset> dataset = make("a.img", 1, PT_U8, "IMAGINE Image");
    EXPECT_FALSE(hasTable(bandOf(dataset)));
    Ref<IDataset> saved;
    // Saving a raster that has no table must not make one in the copy, neither for the library nor
    // for GDAL.
    check(full(dataset).query<ISaveAs>()->SaveAs(Bstr("b.tif"), place.get(), Bstr("TIFF"), saved.out()));
    EXPECT_FALSE(hasTable(bandOf(saved.query<IRasterDataset>())));
    EXPECT_EQ(toldByGdal("b.tif", 0), "no table");
}

TEST_F(BandTable, IsForWholeNumbers) {
    Ref<ITable> table;
    const Ref<IRasterBand> band = bandOf(make("a.tif", 1, PT_F32));
    EXPECT_FALSE(hasTable(band));
    // Having no table is reported as S_FALSE with an empty pointer and not as an error, so callers
    // must look at the pointer before they use it.
    EXPECT_EQ(band->get_AttributeTable(table.out()), S_FALSE);
    EXPECT_FALSE(table);
}

}  // namespace
}  // namespace vexa

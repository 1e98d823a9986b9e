/*
 * Saves a raster through a selection of table rows and checks what lands in the new file. A test
 * usually builds a small table in memory, selects some of its rows, hands raster and rows to the
 * selection object, perhaps adds a query filter, saves, and reads cells and attribute table back
 * from the result. The object keeps what it was given, so later steps of a test build on earlier
 * ones until a reference is replaced or set to null. Until it has its inputs, it answers
 * E_PENDING.
 */
#include <vexa/colormap.h>
#include <vexa/dataset_edit.h>
#include <vexa/pixel_filters.h>
#include <vexa/selection_set.h>

#include "dataset/test_ramps.h"
#include "platform/com/variant.h"
#include "platform/core/file.h"
#include "platform/tables/objects.h"

namespace vexa {
namespace {

// The ramp, with a table that has names for some of its values.
class RasterSelection : public RampFolder {
protected:
    void SetUp() override {
        RampFolder::SetUp();
        raster = full(make("a.tif", 1, PT_S32));
        set = create<IRasterSelectionSet>(classes::RasterSelectionSet);
    }
    // The raster reads a.tif and the set may refer to the raster, so both are released, the set
    // first, before the base class tears down.
    void TearDown() override {
        set = nullptr;
        raster = nullptr;
        RampFolder::TearDown();
    }
    // The table has the rows 2, 4, 302 and 606, and an empty condition selects all four. With a
    // real field the same numbers are stored as doubles. The selection is used after the local
    // table has gone out of scope.
    static Ref<ISelectionSet> select(FieldType type, std::string_view where) {
        Table rows =
            Database::inMemory().createTable("rows", {.fields = {{.name = "VALUE", .type = type}, {.name = "Class"}}});
        for (const int64_t value : {2, 4, 302, 606})
            rows.insert({.values = {type == FieldType::integer ? Value(value) : Value(static_cast<double>(value)),
                                    "class " + std::to_string(value)}});
        Ref<ISelectionSet> selection;
        check(newTable(rows)->Select(newQueryFilter(where).get(), selection.out()));
        return selection;
    }
    Ref<IRasterDataset> save(const char* name) {
        Ref<IDataset> saved;
        EXPECT_EQ(set.query<ISaveAs>()->SaveAs(Bstr(name), place.get(), Bstr("TIFF"), saved.out()), S_OK);
        return saved.query<IRasterDataset>();
    }
    // Lists valid cells only, row by row, so a cell that wasn't selected has to be NoData to stay
    // out of the list. Cells are taken as int32_t, which fits only rasters of that type.
    static std::vector<int32_t> valuesOf(const Ref<IRasterDataset>& dataset) {
        std::vector<int32_t> values;
        const Ref<IPixelBlock> block = read(full(dataset), 0, 0, columns, rows);
        const Plane plane = planeOf(block.get(), 0);
        for (int32_t y = 0; y < rows; ++y)
            for (int32_t x = 0; x < columns; ++x)
                if (plane.mask.isValid(static_cast<size_t>(y * columns + x)))
                    values.push_back(plane.as<int32_t>().at(x, y));
        return values;
    }
    static std::string classesOf(const Ref<IRasterDataset>& dataset) {
        Ref<ITable> table;
        Ref<ICursor> found;
        std::string names;
        check(full(dataset).query<IRaster2>()->get_AttributeTable(table.out()));
        if (!table) return "no table";
        check(table->Search(nullptr, found.out()));
        // The loop ends at the first success code other than S_OK. The row is released before its
        // variable receives the next one.
        for (Ref<IRow> row; check(found->NextRow(row.out())) == S_OK; row = nullptr) {
            Variant name;
            check(row->get_Value(fieldIndex(table.get(), "Class"), name.out()));
            names += name.text() + ";";
        }
        return names;
    }

    Ref<IRaster> raster;
    Ref<IRasterSelectionSet> set;
};

TEST_F(RasterSelection, SavesTheCellsAndRowsThatWereSelected) {
    check(set->putref_Raster(raster.get()));
    check(set->putref_SelectionSet(select(FieldType::integer, "VALUE > 2").get()));
    const Ref<IRasterDataset> saved = save("selected.tif");
    EXPECT_EQ(valuesOf(saved), (std::vector<int32_t>{4, 302, 606}));
    EXPECT_EQ(classesOf(saved), "class 4;class 302;class 606;");

    // This filter narrows the selection that is already set: of 4, 302 and 606 it leaves 4 and
    // 302.
    check(set->putref_QueryFilter(newQueryFilter("VALUE < 600").get()));
    const Ref<IRasterDataset> fewer = save("fewer.tif");
    EXPECT_EQ(valuesOf(fewer), (std::vector<int32_t>{4, 302}));
    EXPECT_EQ(classesOf(fewer), "class 4;class 302;");

    // Fractions select no cells.
    check(set->putref_SelectionSet(select(FieldType::real, "").get()));
    EXPECT_EQ(valuesOf(save("real.tif")), std::vector<int32_t>());

    // The filter VALUE < 600 is still set, but without a selection it has no effect: all cells are
    // saved except the one that is NoData in the ramp.
    check(set->putref_SelectionSet(nullptr));
    const Ref<IRasterDataset> whole = save("whole.tif");
    EXPECT_EQ(valuesOf(whole).size(), static_cast<size_t>(columns * rows - 1));
    EXPECT_EQ(classesOf(whole), "no table");
}

TEST_F(RasterSelection, LeavesNothingBehindWhereItFails) {
    // The helper save() expects success, so the failing calls need their own.
    const auto saves = [&] {
        Ref<IDataset> saved;
        return set.query<ISaveAs>()->SaveAs(Bstr("half.tif"), place.get(), Bstr("TIFF"), saved.out());
    };
    check(set->putref_Raster(raster.get()));
    check(set->putref_SelectionSet(select(FieldType::integer, "").get()));
    // The condition lets all rows through, but the rows come without VALUE, and without it no cell
    // can be matched to a row.
    const Ref<IQueryFilter> namesAlone = newQueryFilter("");
    check(namesAlone->put_SubFields(Bstr("Class")));
    check(set->putref_QueryFilter(namesAlone.get()));
    EXPECT_EQ(saves(), E_INVALIDARG);

    check(set->putref_QueryFilter(nullptr));
    check(raster.query<IRasterProps>()->put_PixelType(PT_F32));  // floating-point rasters have no attribute table
    EXPECT_TRUE(failed(saves()));
    // Both attempts used this name, so one look covers them.
    EXPECT_FALSE(fileExists(path("half.tif")));
}

// The raster's own filters are applied after the selection, and stay with the raster.
TEST_F(RasterSelection, LeavesTheFiltersOfTheRaster) {
    const auto remap = create<IRemapFilter>(classes::RemapFilter);
    const auto chain = create<IPixelFilterCollection>(classes::PixelFilterCollection);
    // With the selection first, 2 and 4 remain and 4 becomes 17. Were the remap first, the 17
    // would match no row and be lost.
    check(remap->AddClass(4, 4, 17));
    check(remap->put_KeepUnmatched(VARIANT_TRUE));
    check(chain->Add(remap.query<IPixelFilter>().get()));
    check(raster.query<IPixelOperation>()->putref_PixelFilter(chain.query<IPixelFilter>().get()));
    check(set->putref_Raster(raster.get()));
    check(set->putref_SelectionSet(select(FieldType::integer, "VALUE < 300").get()));
    EXPECT_EQ(valuesOf(save("selected.tif")), (std::vector<int32_t>{2, 17}));
    // What saving needs for the selection must not be added to the caller's collection.
    int32_t count = 0;
    check(chain->get_Count(&count));
    EXPECT_EQ(count, 1);
}

TEST_F(RasterSelection, KeepsTheColoursOfWhatItSaves) {
    const Ref<IRasterDataset> coded = make("coded.tif", 1, PT_U8);
    const auto colors = create<IRasterColormap>(classes::RasterColormap);
    check(colors->put_Colors(Variant(std::vector<int32_t>{0x0000ff, 0x00ff00, 0xff0000})));
    check(coded.query<IRasterDatasetEdit2>()->AlterColormap(colors.get()));
    check(set->putref_Raster(full(coded).get()));
    check(set->putref_SelectionSet(select(FieldType::integer, "VALUE < 5").get()));
    Ref<IRasterColormap> kept;
    Variant packed;
    check(full(save("selected.tif")).query<IRaster2>()->get_Colormap(kept.out()));
    ASSERT_TRUE(kept);
    check(kept->get_Colors(packed.out()));
    // Green is the same number whichever end red is at, and the mask drops the highest byte. Entry
    // 1 is kept although no selected row has that value.
    EXPECT_EQ(packed.list<int32_t>().at(1) & 0xffffff, 0x00ff00);
}

TEST_F(RasterSelection, SelectsAmongItsRows) {
    const auto rowsOf = set.query<ISelectionSet>();
    int64_t count = 0;
    VARIANT_BOOL can = VARIANT_FALSE;
    Ref<ISelectionSet> fewer;
    Ref<IDataset> saved;
    // These four calls must come before the raster and the rows are set.
    EXPECT_EQ(rowsOf->get_Count(&count), E_PENDING);
    EXPECT_EQ(rowsOf->Select(nullptr, fewer.out()), E_PENDING);
    EXPECT_EQ(set.query<ISaveAs2>()->CanSaveAs(Bstr("TIFF"), &can), E_PENDING);
    EXPECT_EQ(set.query<ISaveAs>()->SaveAs(Bstr("x.tif"), place.get(), Bstr("TIFF"), saved.out()), E_PENDING);

    check(set->putref_Raster(raster.get()));
    check(set->putref_SelectionSet(select(FieldType::integer, "").get()));
    check(set->putref_QueryFilter(newQueryFilter("VALUE = 2").get()));
    // Select looks at the rows alone: 302 and 606 are found although the set's own filter asks for
    // 2. The result is a raster selection of the same raster, without a filter.
    ASSERT_EQ(rowsOf->Select(newQueryFilter("VALUE > 300").get(), fewer.out()), S_OK);
    check(fewer->get_Count(&count));
    EXPECT_EQ(count, 2);
    Ref<IRaster> same;
    Ref<IQueryFilter> none;
    check(fewer.query<IRasterSelectionSet>()->get_Raster(same.out()));
    check(fewer.query<IRasterSelectionSet>()->get_QueryFilter(none.out()));
    EXPECT_EQ(same, raster);
    EXPECT_FALSE(none);
}

}  // namespace
}  // namespace vexa

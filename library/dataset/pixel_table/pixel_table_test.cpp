/*
 * Checks the pixel table through its COM interfaces on small ramp rasters whose expected values
 * come from valueAt. The fixture makes tables and filters by area and reads single values; the
 * tests then follow rows, cursors, selections, statistics and the state without a raster. Many
 * expectations rest on the numbering of rows, which starts at 1 and runs along each line of the
 * raster.
 */
#include <vexa/pixel_table.h>
#include <vexa/statistics.h>

#include "dataset/test_ramps.h"
#include "platform/core/containers.h"
#include "platform/tables/objects.h"

namespace vexa {
namespace {

class PixelTableTest : public RampFolder {
protected:
    static Ref<IPixelTable> tableOf(const Ref<IRaster>& raster, const char* name = "") {
        const auto table = create<IPixelTable>(classes::PixelTable);
        check(table->Init(Bstr(name), raster.get()));
        return table;
    }
    // The area is given in UTM zone 33. All fields are asked for unless the caller narrows them.
    static Ref<ISpatialFilter> within(const Box2& area, const char* fields = "*") {
        const auto filter = create<ISpatialFilter>(classes::SpatialFilter);
        check(filter->putref_Geometry(
            newGeometry(polygonOf(area), newReference(SpatialReference::fromCode(32633)).get()).get()));
        check(filter->put_SubFields(Bstr(fields)));
        return filter;
    }
    static Variant value(const Ref<IRow>& row, int32_t field) {
        Variant found;
        check(row->get_Value(field, found.out()));
        return found;
    }
};

TEST_F(PixelTableTest, ShowsARasterAsRows) {
    const Ref<IRaster> raster = full(make("a.tif", 2, PT_S32));
    const Ref<IPixelTable> pixels = tableOf(raster);
    const auto table = pixels.query<IFeatureClass>();
    Bstr name;
    check(pixels.query<IDataset>()->get_Name(name.out()));
    EXPECT_EQ(name.str(), "a.tif");

    Ref<ILongArray> indices;
    check(pixels->get_BandFieldIndices(indices.out()));
    EXPECT_EQ(valuesOf(indices.get()), (std::vector<int32_t>{2, 3}));
    EXPECT_EQ(fieldIndex(table.get(), "pixelid"), 0);
    EXPECT_EQ(fieldIndex(table.get(), "Location"), 1);
    EXPECT_EQ(fieldIndex(table.get(), "Band_2"), 3);

    Ref<IRow> row;
    // Numbers start at 1 and a line has 60 columns: 2 * 60 + 4 + 1 = 125.
    check(table->GetRow(125, row.out()));  // column 4, row 2
    EXPECT_EQ(value(row, 0), Variant(int32_t{125}));
    EXPECT_EQ(value(row, 2), Variant(valueAt(4, 2)));
    EXPECT_EQ(value(row, 3), Variant(valueAt(4, 2, 1)));
    Variant none;
    EXPECT_EQ(row->get_Value(4, none.out()), E_INVALIDARG);
    // The point is the centre of the pixel: with cells of 10, column 4 lies 4 * 10 + 5 = 45 to the
    // right and row 2 lies 25 down.
    EXPECT_EQ(shapeOf(value(row, 1).object<IGeometry>().get()), pointShape({left + 45, top - 25}));
    row = nullptr;
    // Pixel 6 has no valid value. Its row exists all the same, with a null in the band's field,
    // and is part of the full count below.
    check(table->GetRow(6, row.out()));
    EXPECT_EQ(value(row, 2).type(), VT_NULL);
    row = nullptr;
    // 2 to the power of 31 is one more than a signed 32-bit number can hold. It must be refused,
    // not cut off.
    EXPECT_EQ(table->GetRow(int64_t{1} << 31, row.out()), E_NOT_IN_32_BITS);

    int64_t count = 0;
    check(table->RowCount(nullptr, &count));
    EXPECT_EQ(count, columns * rows);
    check(table->RowCount(newQueryFilter("Band_1 >= 600 AND Band_1 < 610").get(), &count));
    EXPECT_EQ(count, 5);
    EXPECT_EQ(table->RowCount(newQueryFilter("Band_1 >=").get(), &count), E_INVALID_CLAUSE);

    // The table has its own copy of the raster: changes of this one don't affect it.
    check(raster.query<IRasterProps>()->put_Width(6));
    check(table->RowCount(nullptr, &count));
    EXPECT_EQ(count, columns * rows);
}

TEST_F(PixelTableTest, CursorsGiveEachRowItsOwnValues) {
    const auto table = tableOf(full(make("a.tif", 1, PT_F64))).query<IFeatureClass>();
    // An area of 30 by 20 at the upper left corner covers three columns and two lines, hence six
    // rows.
    const auto filter = within({left, top - 20, left + 30, top});
    check(filter->putref_OutputSpatialReference(nullptr, newReference(SpatialReference::fromCode(4326)).get()));
    // The value of the band must be readable even if only PixelID was asked for.
    for (const char* fields : {"*", "PixelID"}) {
        check(filter->put_SubFields(Bstr(fields)));
        Ref<ICursor> cursor;
        check(table->Search(filter.get(), cursor.out()));
        std::vector<Ref<IRow>> all;
        // The list keeps each row alive while the cursor moves on. If the cursor refilled a row
        // that is still held, all entries would show the same pixel.
        for (Ref<IRow> row; check(cursor->NextRow(row.out())) == S_OK; row = nullptr) all.push_back(row);
        ASSERT_EQ(all.size(), 6u);
        for (size_t i = 0; i < all.size(); ++i) {
            const auto column = static_cast<int32_t>(i % 3), row = static_cast<int32_t>(i / 3);
            EXPECT_EQ(value(all[i], 0), Variant(row * columns + column + 1));
            EXPECT_EQ(value(all[i], 2), Variant(valueAt(column, row)));
        }
        Ref<IGeometry> shape;
        check(all[0].query<IFeature>()->get_Shape(shape.out()));
        // get_Shape gives the point in the filter's output reference, here in degrees, while the
        // Location field checked next stays in the raster's own coordinates.
        EXPECT_NEAR(shapeOf(shape.get()).points.at(0).x, 15, 1e-3);  // the central meridian of the zone
        EXPECT_EQ(shapeOf(value(all[0], 1).object<IGeometry>().get()), pointShape({left + 5, top - 5}));
    }

    // A cursor that was released can be created again.
    Ref<ICursor> cursor;
    Ref<IRow> row;
    // The numbers are passed out of order, but the rows come in ascending order: 3, then 42, which
    // is column 41 of the first line.
    check(table->GetRows(Variant(std::vector<int32_t>{42, 3}), cursor.out()));
    check(cursor->NextRow(row.out()));
    EXPECT_EQ(value(row, 0), Variant(int32_t{3}));
    // The plain pointer holds no reference, so clearing row gives up the one held here. The cursor
    // is then expected to use the same object for the next pixel, unlike the rows kept in the list
    // above.
    const IRow* first = row.get();
    row = nullptr;
    check(cursor->NextRow(row.out()));
    EXPECT_EQ(row.get(), first);
    EXPECT_EQ(value(row, 2), Variant(valueAt(41, 0)));
    row = nullptr;
    EXPECT_EQ(cursor->NextRow(row.out()), S_FALSE);
    EXPECT_EQ(cursor->DeleteRow(), E_READ_ONLY_CURSOR);
}

TEST_F(PixelTableTest, SelectionsAndFiltersWorkTogether) {
    const auto table = tableOf(full(make("a.tif", 1, PT_S32))).query<ITable>();
    Ref<ISelectionSet> selection, fewer;
    int64_t count = 0;
    check(table->Select(newQueryFilter("Band_1 < 10").get(), selection.out()));
    check(selection->get_Count(&count));
    EXPECT_EQ(count, 5);
    // An area of 20 by 10 covers the first two pixels. Both are among the five selected, so two
    // remain.
    check(selection->Select(within({left, top - 10, left + 20, top}).get(), fewer.out()));
    check(fewer->get_Count(&count));
    EXPECT_EQ(count, 2);
    // The result must not be reduced to the ids of the selection.
    check(selection->Select(within({0, 0, 1, 1}).get(), fewer.out()));
    check(fewer->get_Count(&count));
    EXPECT_EQ(count, 0);

    const auto all = create<ISpatialFilter>(classes::SpatialFilter);
    check(all->putref_Geometry(create<IGeometry>(classes::Envelope).get()));
    check(table->RowCount(all.get(), &count));  // an empty shape is no condition
    EXPECT_EQ(count, columns * rows);
}

TEST_F(PixelTableTest, StatisticsAreThoseOfTheBandOfAField) {
    const Ref<IPixelTable> pixels = tableOf(full(make("a.tif", 2, PT_S32)));
    Ref<IRasterStatistics> statistics;
    Ref<IRasterHistogram> histogram;
    double most = 0;
    EXPECT_EQ(pixels->GetFieldStatistics(Bstr("Band_2"), statistics.out(), histogram.out()), S_OK);
    ASSERT_TRUE(statistics && histogram);
    check(statistics->get_Maximum(&most));
    // The ramp is highest in the last pixel. The third argument picks the second band.
    EXPECT_EQ(most, valueAt(columns - 1, rows - 1, 1));
    // PixelID is a field but belongs to no band, so it is refused just as band 2 is when there are
    // only bands 0 and 1.
    EXPECT_EQ(pixels->GetFieldStatistics(Bstr("PixelID"), statistics.out(), nullptr), E_INVALIDARG);
    EXPECT_EQ(pixels->GetBandStatistics(2, statistics.out(), nullptr), E_INVALIDARG);
    EXPECT_EQ(pixels->GetBandStatistics(0, nullptr, nullptr), E_POINTER);
}

TEST_F(PixelTableTest, BandsOfOneNameKeepTheirOwnFields) {
    const Ref<IRaster> raster = full(make("a.tif", 2, PT_S32));
    Ref<IRasterBand> band;
    check(raster.query<IRasterBandCollection>()->Item(1, band.out()));
    // With both bands called Band_1, a lookup by name would give fields 2 and 3 the same values.
    check(band.query<IRasterBandImpl>()->put_BandName(Bstr("Band_1")));
    Ref<IRow> row;
    check(tableOf(raster).query<ITable>()->GetRow(1, row.out()));
    EXPECT_EQ(value(row, 2), Variant(valueAt(0, 0, 0)));
    EXPECT_EQ(value(row, 3), Variant(valueAt(0, 0, 1)));
}

TEST_F(PixelTableTest, IsOfNoUseBeforeItHasARaster) {
    const auto pixels = create<IPixelTable>(classes::PixelTable);
    const auto table = pixels.query<IFeatureClass>();
    Ref<ILongArray> indices;
    Ref<ICursor> cursor;
    Ref<IEnvelope> extent;
    int64_t count = 0;
    const auto expectPending = [&] {
        EXPECT_EQ(pixels->get_BandFieldIndices(indices.out()), E_PENDING);
        EXPECT_EQ(table->Search(nullptr, cursor.out()), E_PENDING);
        EXPECT_EQ(table->RowCount(nullptr, &count), E_PENDING);
        EXPECT_EQ(pixels.query<IGeoDataset>()->get_Extent(extent.out()), E_PENDING);
    };
    expectPending();
    check(pixels->Init(Bstr("cells"), full(make("a.tif")).get()));
    // The table worked after the call before, so this shows that a failed Init also clears a table
    // that was in use.
    EXPECT_EQ(pixels->Init(Bstr("none"), nullptr), E_FAIL);  // and the previous raster is gone
    expectPending();
}

}  // namespace
}  // namespace vexa

// Searches must find the same cells as SQLite finds rows, and those whose rectangles have the asked relation to an area
// according to GEOS.
#include "dataset/pixel_table/pixel_search.h"
#include "platform/com/error.h"
#include "platform/raster_core/memory_source.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

// The raster spans x 1000 to 2000 and y 1750 to 2000, in cells 10 wide and 5 high. Rows count
// downwards from y 2000, and the 100 columns by 50 rows have the numbers 1 to 5000.
constexpr GridGeometry grid{1000, 2000, 10, 5, 100, 50};

const TableSchema schema{
    .fields = {{.name = "Height", .type = FieldType::real}, {.name = "Kind", .type = FieldType::real}},
    .idName = "PixelID"};

// Heights with fractions, NoData and a not-a-number; classes with few values.
std::shared_ptr<MemorySource> cells() {
    const auto source = std::make_shared<MemorySource>(SourceShape{grid, {}, {{PT_F32}, {PT_U8}}});
    const auto height = source->plane(1).as<float>();
    const auto kind = source->plane(2).as<uint8_t>();
    for (int32_t y = 0; y < grid.rows; ++y)
        for (int32_t x = 0; x < grid.columns; ++x) {
            // Heights run from -25 to 74.5 in steps of a half, which float holds exactly, so tests
            // for equality don't depend on rounding.
            height.at(x, y) = static_cast<float>((x * 7 + y * 13) % 200 - 50) / 2;
            // Squares of 10 by 10 cells share a class from 0 to 4. Class 0 also makes the clauses
            // divide by zero.
            kind.at(x, y) = static_cast<uint8_t>((x / 10 + y / 10) % 5);
            // The two patterns differ, so there are cells that lack only one of the values, and
            // cell (0, 0) lacks both.
            if ((x + y) % 17 == 0) height.mask.clear(height.index(x, y));
            if ((x + 2 * y) % 29 == 0) kind.mask.clear(kind.index(x, y));
        }
    // The mask still calls this cell valid, so only the value itself can tell that it is to be
    // treated as null.
    height.at(1, 0) = std::nanf("");
    return source;
}

std::vector<int64_t> idsOf(const PixelSearch& search) {
    std::vector<int64_t> ids;
    // One block serves for the whole search, so what an earlier block left in it must not show in
    // the result.
    CellBlock block;
    for (size_t i = 0; i < search.blockCount(); ++i) {
        search.searchBlock(i, block);
        const CellWindow& window = block.window;
        // The increment steps past the cell just found; without it nextFound() would return the
        // same cell again.
        for (size_t next = 0; (next = block.nextFound(next)) < block.size(); ++next) {
            const auto cell = static_cast<int64_t>(next);
            ids.push_back(grid.idOf(window.column + cell % window.columns, window.row + cell / window.columns));
        }
    }
    return ids;
}
PixelSearch searchOf(const Query& query) {
    // Made once and shared by all searches, which only read it.
    static const std::shared_ptr<MemorySource> source = cells();
    return {{source, 1, 2}, schema, query};
}

TEST(PixelSearch, FindsByValueWhatSqliteFinds) {
    Table table = Database::inMemory().createTable("cells", schema);
    const auto source = cells();
    // Not-a-number becomes null, so the table holds the same gaps as the raster.
    const auto value = [&](int32_t band, size_t place) {
        double found;
        readCells(source->plane(band), place, 1, &found);
        return std::isnan(found) ? Value() : Value(found);
    };
    // Place i is cell number i + 1, so rows and cells have the same numbers.
    for (size_t i = 0; i < static_cast<size_t>(grid.cellCount()); ++i)
        table.insert({static_cast<int64_t>(i) + 1, {value(1, i), value(2, i)}});

    // SQLite gives the expected cells, so a clause can be added without working out its result.
    // Several clauses turn on its special rules: NOT IN (1, NULL) is never true, as comparing with
    // NULL is unknown; PixelID / 100 = 7 divides whole numbers and so finds 700 to 799; and % cuts
    // its operands to whole numbers, so a height of 3.5 gives 3.
    for (const char* where : {"Height > 10",
                              "Height >= 10 AND Kind = 3",
                              "Height < -5 OR Kind <> 2",
                              "NOT (Height < 20)",
                              "NOT (Height < 20 AND Kind > 1)",
                              "Height IS NULL",
                              "Kind IS NOT NULL AND Height IS NULL",
                              "Kind IN (1, 4)",
                              "Kind NOT IN (1, 4)",
                              "Kind NOT IN (1, NULL)",
                              "Kind IN ()",
                              "Height BETWEEN 3 AND 7.5",
                              "Height NOT BETWEEN Kind AND 50",
                              "Height BETWEEN NULL AND 0",
                              "Height * 2 + Kind = 12",
                              "Height / Kind > 4",
                              "Height / 2 = 2.25",
                              "ABS(Height) = 12.5",
                              "-Height > 20",
                              "Height % 4 = 3",
                              "PixelID % 10 = 0",
                              "PixelID / 100 = 7",
                              "PixelID * 2 < 300 AND Kind",
                              "PixelID BETWEEN 101 AND 4900 AND Height > Kind",
                              "(Height > 5) + (Kind > 2) = 1",
                              "Kind = '3'",
                              "Height LIKE '1%.5'",
                              "LENGTH(Height) = 5",
                              "\"HEIGHT\" = Kind",
                              "PixelID * 1000000000000000 > 0",
                              "NULL",
                              "1 = 1"}) {
        SCOPED_TRACE(where);
        // Asking for the number alone leaves the bands to the clause: "PixelID % 10 = 0" reads
        // none, "Height > 10" only the first.
        const PixelSearch search = searchOf({.fields = "PixelID", .where = where});
        const std::vector<int64_t> expected = table.idsOf({.where = where});
        EXPECT_EQ(idsOf(search), expected);
        // count() goes through the blocks by itself and may skip them altogether, so it is checked
        // apart from the list.
        EXPECT_EQ(search.count(), static_cast<int64_t>(expected.size()));
    }
    for (const char* wrong : {"Colour = 1", "Location = 1"}) try {
            // The constructor has to raise the error, before any block is searched; reaching the
            // next line means that it didn't.
            searchOf({.where = wrong});
            ADD_FAILURE();
        } catch (const Failure& failure) {
            EXPECT_EQ(failure.code(), E_NO_SUCH_FIELD);
        }
}

TEST(PixelSearch, FindsByPlaceWhatGeosFindsAmongTheCells) {
    Shape ring = polygonOf({1105, 1802, 1703, 1951});  // a polygon with a hole and a part outside of the raster
    ring.addPart(std::vector<Coord>{{1201, 1850}, {1402, 1931}, {1505, 1822}});
    const Shape star{
        .kind = ShapeKind::polygon,
        .points = {{900, 1901}, {1333, 1917}, {1451, 2100}, {1502, 1903}, {2100, 1851}, {1403, 1812}, {900, 1901}},
        .parts = {0}};
    const Shape line{.kind = ShapeKind::line, .points = {{1001, 1999}, {1777, 1803}, {1888, 1960}}, .parts = {0}};
    // The first lies strictly inside cell 1951, in column 50 and row 19. The edges of the second
    // run exactly along the edges of cells.
    const Shape inOneCell = polygonOf({1501, 1901, 1509, 1904}), aligned = polygonOf({1100, 1850, 1300, 1950});

    // Asks GEOS about each cell in the order of the numbers, which is also the order in which the
    // search must find them. The area is the first operand, so "contains" means that the area
    // contains the cell. A matrix, if there is one, decides instead of the relation.
    const auto expect = [&](const Shape& area, Relation relation, std::string_view matrix = {}) {
        SCOPED_TRACE(testing::Message() << static_cast<int>(relation) << matrix << " " << area.points.size());
        std::vector<int64_t> expected;
        for (int64_t row = 0; row < grid.rows; ++row)
            for (int64_t column = 0; column < grid.columns; ++column) {
                const Shape cell = polygonOf(grid.extentOf({column, row, 1, 1}));
                if (matrix.empty() ? isRelated(area, relation, cell) : isRelated(area, matrix, cell))
                    expected.push_back(grid.idOf(column, row));
            }
        const PixelSearch search =
            searchOf({.fields = "PixelID", .area = area, .relation = relation, .matrix = std::string(matrix)});
        EXPECT_EQ(idsOf(search), expected);
        EXPECT_EQ(search.count(), static_cast<int64_t>(expected.size()));
    };
    for (const Shape& area : {ring, star, line, inOneCell})
        for (const Relation relation : {Relation::intersects, Relation::contains, Relation::within, Relation::overlaps,
                                        Relation::crosses, Relation::touches})
            expect(area, relation);
    // Not asked for "intersects" here: GEOS also counts cells that touch from outside, which would
    // make 22 * 22 cells instead of the 20 * 20 expected below.
    expect(aligned, Relation::touches);
    expect(aligned, Relation::contains);
    expect(star, Relation::intersects, "T*F**F***");
    // This matches 4999 cells, nearly all far from the area, so the window can't simply be the
    // bounds of the area.
    expect(inOneCell, Relation::intersects, "FF*FF****");  // all cells that are disjoint from it

    // Neighbours that only touch the area from outside don't count, and a corner between cells belongs to a single
    // cell.
    EXPECT_EQ(searchOf({.area = aligned}).count(), 20 * 20);
    // Cells 1, 2, 101 and 102 meet in this point. The one to the right and below gets it: column
    // 1, row 1, number 100 + 1 + 1.
    EXPECT_EQ(idsOf(searchOf({.area = pointShape({1010, 1995})})), std::vector<int64_t>{102});
    // No cell can match, so the window is empty and there are no blocks.
    EXPECT_EQ(searchOf({.area = polygonOf({0, 0, 500, 500})}).count(), 0);
    const Shape around = polygonOf({0, 0, 9000, 9000});
    for (const Relation relation : {Relation::intersects, Relation::contains, Relation::overlaps})
        EXPECT_EQ(searchOf({.area = around, .relation = relation}).count(), grid.cellCount());
}

TEST(PixelSearch, ReadsNeighboursAmongNamedCellsTogether) {
    // Checks that joining cells into blocks changes neither their order nor their count, and
    // returns the number of blocks.
    const auto blocks = [](std::vector<int64_t> ids) {
        const PixelSearch search = searchOf({.ids = ids});
        EXPECT_EQ(idsOf(search), ids);
        EXPECT_EQ(search.count(), static_cast<int64_t>(ids.size()));
        return search.blockCount();
    };
    EXPECT_EQ(blocks({5, 6, 7, 8}), 1u);
    EXPECT_EQ(blocks({99, 100, 101, 102}), 2u);  // a row ends between them
    EXPECT_EQ(blocks({1, 2, 101, 102, 201, 202}), 1u);
    EXPECT_EQ(blocks({3, 117, 4242}), 3u);
    // An empty list finds nothing; it must not be taken for a missing list, which would search the
    // whole raster.
    EXPECT_EQ(blocks({}), 0u);
    // They become column 49 of row -2, column 99 of row -1 and column 0 of row 50, none of them
    // neighbours.
    EXPECT_EQ(blocks({-150, 0, 5001}), 3u);  // cells outside of the raster have no values

    // Covers columns 0 to 2 of the first three rows. Cell 4 begins at x 1030 and only touches it,
    // so it must drop out.
    const Shape corner = polygonOf({1000, 1985, 1030, 2000});
    EXPECT_EQ(idsOf(searchOf({.ids = std::vector<int64_t>{1, 3, 4, 5001}, .area = corner})),
              (std::vector<int64_t>{1, 3}));
    // The blocks come from the numbers even though the window of the area is empty, so the area
    // has to clear their marks.
    EXPECT_EQ(searchOf({.ids = std::vector<int64_t>{1, 2}, .area = polygonOf({0, 0, 5, 5})}).count(), 0);
}

// A source with more cells than 32 bits can count. The values of a cell are its column and row.
class VastSource final : public PixelSource {
    Origin originOf(int32_t) const override { return {}; }
    std::shared_ptr<const SourceShape> shape() const override { return shape_; }
    void readInside(int32_t, const CellArea& area, std::span<const Plane> planes, Resampling) const override {
        const auto view = planes[0].as<double>();
        // Row 2, column 5 gives 2000005, so a value shows which cell was really read. The largest,
        // 69999069999, is still exact in a double.
        for (int32_t y = 0; y < view.height; ++y)
            for (int32_t x = 0; x < view.width; ++x) view.at(x, y) = (area.row + y) * 1e6 + area.column + x;
        planes[0].mask.setAll();
    }
    const std::shared_ptr<const SourceShape> shape_ =
        std::make_shared<const SourceShape>(SourceShape{{0, 70000, 1, 1, 70000, 70000}, {}, {{PT_F64}}});
};

TEST(PixelSearch, CountsBeyond32Bits) {
    const SourceBands pixels{std::make_shared<VastSource>(), 1, 1};
    const TableSchema one{.fields = {{.name = "Value", .type = FieldType::real}}, .idName = "PixelID"};
    // Without conditions the count is the size of the window, 70000 * 70000, and no cell is read.
    EXPECT_EQ(PixelSearch(pixels, one, {}).count(), 4900000000);
    const int64_t last = 4900000000;
    // The area covers the last 10 columns of the last 10 rows. The cell sought is the very last
    // one, so it has place 99 in that block.
    const PixelSearch search(
        pixels, one,
        {.where = "Value = 69999069999 AND PixelID = 4900000000", .area = polygonOf({69990, 0, 70000, 10})});
    EXPECT_EQ(search.count(), 1);
    CellBlock block;
    search.searchBlock(0, block);
    EXPECT_EQ(block.nextFound(0), 99u);
    // The two cells are far apart and form two blocks, of which only the second matches.
    EXPECT_EQ(PixelSearch(pixels, one, {.where = "Value = 69999069999", .ids = std::vector<int64_t>{1, last}}).count(),
              1);
    try {
        // Past the raster and too large for 32 bits, so the constructor raises; 5001 in the small
        // raster above is accepted because it fits.
        PixelSearch(pixels, one, {.ids = std::vector<int64_t>{last + 1}});
        ADD_FAILURE();
    } catch (const Failure& failure) {
        EXPECT_EQ(failure.code(), E_NOT_IN_32_BITS);
    }
}

// Blocks of such a search have different sizes, and some don't touch the area.
TEST(PixelSearch, ReadsEachBlockOfAnAreaInItsOwnSize) {
    const SourceBands pixels{std::make_shared<VastSource>(), 1, 1};
    const TableSchema one{.fields = {{.name = "Value", .type = FieldType::real}}, .idName = "PixelID"};
    // Its window is 1100 by 600 cells, which makes 3 by 2 blocks: widths 512, 512 and 76, heights
    // 512 and 88. The triangle narrows downwards and misses the lower left block, which is left
    // before its planes are sized. The next block has the same size as that one, but the planes
    // still have the 76 by 512 of the block before.
    const Shape triangle{
        .kind = ShapeKind::polygon, .points = {{0, 70000}, {1100, 70000}, {700, 69400}, {0, 70000}}, .parts = {0}};
    // Needs no band, so its blocks are whole rows, 238 at a time. The same cells must be found
    // however the window is divided.
    const PixelSearch all(pixels, one, {.fields = "PixelID", .area = triangle});
    // The value less the number plus 1 is row * 1000000 - row * 70000 = row * 930000 if both
    // belong to one cell. A plane read in the wrong size would break this.
    const PixelSearch right(  // cells whose value and number belong to the same column and row
        pixels, one, {.fields = "PixelID", .where = "(Value - PixelID + 1) % 930000 = 0", .area = triangle});
    EXPECT_EQ(right.blockCount(), 6u);
    const auto found = [](const PixelSearch& search) {
        size_t count = 0;
        CellBlock block;
        for (size_t i = 0; i < search.blockCount(); ++i) {
            search.searchBlock(i, block);
            // An area always gives the block marks, so they can be counted directly.
            count += static_cast<size_t>(std::ranges::count(block.marks, 1));
        }
        return count;
    };
    EXPECT_EQ(found(right), found(all));
}

}  // namespace
}  // namespace vexa

/*
 * Checks the rasteriser against a point-in-polygon test of the cell centres, and the planar fits
 * against points whose transformation is known. `cellsOf` collects the runs as pairs of column and
 * row in a multiset, so a cell that is returned twice shows up as a difference. The rasteriser is
 * tried on random polygons, on blocks of rows, on neighbours with common edges and on rings with
 * unusable corners.
 */
#include "platform/raster_core/polygon_rasterizer.h"

#include "platform/com/error.h"
#include "platform/geometry/planar.h"

#include <gtest/gtest.h>

#include <random>
#include <set>

namespace vexa {
namespace {

std::multiset<std::pair<int, int>> cellsOf(PolygonRasterizer& cells) {
    std::multiset<std::pair<int, int>> all;
    int lastRow = INT32_MIN;
    for (PolygonRasterizer::Run run; cells.nextRun(run); lastRow = run.row) {
        EXPECT_GE(run.row, lastRow);
        for (int column = run.firstColumn; column <= run.lastColumn; ++column) all.insert({column, run.row});
    }
    return all;
}

TEST(PolygonRasterizer, CoversTheCellsWhoseCentreLiesInside) {
    // The fixed seed gives the same polygons each time the test runs.
    std::minstd_rand random(5);
    for (int round = 0; round < 200; ++round) {
        Shape polygon{.kind = ShapeKind::polygon};
        for (int ring = 0; ring < 2; ++ring) {
            std::vector<Coord> corners;
            // No closing corner is added, so the rasteriser has to close these rings itself.
            for (int i = 0; i < 7; ++i)
                corners.push_back({100 + random() % 4000 / 100.0, 200 - random() % 3000 / 100.0});
            polygon.addPart(corners);
        }
        const GridGeometry grid{100, 200, 1.5, 2, 36, 27};
        // The part goes beyond the grid: it has columns -2 to 37 and rows -3 to 26, the grid only
        // 0 to 35 and 0 to 26.
        PolygonRasterizer cells(grid, {-2, -3, 40, 30});
        cells.add(polygon);
        std::multiset<std::pair<int, int>> expected;
        for (int row = -3; row < 27; ++row)
            for (int column = -2; column < 38; ++column)
                if (containsPoint(polygon, {100 + 1.5 * (column + 0.5), 200 - 2 * (row + 0.5)}))
                    expected.insert({column, row});
        EXPECT_EQ(cellsOf(cells), expected);
        cells.restart();
        EXPECT_EQ(cellsOf(cells), expected);
        // The result must be the same when it is computed block by block.
        std::multiset<std::pair<int, int>> blocks;
        // The blocks start at rows -3, 7 and 17. Edges are cut at their borders, but x is still
        // computed from the upper end of the whole edge, so the crossings stay the same.
        for (int row = -3; row < 27; row += 10) {
            PolygonRasterizer block(grid, {-2, row, 40, 10});
            block.add(polygon);
            blocks.merge(cellsOf(block));
        }
        EXPECT_EQ(blocks, expected);
    }
}

TEST(PolygonRasterizer, SharesNoCellBetweenNeighbours) {
    // When an edge runs through cell centres, these cells belong to exactly one of the adjacent polygons.
    const GridGeometry grid{0, 10, 1, 1, 10, 10};
    std::multiset<std::pair<int, int>> all;
    // Column 4 has its centre at x 4.5, row 4 at y 5.5. They go to the right and the lower boxes,
    // so the boxes get 24, 36, 16 and 24 cells in this order.
    for (const Box2& box :
         {Box2{0, 0, 4.5, 5.5}, Box2{4.5, 0, 10, 5.5}, Box2{0, 5.5, 4.5, 10}, Box2{4.5, 5.5, 10, 10}}) {
        PolygonRasterizer cells(grid, {0, 0, 10, 10});
        cells.add(polygonOf(box));
        all.merge(cellsOf(cells));
    }
    EXPECT_EQ(all.size(), 100u);
    // A total of 100 could hide one double and one gap, so the distinct cells are counted as well.
    EXPECT_EQ((std::set<std::pair<int, int>>(all.begin(), all.end())).size(), 100u);
}

TEST(PolygonRasterizer, TakesWhateverCornersPolygonsHave) {
    const auto cells = [](std::vector<Coord> corners) {
        Shape polygon{.kind = ShapeKind::polygon};
        polygon.addPart(corners);
        PolygonRasterizer rasterizer({0, 10, 1, 1, 10, 10}, {0, 0, 10, 10});
        rasterizer.add(polygon);
        return cellsOf(rasterizer);
    };
    const auto square = cells({{1, 1}, {1, 8}, {8, 8}, {8, 1}, {1, 1}});
    ASSERT_EQ(square.size(), 49u);
    EXPECT_EQ(cells({{1, 1}, {1, 8}, {NAN, 5}, {8, 8}, {3, NAN}, {8, 1}, {1, 1}}), square);
    // Here the closing corner itself is dropped, so the ring has to be closed anew.
    EXPECT_EQ(cells({{NAN, 1}, {1, 1}, {1, 8}, {8, 8}, {8, 1}, {NAN, 1}}), square);
    // Columns 3 to 9 in 10 rows make 70 cells, however far away the other corners lie.
    for (const double far : {1e20, 1e300, double(INFINITY)})
        EXPECT_EQ(cells({{3, -far}, {3, far}, {far, far}, {far, -far}, {3, -far}}).size(), 70u) << far;
}

TEST(Planar, FindsTheTransformationOfItsPoints) {
    const std::vector<Coord> from{
        {500000, 5500000}, {500100, 5500000}, {500100, 5500080}, {500000, 5500080}, {500040, 5500030}};
    const Affine turned = Affine::turn({500050, 5500040}, 30);
    const Projective bent{{1.1, 0.02, 3, -0.01, 0.95, 7, 1e-8, 2e-8}};
    std::vector<Coord> affine, projective;
    for (const Coord p : from) {
        affine.push_back(turned(p));
        projective.push_back(bent(p));
    }
    EXPECT_LT(rootMeanSquare(residualsOf(fitAffine(from, affine), from, affine)), 1e-6);
    EXPECT_LT(rootMeanSquare(residualsOf(fitProjective(from, projective), from, projective)), 1e-6);
    const Coord back = turned.inverse()(turned({1, 2}));
    EXPECT_NEAR(back.x, 1, 1e-9);
    const Coord again = bent.inverse()(bent({1000, 2000}));
    EXPECT_NEAR(again.y, 2000, 1e-6);
    EXPECT_NEAR(Affine::turn({0, 0}, 90)({1, 0}).y, 1, 1e-15);
    // Points on one line don't determine either transformation, so both fits must fail.
    const std::vector<Coord> line{{0, 0}, {1, 1}, {2, 2}, {3, 3}};
    EXPECT_THROW(fitAffine(line, line), Failure);
    EXPECT_THROW(fitProjective(line, line), Failure);
}

}  // namespace
}  // namespace vexa

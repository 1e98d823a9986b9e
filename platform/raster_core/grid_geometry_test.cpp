/*
 * Checks how grids count, fit and find their cells, and how SeenCells chooses a grid and a window
 * for part of a raster. Rows count downwards from the top, while y grows upwards. The last test
 * uses the window functions of the grid to check the result of SeenCells.
 */
#include "platform/raster_core/grid_geometry.h"

#include "platform/com/error.h"
#include "platform/raster_core/seen_cells.h"

#include <gtest/gtest.h>

using namespace vexa;

TEST(GridGeometry, CountsCells) {
    struct Case {
        double length, cell;
        int32_t nearest, whole, covering;
    };
    // Counts tolerate rounding errors: 0.3 / 0.1 is slightly below 3 in binary, yet 3 whole cells
    // fit.
    for (const Case& c : {Case{10, 1, 10, 10, 10},
                          {10.2, 1, 10, 10, 11},
                          {10.5, 1, 11, 10, 11},
                          {0.3, 0.1, 3, 3, 3},
                          {10.0000001, 1, 10, 10, 10},
                          {0.0000105, 0.000001, 11, 10, 11},
                          {5e6, 1e6, 5, 5, 5},
                          {0.2, 1, 0, 0, 1}}) {
        SCOPED_TRACE(c.length);
        EXPECT_EQ(cellsIn(c.length, c.cell, CellRounding::nearest), c.nearest);
        EXPECT_EQ(cellsIn(c.length, c.cell, CellRounding::whole), c.whole);
        EXPECT_EQ(cellsIn(c.length, c.cell, CellRounding::covering), c.covering);
    }
    // 10 / 1e-12 would be 1e13 cells, more than int32_t holds.
    for (const double cell : {0.0, -1.0, 1e-12}) EXPECT_THROW(cellsIn(10, cell), Failure) << cell;
}

TEST(GridGeometry, FitsSquaresAndSnaps) {
    const auto grid = GridGeometry::divided({100, 0, 400, 200}, 10, 10);  // cells of 30 by 20
    // The smaller side, 20, becomes the cell size: 300 / 20 = 15 columns.
    EXPECT_EQ(grid.withSquareCells(), (GridGeometry{100, 200, 20, 20, 15, 10}));
    const GridGeometry moved = GridGeometry{3.1, 9, 2, 2, 5, 5}.snappedTo(0, 0);
    EXPECT_EQ(moved.left, 4);
    EXPECT_EQ(moved.top, 8);
}

TEST(GridGeometry, FindsCells) {
    const GridGeometry grid{100, 50, 10, 5, 4, 10};
    EXPECT_EQ(grid.window({100, 0, 140, 50}), (CellWindow{0, 0, 4, 10}));
    // The extent spans columns 1.5 to 2.1 and rows 1.2 to 2.4, so cells that are only partly
    // covered count.
    EXPECT_EQ(grid.window({115, 38, 121, 44}), (CellWindow{1, 1, 2, 2}));
    EXPECT_EQ(grid.window({115, 34, 131, 46}, CellRounding::whole), (CellWindow{2, 1, 1, 2}));
    EXPECT_EQ(grid.window({85, 40, 105, 60}), (CellWindow{-2, -2, 3, 4}));
    EXPECT_EQ((CellWindow{-2, -2, 3, 4}.intersection({0, 0, 4, 10})), (CellWindow{0, 0, 1, 2}));
    // Numbers start at 1 and run along the rows: 2 * 4 + 1 + 1 = 10.
    EXPECT_EQ(grid.idOf(1, 2), 10);
    EXPECT_EQ(grid.cellOf(10), std::pair(1, 2));
    EXPECT_THROW(grid.cellOf(41), Failure);
}

// A mosaic 5,000 km wide in cells of 2 cm, in which the number of smaller cells exceeds 32 bits.
TEST(SeenCells, LieInTheirGridHoweverFineTheyAre) {
    const GridGeometry wide{0, 100, 0.02, 0.02, 250'000'000, 5000};
    for (const double share : {4.0, 1.0, 0.05}) {
        const CellArea area{200'000'000, 1000, 400 * share, 200 * share};
        const SeenCells cells(wide, area, 400, 200);
        EXPECT_EQ(cells.window.intersection({0, 0, cells.grid.columns, cells.grid.rows}), cells.window) << share;
        EXPECT_NEAR(cells.grid.extentOf(cells.window).xMin, 4e6, 1e-3) << share;
        EXPECT_NEAR(cells.grid.extentOf(cells.window).yMax, 80, 1e-3) << share;
    }
}

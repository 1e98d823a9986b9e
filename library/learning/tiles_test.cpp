// Checks that no tile is lost, and that rotated tiles show exactly what lies below their footprint.
#include "learning/tile_frame.h"
#include "learning/tile_grid.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_store/raster_input.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/test_folder.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace vexa {
namespace {

// A cell size of 0.1 has no exact binary form, and the large origin adds rounding errors. The
// window of the full extent must still reach the last tile, even where it is a single row, as with
// 769 rows in tiles of 256.
TEST(TileGrid, NoTileIsLost) {
    for (int32_t columns = 250; columns < 1100; columns += 25) {
        const TileGrid tiles{{500000.1, 5500000.3, 0.1, 0.1, columns + 1, 769}, 256, 256};
        EXPECT_EQ(tiles.window(tiles.cells.extent()), tiles.allTiles());
        EXPECT_EQ(tiles.allTiles().columns, (columns + 256) / 256);
    }
    const TileGrid tiles{{0, 100, 1, 1, 100, 100}, 10, 10};
    // The right edge reaches 0.3 of a cell into column 20, which doesn't count, so two columns of
    // tiles remain. Vertically the area covers rows 5 to 14, which lie in the first two rows of
    // tiles.
    EXPECT_EQ(tiles.window({-50, 85.2, 20.3, 95}), (CellWindow{0, 0, 2, 2}));
    EXPECT_TRUE(tiles.window({200, 0, 300, 50}).isEmpty());
    EXPECT_EQ(tiles.cellsOf({9, 9}), (CellWindow{90, 90, 10, 10}));

    // The strip runs from the upper left to the lower right, slightly below the diagonal. It
    // crosses the ten tiles on the diagonal and at most the nine directly below them, while its
    // bounding box touches all 100.
    Shape band;  // a thin diagonal strip
    band.kind = ShapeKind::polygon;
    band.addPart(std::vector<Coord>{{1, 98}, {98, 1}, {98.1, 1.1}, {1.1, 98.1}});
    const std::vector<TilePlace> touched = tiles.placesTouching(band);
    EXPECT_GE(touched.size(), 10u);
    EXPECT_LE(touched.size(), 19u);
    for (int32_t i = 0; i < 10; ++i) EXPECT_NE(std::ranges::find(touched, TilePlace{i, i}), touched.end()) << i;
}

class TileFrames : public TestFolder {};

// Each pixel stores its own column and row, so a chip tells which cells it was read from. Mapping
// those cells back through inPixels must lead to the chip pixel that showed them.
TEST_F(TileFrames, TurnedTilesShowWhatLiesBelowThem) {
    NewRaster shape;
    shape.columns = shape.rows = 200;
    shape.type = PT_F32;
    shape.bands = 2;
    shape.transform = {1000, 2, 0, 5000, 0, -2};
    shape.reference = SpatialReference::fromCode(32633);
    RasterWriter writer(path("places.tif"), formatNamed("TIFF"), shape);
    const Ref<IPixelBlock> block = newPixelBlock({2, 200, 200, PT_F32});  // pixel values are their column and row
    for (int32_t y = 0; y < 200; ++y)
        for (int32_t x = 0; x < 200; ++x) {
            planeOf(block.get(), 0).as<float>().at(x, y) = static_cast<float>(x);
            planeOf(block.get(), 1).as<float>().at(x, y) = static_cast<float>(y);
        }
    writer.write(0, 0, planesOf(block.get()));
    // The file has to be finished before it is opened for reading below.
    writer.finish();
    const Ref<IRaster> raster = rasterBehind(Variant(path("places.tif")));
    // Has to describe the same grid as shape.transform above.
    const GridGeometry cells{1000, 5000, 2, 2, 200, 200};

    const auto at = [](const Ref<IPixelBlock>& chip, int32_t x, int32_t y) {
        return Coord{planeOf(chip.get(), 0).as<float>().at(x, y), planeOf(chip.get(), 1).as<float>().at(x, y)};
    };
    EXPECT_EQ(at(readTile(raster.get(), {cells, 60, 70, 32, 32}), 3, 4), (Coord{63, 74}));
    const TileFrame centred = TileFrame::frameAround(cells, {1152, 4828}, 32, 32);  // begins at column 60 and row 70
    EXPECT_EQ(at(readTile(raster.get(), centred), 3, 4), (Coord{63, 74}));

    // A slanted turn, one that swaps the axes and one beyond 180 degrees; with each, the corners,
    // the centre and points on the edges are checked.
    for (const double angle : {30.0, 90.0, 200.0}) {
        SCOPED_TRACE(angle);
        const TileFrame tile{cells, 60, 70, 32, 32, angle};
        const Ref<IPixelBlock> chip = readTile(raster.get(), tile);
        for (const int32_t x : {0, 15, 31})
            for (const int32_t y : {0, 15, 31}) {
                const Coord cell = at(chip, x, y);
                const Shape back = tile.inPixels(pointShape(cells.centreOf(std::lround(cell.x), std::lround(cell.y))));
                const double dx = back.points[0].x - (x + 0.5), dy = back.points[0].y - (y + 0.5);
                // Nearest resampling takes a cell whose centre is up to half a cell away in both
                // directions, which is 0.707 along the diagonal. After the turn, that distance may
                // lie along a single axis of the chip.
                EXPECT_LE(std::max(std::abs(dx), std::abs(dy)), 0.71) << x << ' ' << y << ' ' << dx << ' ' << dy;
            }
        // 32 cells of 2 units make 64 on each side, and turning doesn't change the area.
        EXPECT_NEAR(areaOf(tile.footprint()), 64 * 64, 1e-6);
    }
}

}  // namespace
}  // namespace vexa

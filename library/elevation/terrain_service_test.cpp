/*
 * Tests how heights are read from a DEM, and how terrains are shared and dropped. The DEMs are
 * tilted planes in memory, so the expected height at a place comes from a formula, slopeAt,
 * instead of stored results. The reading tests pass these to FetchElevationSource and ask the
 * resulting terrain for heights. The sharing tests go through GetTerrainHelper and the module's
 * keepers, or use a TerrainCache of their own with made-up times.
 */
#include "elevation/elevation_source.h"
#include "elevation/terrain_cache.h"
#include "elevation/terrain_service.h"
#include "platform/geometry/projection.h"
#include "platform/raster_core/memory_source.h"
#include "platform/raster_store/computed_raster.h"

#include <gtest/gtest.h>

#include <random>
#include <thread>

namespace vexa {
namespace {

constexpr double second = 1 / 3600.0, web = 111319.49079327357;

// `place` is relative to the grid's middle. The plane rises by 0.3 per cell to the east and falls
// by 0.2 per cell to the north: 10 cells east and 10 north of the middle it is at 400 + 3 - 2 =
// 401.
double slopeAt(Coord place, double cell) { return 400 + 0.3 * place.x / cell - 0.2 * place.y / cell; }

// A plane, in which interpolation is exact, so that any misplaced height is visible.
SourceBands slope(const GridGeometry& grid, int code, int verticalCode = 0) {
    const auto source =
        std::make_shared<MemorySource>(SourceShape{grid, SpatialReference::fromCode(code, verticalCode), {{PT_F32}}});
    const auto view = source->plane(1).as<float>();
    const Coord middle = grid.extent().centre();
    for (int32_t row = 0; row < grid.rows; ++row)
        for (int32_t column = 0; column < grid.columns; ++column) {
            const Coord place = grid.centreOf(column, row);
            view.at(column, row) =
                static_cast<float>(slopeAt({place.x - middle.x, place.y - middle.y}, grid.cellWidth));
        }
    return {source, 1, 1};
}

TEST(ElevationSource, HeightsAreAboveTheEllipsoid) {
    struct Case {
        const char* name;
        GridGeometry grid;
        int code, vertical;
    };
    // The fixed seed gives the same places in each run.
    std::mt19937 random(3);
    std::uniform_real_distribution<double> part(-0.99, 0.99);
    for (const Case& at :
         {Case{"Alps", {10, 46, second, second, 600, 600}, 4326, 0},
          Case{"on the equator", {-0.1, 0.1, second, second, 720, 720}, 4326, 0},
          Case{"a web map", {10 * web, 5780000, 25, 25, 600, 600}, 3857, 0},
          Case{"finer than needed", {10, 46, second / 20, second / 20, 1200, 1200}, 4326, 0},
          Case{
              "above the ellipsoid", {10, 46, second, second, 600, 600}, 4326, SpatialReference::ellipsoidalHeights}}) {
        SCOPED_TRACE(at.name);
        const SourceBands dem = slope(at.grid, at.code, at.vertical);
        // The area is the middle 0.4 of the grid in each direction. Places lie up to 0.99 of its
        // width from its centre: half a width within the area, and 0.49 in the margin around it.
        const Box2 whole = at.grid.extent(), area = whole.grown(-0.3 * whole.width(), -0.3 * whole.height());
        double cellSize = second / 10 * (at.code == 3857 ? web : 1);
        const TerrainHelper ground(FetchElevationSource(dem, area, cellSize));
        // The call changes cellSize to what it used: the DEM's cells, but none finer than 0.1 arc
        // seconds. The case with cells of a twentieth of a second covers that limit.
        EXPECT_DOUBLE_EQ(cellSize, std::max(at.grid.cellWidth, second / 10 * (at.code == 3857 ? web : 1)));
        // A DEM without a vertical code is expected to be read as heights in system 5773.
        const Projection upwards(SpatialReference::fromCode(at.code, at.vertical ? at.vertical : 5773),
                                 SpatialReference::fromCode(4326, SpatialReference::ellipsoidalHeights));
        for (int i = 0; i < 20000; ++i) {
            const Coord offset{part(random) * area.width(), part(random) * area.height()};
            Coord place{whole.centre().x + offset.x, whole.centre().y + offset.y};
            // The height is taken in the DEM's own units and system first; `apply` then converts
            // place and height together.
            double height = slopeAt(offset, at.grid.cellWidth);
            upwards.apply({&place, 1}, &height);
            ASSERT_NEAR(ground.GetHeight(place), height, 0.01) << place.x << ' ' << place.y;
        }
        // The range covers the area with its margin, 0.8 of the grid, and is lowest in the
        // northwest corner. With 600 cells that corner is 240 cells west and north of the middle,
        // so the height is 400 - (0.3 + 0.2) * 240 = 280.
        EXPECT_NEAR(ground.GetElevationRange().first, 400 - 0.25 * whole.width() / at.grid.cellWidth * 0.8, 2);
    }
}

// Views may be narrower than a cell.
TEST(ElevationSource, ReachesAsFarAsItsArea) {
    // DEM cells finer than the terrain's finest ones, somewhat coarser, and much coarser.
    for (const double cell : {second / 100, second, 30 * second}) {
        const GridGeometry grid{10, 46, cell, cell, 600, 600};
        const SourceBands dem = slope(grid, 4326, SpatialReference::ellipsoidalHeights);
        const Coord middle = grid.extent().centre();
        for (const double size : {0.3, 1.0, 7.0})
            for (const double offset : {0.7, 1.3, 2.0}) {
                SCOPED_TRACE(std::to_string(cell) + " " + std::to_string(size) + " " + std::to_string(offset));
                // `side` counts in the larger of the two cell sizes. The farthest place has to
                // stay in the DEM: with the finest cells a side of 7 is 70 DEM cells, and 2 * 70 +
                // 1 + 1.49 * 70 is about 245, less than the 300 from the middle to the border.
                const double side = size * std::max(cell, second / 10), left = middle.x + offset * side + cell,
                             bottom = middle.y - offset * side;
                double cellSize = second / 10;
                const TerrainHelper ground(
                    FetchElevationSource(dem, {left, bottom, left + side, bottom + side}, cellSize));
                EXPECT_TRUE(ground.extent().holds({left - 0.49 * side, bottom, left + 1.49 * side, bottom + side}));
                // From just inside the margin on one side, through the area, to just inside the
                // margin on the other.
                for (const double x : {-0.49, 0.4, 1.49})
                    for (const double y : {-0.49, 0.6, 1.49}) {
                        const Coord place{left + x * side, bottom + y * side};
                        EXPECT_NEAR(ground.GetHeight(place), slopeAt({place.x - middle.x, place.y - middle.y}, cell),
                                    0.01);
                    }
            }
    }
}

// Cells that are coarser than the DEM's reach beyond it.
TEST(ElevationSource, ReachesThePole) {
    const SourceBands dem = slope({10, 90, second, second, 100, 100}, 4326);
    double cellSize = 3 * second;
    const TerrainHelper ground(FetchElevationSource(dem, dem.shape().grid.extent(), cellSize, 0));
    // This place is 2 arc seconds from the pole, and so within the first of the 3-second cells.
    EXPECT_TRUE(std::isfinite(ground.GetHeight({10 + 50 * second, 90 - 2 * second})));
}

// Stored values in decimetres, with a scale as files have it.
class InDecimetres final : public ColoredSource {
public:
    explicit InDecimetres(std::shared_ptr<const PixelSource> stored) : stored_(std::move(stored)) {}
    std::shared_ptr<const SourceShape> shape() const override { return stored_->shape(); }
    Colors colors(int32_t) const override { return {}; }
    // The second entry describes band 1, the one that the test reads.
    std::vector<Description> descriptions() const override { return {{}, {.scale = 0.1, .offset = 50}}; }

private:
    void readInside(int32_t firstBand, const CellArea& area, std::span<const Plane> planes,
                    Resampling resampling) const override {
        // The stored numbers pass unscaled, so the scale and offset have to be applied by whoever
        // reads the heights.
        stored_->read(firstBand, area, planes, resampling);
    }
    const std::shared_ptr<const PixelSource> stored_;
};

TEST(ElevationSource, HeightsAreThoseThatNumbersStandFor) {
    const GridGeometry grid{10, 46, second, second, 600, 600};
    const auto stored = slope(grid, 4326, SpatialReference::ellipsoidalHeights).source;
    const Coord middle = grid.extent().centre();
    const Box2 area = Box2{middle.x, middle.y, middle.x, middle.y}.grown(10 * second, 10 * second);
    double cellSize = second;
    const TerrainHelper ground(FetchElevationSource({std::make_shared<InDecimetres>(stored), 1, 1}, area, cellSize));
    // The plane is 400 at its middle, and 400 * 0.1 + 50 = 90.
    EXPECT_NEAR(ground.GetHeight(middle), 90, 0.1);
}

TEST(ElevationSource, GoesOnOverTheDateLine) {
    // The grid spans the whole earth with its middle at (0, 0), so slopeAt takes longitude and
    // latitude directly.
    const SourceBands earth = slope({-180, 90, 0.5, 0.5, 720, 360}, 4326, SpatialReference::ellipsoidalHeights);
    // Both areas are the same ground, once from -181 to -179 and once from 179 to 181 degrees.
    for (const double middle : {-180, 180}) {
        double cellSize = 0.1;
        const TerrainHelper ground(FetchElevationSource(earth, {middle - 1, -1, middle + 1, 1}, cellSize));
        // These are centres of DEM cells. The plane jumps at the date line, from 507.75 at 179.75
        // to 292.05 at -179.75, so a column taken from the wrong side would show at once.
        for (const double longitude : {179.25, 179.75, -179.75, -179.25})
            EXPECT_NEAR(ground.GetHeight({longitude, 0.25}), slopeAt({longitude, 0.25}, 0.5), 1e-3) << longitude;
    }
    // This DEM crosses the date line itself, from 176 to 184 degrees, while the area is given a
    // full turn further west.
    const SourceBands part = slope({176, 2, 0.01, 0.01, 800, 400}, 4326, SpatialReference::ellipsoidalHeights);
    double cellSize = 0.01;
    const TerrainHelper ground(FetchElevationSource(part, {-180.5, -0.5, -179.5, 0.5}, cellSize));
    // The sum is finite only if both heights are.
    EXPECT_TRUE(std::isfinite(ground.GetHeight({179.9, 0}) + ground.GetHeight({-179.9, 0})));
}

TEST(ElevationSource, RefusesWhatIsNoDem) {
    const SourceBands dem = slope({10, 46, second, second, 600, 600}, 4326);
    const auto failureFor = [](const SourceBands& dem, const Box2& area) {
        double cellSize = second;
        try {
            FetchElevationSource(dem, area, cellSize);
        } catch (const Failure& failure) {
            return failure.code();
        }
        // Reached if nothing was refused, which then fails the comparisons below.
        return S_OK;
    };
    // Coordinates in metres of a projection other than Web Mercator.
    EXPECT_EQ(failureFor(slope({500000, 5000000, 25, 25, 100, 100}, 32633), {500500, 4998000, 501000, 4999000}),
              E_DEM_REFERENCE);
    // The area is 0.04 degrees wide. A margin of half its size takes it from 10.01 to 9.99, beyond
    // the DEM's border at 10.
    EXPECT_EQ(failureFor(dem, {10.01, 45.9, 10.05, 45.95}), E_DEM_EXTENT) << "too near to the border";
    // An area without width.
    EXPECT_EQ(failureFor(dem, {10.05, 45.9, 10.05, 45.95}), E_INVALIDARG);
    EXPECT_EQ(failureFor(slope({10, 46, second, second, 600, 600}, 4326, 3855), {10.05, 45.9, 10.06, 45.91}), E_FAIL)
        << "its geoid isn't installed";
}

TEST(ElevationSource, CountsHeightsThatAreNone) {
    const GridGeometry grid{10, 46, second, second, 400, 400};
    const auto dem = [&](int32_t every) {  // every n-th cell is not-a-number, though marked as valid
        const SourceBands made = slope(grid, 4326);
        const auto view = static_cast<const MemorySource&>(*made.source).plane(1).as<float>();
        // Steps through the pixels as one sequence. Since 400 is no multiple of 3 or 7, the gaps
        // shift from row to row instead of forming columns.
        for (size_t i = 0; i < view.size(); i += static_cast<size_t>(every)) view.pixels[i] = std::nanf("");
        return made;
    };
    const Box2 area = grid.extent().grown(-0.03, -0.03);
    double cellSize = second;
    // A third of the heights missing is too much, a seventh is accepted. The range must then come
    // from the valid heights alone.
    EXPECT_THROW(FetchElevationSource(dem(3), area, cellSize), TooFewHeights);
    const TerrainHelper ground(FetchElevationSource(dem(7), area, cellSize));
    EXPECT_TRUE(std::isfinite(ground.GetElevationRange().first));

    // Cells around the area and its margin may be empty, although ground would need them at its edge.
    const SourceBands island = slope(grid, 4326);
    const auto view = static_cast<const MemorySource&>(*island.source).plane(1).as<float>();
    // Leaves an island of 4 x 4 cells, columns and rows 100 to 103.
    for (int32_t row = 0; row < grid.rows; ++row)
        for (int32_t column = 0; column < grid.columns; ++column)
            if (column < 100 || column > 103 || row < 100 || row > 103) view.at(column, row) = std::nanf("");
    // The area is the inner 2 x 2 cells. Its margin of half its size is one cell, so area and
    // margin cover just the island.
    const Box2 middle = grid.extentOf({101, 101, 2, 2});
    EXPECT_TRUE(
        std::isfinite(TerrainHelper(FetchElevationSource(island, middle, cellSize)).GetHeight(middle.centre())));
}

TEST(TerrainService, SharesTheGroundOfOneDem) {
    // Taken before the first terrain exists, so that the last comparison shows whether anything is
    // left over.
    const int32_t before = thisModule.liveCount;
    const GridGeometry grid{10, 46, second, second, 600, 600};
    const SourceBands dem = slope(grid, 4326);
    const Box2 area{10.06, 45.90, 10.08, 45.92}, part{10.065, 45.905, 10.075, 45.915};
    const DemIdentity one{.location = "/a/dem.tif", .reference = 4326},
        other{.location = "/b/dem.tif", .reference = 4326};

    std::vector<Terrain> found(8);
    std::vector<std::thread> crew;
    // Eight threads ask at once, each writing to its own element. One of them builds, and the
    // others must get its terrain.
    for (Terrain& terrain : found) crew.emplace_back([&] { terrain = GetTerrainHelper(dem, one, area); });
    for (std::thread& thread : crew) thread.join();
    for (const Terrain& terrain : found) EXPECT_EQ(terrain, found[0]);

    EXPECT_EQ(GetTerrainHelper(dem, one, part), found[0]);
    // The extent includes the margin. The terrain of `other` is new, so without a margin it must
    // cover exactly what was asked for.
    const Box2 extent = found[0]->extent();
    EXPECT_EQ(GetTerrainHelper(dem, other, extent, 0)->extent(), extent) << "read again without a margin";
    EXPECT_NE(GetTerrainHelper(dem, other, area), found[0]) << "another DEM of the same name";
    // The first terrain covers 10.05 to 10.09 degrees, the area with half its width on each side;
    // 10.10 lies outside.
    EXPECT_NE(GetTerrainHelper(dem, one, {10.06, 45.90, 10.10, 45.92}), found[0]) << "reaches beyond";
    // Runs the module's cleaning functions. `found` still holds the first terrain, so the cache
    // can't be deleted yet.
    for (const auto drop : thisModule.keepers)
        if (drop) drop();
    EXPECT_EQ(GetTerrainHelper(dem, one, area), found[0]) << "in use, therefore kept";
    // Now nobody holds a terrain, so the next cleaning empties the cache and deletes it.
    found.clear();
    for (const auto drop : thisModule.keepers)
        if (drop) drop();
    EXPECT_EQ(thisModule.liveCount, before) << "the thread that looks after them has ended, too";
}

TEST(TerrainCache, KeepsWhatWasUsedLast) {
    TerrainCache cache;
    const auto add = [&] {
        // Nothing ever fits, so each call makes a terrain of its own. Its 4 x 4 posts need a
        // single patch.
        return cache.findOrMake([](const TerrainHelper&) { return false; },
                                [] {
                                    return std::make_shared<const TerrainHelper>(ElevationSource{
                                        TerrainPosts({10, 46, second, second, 4, 4}, false), {0, 0}, true, {}});
                                });
    };
    std::vector<Terrain> used;
    std::vector<std::weak_ptr<const TerrainHelper>> all;
    // `used` keeps the terrains in use, while the weak pointers only tell which still exist.
    for (int i = 0; i < 20; ++i) all.push_back(used.emplace_back(add()));
    const auto kept = [&] {
        return std::ranges::count_if(all, [](const auto& terrain) { return !terrain.expired(); });
    };
    const auto now = TerrainCache::Clock::now();
    using std::chrono::seconds;

    // Times are passed in, so the test needn't wait. This sweep sets the last use of all twenty to
    // 1000 seconds.
    cache.sweep(now + seconds(1000));
    EXPECT_EQ(kept(), 20) << "in use";
    used.erase(used.begin(), used.begin() + 17);
    // Of 17 idle terrains one is too many: 16 idle and 3 in use remain.
    cache.sweep(now + seconds(1001));
    EXPECT_EQ(kept(), 19) << "sixteen may wait";
    // 1000 + 180 isn't less than 1180, so the idle ones stay; one second later they go.
    cache.sweep(now + seconds(1180));
    EXPECT_EQ(kept(), 19) << "three minutes long";
    cache.sweep(now + seconds(1181));
    EXPECT_EQ(kept(), 3);
    // Three terrains are still in use, so the cache isn't empty.
    EXPECT_FALSE(cache.release());
    used.clear();
    EXPECT_TRUE(cache.release());
    EXPECT_EQ(kept(), 0);
}

}  // namespace
}  // namespace vexa

/*
 * Checks that cell sizes and rasters are fitted to a grid for references named World_Cube; the
 * expected cell sizes are 20037508.34278924 halved again and again. The first test rounds plain
 * numbers. The second puts a small raster just off a corner of the grid, adjusts it in memory, and
 * expects the same place from a saved copy and from a newly created dataset.
 */
#include <vexa/globe_raster.h>
#include <vexa/raster_dataset.h>

#include "dataset/test_ramps.h"

namespace vexa {
namespace {

// Upper left corner from which the second test counts cells; gridTop is one and a half cells of
// 10018754.17139462 above zero.
constexpr double gridLeft = -20037508.34278924, gridTop = 15028131.257091932;

Ref<ISpatialReference> reference(const std::string& name) {
    return newReference(SpatialReference::fromText(
        "PROJCS[\"" + name +
        "\",GEOGCS[\"WGS 84\",DATUM[\"WGS_1984\",SPHEROID[\"WGS 84\",6378137,298.257223563]],PRIMEM[\"Greenwich\",0],"
        "UNIT[\"degree\",0.0174532925199433]],PROJECTION[\"Equirectangular\"],PARAMETER[\"standard_parallel_1\",0],"
        "PARAMETER[\"central_meridian\",0],PARAMETER[\"false_easting\",0],PARAMETER[\"false_northing\",0],"
        "UNIT[\"metre\",1]]"));
}

class GlobeRasterDef : public RampFolder {};

}  // namespace

TEST_F(GlobeRasterDef, FindsTheNearestLevel) {
    const auto globe = create<IGlobeRasterDef>(classes::GlobeRasterDef);
    // 1.5e7 is 4981246 away from 10018754.17 and 5037508 from 20037508.34, yet the larger one is
    // expected, so nearness goes by ratio (1.50 against 1.34) and not by difference.
    const struct {
        double width, height, expected;
    } cases[] = {{1000, 1200, 1222.9924525628198},
                 {700, 700, 611.4962262814099},
                 {1.5e7, 1.5e7, 20037508.34278924},
                 {1.2e7, 1.3e7, 10018754.17139462}};
    for (auto [width, height, expected] : cases) {
        EXPECT_EQ(globe->SnapCellSize(reference("world_cube").get(), &width, &height), S_OK);
        EXPECT_DOUBLE_EQ(width, expected);
        EXPECT_EQ(width, height);
    }
    double width = 1000, height = 10600614;
    // Upper and lower case don't matter in the name, but one letter more makes it another
    // reference, which is answered with S_FALSE.
    EXPECT_EQ(globe->SnapCellSize(reference("World_Cubes").get(), &width, &height), S_FALSE);
    width = height;
    EXPECT_EQ(globe->SnapCellSize(reference("World_Cube").get(), &width, &height), S_FALSE) << "of an empty raster";
    EXPECT_EQ(width, 10600614);
}

TEST_F(GlobeRasterDef, PutsRastersOnTheGrid) {
    const auto globe = create<IGlobeRasterDef>(classes::GlobeRasterDef);
    const Ref<IRaster> raster = full(make("ramp.tif"));
    EXPECT_EQ(globe->AdjustRaster(raster.get(), nullptr), S_FALSE);

    // 10 x 5 cells of 700 metres, just inside of a cell of the level whose cells are as large as the whole raster.
    const double step = 10018754.17139462 / 1024, left = gridLeft + 3 * step + 100, top = gridTop - 2 * step - 50;
    const auto properties = raster.query<IRasterProps>();
    const Ref<ISpatialReference> system = reference("World_Cube");
    check(properties->put_SpatialReference(system.get()));
    check(properties->put_Extent(newEnvelope({left, top - 3500, left + 7000, top}, system.get()).get()));
    check(properties->put_Width(10));
    check(properties->put_Height(5));
    // Saved before the adjustment, so that the extent checked at the end shows what saving alone
    // does to the place.
    Ref<IRasterDataset> saved;
    check(raster.query<ISaveAs2>()->SaveAsRasterDataset(Bstr("globe.tif"), place.get(), Bstr("TIFF"), nullptr,
                                                        saved.out()));
    EXPECT_EQ(globe->AdjustRaster(raster.get(), nullptr), S_OK);
    Ref<IEnvelope> extent;
    int32_t width = 0, height = 0;
    check(properties->get_Extent(extent.out()));
    check(properties->get_Width(&width));
    check(properties->get_Height(&height));
    const Box2 box = boxOf(extent.get());
    constexpr double cellSize = 611.4962262814099;
    // The raster begins 100 metres right of a grid line and 50 below one. It ends at 100 + 7000 =
    // 7100 and 50 + 3500 = 3550 metres; divided by 611.496 that is 11.6 and 5.8 cells, rounded
    // outwards to 12 and 6.
    EXPECT_EQ(std::pair(width, height), std::pair(12, 6));
    EXPECT_NEAR(box.xMin, left - 100, 1e-6);
    EXPECT_NEAR(box.yMax, top + 50, 1e-6);
    EXPECT_NEAR(box.width(), width * cellSize, 1e-6);
    EXPECT_NEAR(box.height(), height * cellSize, 1e-6);
    check(saved.query<IGeoDataset>()->get_Extent(extent.out()));
    Ref<IRasterDataset> made;
    check(workspace.query<IRasterWorkspace2>()->CreateRasterDataset(Bstr("new.tif"), Bstr("TIFF"),
                                                                    newPoint({left, top - 3500}).get(), 10, 5, 700, 700,
                                                                    1, PT_U8, system.get(), VARIANT_TRUE, made.out()));
    Ref<IEnvelope> area;
    check(made.query<IGeoDataset>()->get_Extent(area.out()));
    EXPECT_NEAR(boxOf(area.get()).xMin, box.xMin, 1e-3);
    EXPECT_NEAR(boxOf(area.get()).yMin, box.yMin, 1e-3);
    const Box2 there = boxOf(extent.get());
    EXPECT_NEAR(there.xMin, box.xMin, 1e-3);
    EXPECT_NEAR(there.yMin, box.yMin, 1e-3);
}

}  // namespace vexa

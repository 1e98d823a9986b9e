// The ground of a DEM in a file, which may change.
#include "dataset/ramp_folder.h"
#include "elevation/terrain_cache.h"
#include "elevation/terrain_service.h"

#include <gtest/gtest.h>

namespace vexa {
namespace {

struct DemFile : RampFolder {};

TEST_F(DemFile, GivesNewGroundOnceItIsRewritten) {
    Ref<IRasterDataset> dem;
    check(workspace.query<IRasterWorkspace2>()->CreateRasterDataset(
        Bstr("dem.tif"), Bstr("TIFF"), newPoint({10, 46}).get(), 40, 40, 0.01, 0.01, 1, PT_F32,
        newReference(SpatialReference::fromCode(4326)).get(), VARIANT_TRUE, dem.out()));
    const auto heightWith = [&](float height) {
        const Ref<IRaster> raster = full(dem);
        const Ref<IPixelBlock> block = newPixelBlock({1, 40, 40, PT_F32});
        const auto heights = planesOf(block.get())[0].as<float>();
        std::fill_n(heights.pixels, heights.size(), height);
        check(raster.query<IRasterEdit>()->Write(newPnt(0, 0).get(), block.get()));
        check(dem.query<IRawBlocks>()->Flush());
        return GetTerrainHelper(raster.get(), {10.1, 46.1, 10.2, 46.2})->GetHeight({10.15, 46.15});
    };
    const double before = heightWith(100);
    EXPECT_NEAR(heightWith(300) - before, 200, 1e-3);
}

}  // namespace
}  // namespace vexa

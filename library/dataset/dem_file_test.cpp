// An elevation raster in a file that may change.
#include "dataset/test_ramps.h"
#include "elevation/terrain_cache.h"
#include "elevation/terrain_service.h"

#include <vexa/pixel_filters.h>

#include <gtest/gtest.h>

namespace vexa {
namespace {

struct DemFile : RampFolder {};

// The test compares two heights at one point and checks only their difference, 300 - 100 = 200, so
// a constant that GetHeight might add to both would cancel out.
TEST_F(DemFile, GivesNewGroundOnceItIsRewritten) {
    Ref<IRasterDataset> dem;
    check(workspace.query<IRasterWorkspace2>()->CreateRasterDataset(
        Bstr("dem.tif"), Bstr("TIFF"), newPoint({10, 46}).get(), 40, 40, 0.01, 0.01, 1, PT_F32,
        newReference(SpatialReference::fromCode(4326)).get(), VARIANT_TRUE, dem.out()));
    // Fills the whole raster with one height and returns what the terrain gives for it. A new
    // raster over the same dataset is made on each call, and the ground is requested after the
    // write and the flush, so ground kept from an earlier call would show up as an unchanged
    // height.
    const auto heightWith = [&](float height) {
        const Ref<IRaster> raster = full(dem);
        const Ref<IPixelBlock> block = newPixelBlock({1, 40, 40, PT_F32});
        const auto heights = planesOf(block.get())[0].as<float>();
        std::fill_n(heights.pixels, heights.size(), height);
        check(raster.query<IRasterEdit>()->Write(newPnt(0, 0).get(), block.get()));
        check(dem.query<IRawBlocks>()->Flush());
        return GetTerrainHelper(raster.get(), {10.1, 46.1, 10.2, 46.2})->GetHeight({10.15, 46.15});
    };
    // The first height needs a statement of its own. Both calls overwrite the same file, and C++
    // doesn't fix which operand of a subtraction is evaluated first.
    const double before = heightWith(100);
    EXPECT_NEAR(heightWith(300) - before, 200, 1e-3);
}

// Cameras that open the same elevation band share its ground. Other bands and filtered heights get their own.
TEST_F(DemFile, SharesTheGroundOfOneBandAsItIs) {
    Ref<IRasterDataset> dem;
    check(workspace.query<IRasterWorkspace2>()->CreateRasterDataset(
        Bstr("two.tif"), Bstr("TIFF"), newPoint({10, 46}).get(), 40, 40, 0.01, 0.01, 2, PT_F32,
        newReference(SpatialReference::fromCode(4326)).get(), VARIANT_TRUE, dem.out()));
    const Ref<IPixelBlock> block = newPixelBlock({2, 40, 40, PT_F32});
    // Band 0 becomes 100 everywhere and band 1 becomes 600, which gives the rise of 500 expected
    // below.
    for (const int band : {0, 1}) {
        const auto heights = planesOf(block.get())[static_cast<size_t>(band)].as<float>();
        std::fill_n(heights.pixels, heights.size(), 100.0f + 500 * static_cast<float>(band));
    }
    check(full(dem).query<IRasterEdit>()->Write(newPnt(0, 0).get(), block.get()));
    check(dem.query<IRawBlocks>()->Flush());

    const Box2 area{10.1, 46.1, 10.2, 46.2};
    // Builds a new raster around one band of the file, so rasters of the same band are separate
    // objects and sharing can't rest on the raster's identity.
    const auto rasterOf = [&](int32_t band) {
        Ref<IRasterBand> one;
        const auto raster = create<IRaster>(classes::Raster);
        check(open("two.tif").query<IRasterBandCollection>()->Item(band, one.out()));
        check(raster.query<IRasterBandCollection>()->AppendBand(one.get()));
        return raster;
    };
    const Ref<IRaster> first = rasterOf(0), again = rasterOf(0), second = rasterOf(1), filtered = rasterOf(0);
    const Terrain ground = GetTerrainHelper(first.get(), area);
    EXPECT_EQ(GetTerrainHelper(again.get(), area), ground);
    const auto risesBy = [&](const Ref<IRaster>& raster) {
        return GetTerrainHelper(raster.get(), area)->GetHeight({10.15, 46.15}) - ground->GetHeight({10.15, 46.15});
    };
    EXPECT_NEAR(risesBy(second), 500, 1e-3);
    // The same raster gets a second filter after its ground was already requested, so ground made
    // with a bias of 70 must not be returned for 90. The mean of equal heights is that height,
    // which leaves the bias as the whole rise.
    for (const double more : {70, 90}) {
        const auto filter = create<IStockConvolutionFilter>(classes::RasterConvolutionFilter);
        check(filter->put_KernelType(SmoothMean));
        check(filter.query<IRasterConvolutionFilter>()->put_Bias(more));
        check(filtered.query<IPixelOperation>()->putref_PixelFilter(filter.query<IPixelFilter>().get()));
        EXPECT_NEAR(risesBy(filtered), more, 1e-3);
    }
    EXPECT_TRUE(Matches(*ground, first.get(), area));
    EXPECT_FALSE(Matches(*ground, filtered.get(), area));
}

}  // namespace
}  // namespace vexa

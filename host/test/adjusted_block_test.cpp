// Adjusts a mosaic dataset as a host does, with the engine that comes with the library.
#include <vexa/image_registration.h>
#include <vexa/xform.h>

#include "registration/base/test_photos.h"

#include <gtest/gtest.h>

#include <filesystem>

namespace vexa {
namespace {

// The greatest distance in metres between places on the ground and where the images show them.
double worstMiss(const Ref<IFeatureClass>& catalog) {
    // The greatest miss counts, not the mean, so one badly placed image is enough to fail the
    // test.
    double worst = 0;
    for (int image = 0; image < TestBlock::images; ++image) {
        if (image == TestBlock::elsewhere) continue;  // this image has another map
        Ref<IRasterDataset> dataset;
        Ref<IGeodataXform> xform;
        // Rows of the catalog are asked for from 1, while the block counts its images from 0.
        check(catalog.query<IRasterCatalog>()->GetRasterDataset(image + 1, dataset.out()));
        check(dataset.query<IGeoDataset2>()->get_GeodataXform(xform.out()));
        for (const TestBlock::Point& point : TestBlock::points(20))
            for (const auto& [seenBy, pixel] : point.seenBy) {
                if (seenBy != image) continue;
                // Rows count downwards but y grows upwards, so row 120 becomes y = -120. z gives
                // the known height of the point, so that only the miss in x and y is left to
                // measure.
                WKSPointZ place{pixel.column, -pixel.row, point.ground[2]};
                check(xform.query<IGeodataXform2>()->Transform3D(TransformForward, 1, &place));
                worst = std::max(worst, std::hypot(place.x - point.ground[0], place.y - point.ground[1]));
            }
    }
    return worst;
}

TEST(AdjustedBlock, LiesOnTheGround) {
    check(LoadServer(RASTER_LIBRARY));
    const std::string folder = testing::TempDir() + "adjusted_block";
    // A run that broke off may have left its folder behind.
    std::filesystem::remove_all(folder);
    std::filesystem::create_directories(folder);
    const Ref<IMosaicDataset> city = writeTestCatalog(folder, TestBlock::images, displacedCamera);
    Ref<IFeatureClass> catalog;
    Ref<IWorkspace> workspace;
    Ref<ITable> points, solution, solved;
    check(city->get_Catalog(catalog.out()));
    check(catalog.query<IDataset>()->get_Workspace(workspace.out()));
    const auto registration = create<IImageOperation>(classes::ImageRegistration);
    const auto map = newReference(testMap());
    check(registration->CreateTiePointTable(workspace.get(), Bstr("Points"), map.get(), nullptr, points.out()));
    check(registration->CreateSolutionTable(workspace.get(), Bstr("Solution"), map.get(), nullptr, solution.out()));
    check(registration->CreateSolutionPointTable(workspace.get(), Bstr("Solved"), map.get(), nullptr, solved.out()));
    writeTestPoints(points.get(), 100);

    // Shows that the images start out misplaced. Without this, the limit after the adjustment
    // could hold without any adjusting.
    EXPECT_GT(worstMiss(catalog), 3);
    // Reads the tie points and gets two tables to fill, solution and solved. The solution table is
    // what both calls of ApplyAdjustment below work from.
    check(registration->ComputeBlockAdjustment(city.get(), nullptr, points.get(), nullptr, nullptr, Bstr("Frame"),
                                               nullptr, solution.get(), solved.get(), nullptr, nullptr, nullptr));
    check(registration->ApplyAdjustment(city.get(), nullptr, 3, solution.get(), nullptr, nullptr, -9999, nullptr,
                                        nullptr, nullptr));
    EXPECT_LT(worstMiss(catalog), 0.4);  // two cells
    // The same call with 2 in place of 3 must take the adjustment back: the misses rise above 3
    // metres again.
    check(registration->ApplyAdjustment(city.get(), nullptr, 2, solution.get(), nullptr, nullptr, -9999, nullptr,
                                        nullptr, nullptr));
    EXPECT_GT(worstMiss(catalog), 3);
    std::filesystem::remove_all(folder);
}

}  // namespace
}  // namespace vexa

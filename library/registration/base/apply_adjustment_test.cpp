/*
 * Runs adjustments on a small catalog in a test folder and checks where a fixed pixel then lies on
 * the map. After each adjustment the dataset is saved and the image is fetched from the catalog
 * again, so the checks cover what was stored and not just objects in memory. Places are compared
 * with the very first one, which shows whether adjustments replace one another or add up. Further
 * tests give the image different ground, or compose transforms directly without a catalog.
 */
#include "registration/base/apply_adjustment.h"

#include <vexa/satellite.h>

#include "platform/com/attach.h"
#include "platform/raster_store/test_folder.h"
#include "registration/base/catalog_images.h"
#include "registration/base/compose_adjustment.h"
#include "registration/base/test_photos.h"
#include "xform/through.h"
#include "xform/transform_chain.h"

namespace vexa {
namespace {

const Attached attached;

class ApplyAdjustmentTest : public TestFolder {
protected:
    // The place where the catalog shows the ground below the middle pixel of the first image.
    static Coord middleOf(const Ref<IMosaicDataset>& city) {
        // 319.5 is the middle of 0 to 639, and 239.5 that of 0 to 479.
        std::vector<WKSPointZ> middle{{319.5, 239.5, TestBlock::level}};
        CatalogImages(city.get())[0].view().toMap(middle);
        return {middle[0].x, middle[0].y};
    }
    static Ref<IGeodataXform> shift(double x, double y) {
        const auto moved = create<IPolynomialXform>(classes::PolynomialXform);
        // A polynomial of order 1 has three coefficients for each axis, so three points that
        // aren't on one line settle it exactly.
        const std::vector<Coord> from{{0, 0}, {100, 0}, {0, 100}};
        std::vector<Coord> to = from;
        for (Coord& p : to) {
            p.x += x;
            p.y += y;
        }
        const auto points = [](const std::vector<Coord>& all) {
            return newGeometry(Shape{.kind = ShapeKind::multipoint, .points = all}).query<IPointCollection>();
        };
        check(moved->DefineFromControlPoints(points(from).get(), points(to).get(), 1));
        // The name marks the shift as an adjustment, as it does for the adjusted camera in a later
        // test.
        check(moved.query<IGeodataXformInfo>()->put_Name(Bstr(adjustmentName)));
        check(moved->putref_SpatialReference(newReference(testMap()).get()));
        return moved;
    }
};

TEST_F(ApplyAdjustmentTest, MovesImagesOfCatalogsAndBack) {
    const auto city = writeTestCatalog(path(""), 1);
    const Coord start = middleOf(city);
    // Each call builds on what the calls before it saved, and returns the distance from the first
    // place, rounded to hundredths.
    const auto apply = [&](const ApplyOptions& terms) {
        const auto item = CatalogImages(city.get())[0].dataset();
        EXPECT_TRUE(applyAdjustment(item.get(), terms));
        check(item.query<IMemberDatasets>()->Save());
        const Coord now = middleOf(city);
        return Coord{std::round((now.x - start.x) * 100) / 100, std::round((now.y - start.y) * 100) / 100};
    };
    using enum ApplyOptions::Mode;
    const auto moved = testCamera(0);
    check(
        moved->putref_SensorPosition(newPoint({TestBlock::cameraOf(0).centre[0] + 3, TestBlock::cameraOf(0).centre[1]},
                                              TestBlock::cameraOf(0).centre[2])
                                         .get()));
    check(moved->put_FocalLength(0));  // 0 stands for a value that wasn't adjusted
    // The ground that one pixel covers is the camera's height above it divided by the focal length
    // in pixels: 500 above with a focal length of 1000 would give 0.5.
    const double pixel = (TestBlock::cameraOf(0).centre[2] - TestBlock::level) / TestBlock::focalLength;

    EXPECT_EQ(apply({.xform = moved}), (Coord{3, 0}));
    // The same camera again gives 3 and not 6, as it replaces the first.
    EXPECT_EQ(apply({.xform = moved}), (Coord{3, 0}));
    // Before the sensor a shift counts in pixels, so 10 of them add 10 * pixel on the ground to
    // the camera's 3.
    const Coord before = apply({.xform = shift(10, 0), .mode = beforeSensor});
    EXPECT_NEAR(before.x, 3 + 10 * pixel, 0.1);
    EXPECT_EQ(apply({.xform = moved}), (Coord{3, 0}));  // the old correction before the camera is gone
    EXPECT_EQ(apply({.xform = shift(0, 7), .mode = atEnd}), (Coord{3, 7}));
    // The last correction counts: 8 and not 7 + 8, while the camera's 3 remains.
    EXPECT_EQ(apply({.xform = shift(0, 8), .mode = atEnd}), (Coord{3, 8}));
    EXPECT_EQ(apply({.mode = reset}), (Coord{0, 0}));
    // The camera's 3 is missing now, which shows that the reset dropped the camera along with the
    // correction.
    EXPECT_EQ(apply({.xform = shift(0, 7), .mode = atEnd}), (Coord{0, 7}));
    EXPECT_EQ(apply({.mode = reset}), (Coord{0, 0}));
    check(moved->put_FocalLength(5 * TestBlock::focalLength));  // this focal length replaces the image's own
    EXPECT_EQ(apply({.xform = moved, .mode = replace}), (Coord{3, 0}));
    // This reset names a transform, so the image keeps the camera's place instead of returning to
    // 0.
    EXPECT_EQ(apply({.xform = moved, .mode = reset}), (Coord{3, 0}));
    EXPECT_TRUE(imagePathOf(CatalogImages(city.get())[0].dataset().get()).ends_with("/frame1.tif"));

    // A plain file has no function in front of it whose arguments could change.
    const auto file = create<IRasterDataset>(classes::RasterDataset);
    check(file->OpenFromFile(Bstr(path("frame1.tif"))));
    EXPECT_FALSE(applyAdjustment(file.get(), {.xform = moved}));
}

TEST_F(ApplyAdjustmentTest, GivesImagesTheirGround) {
    const auto city = writeTestCatalog(path(""), 1);
    // Writes 40 by 40 cells of 20 units, thus 800 by 800, with 310 in the left 20 columns and 320
    // in the right ones. The step makes it visible when heights come from the wrong half.
    const auto writeGround = [&](const char* name, double away, const SpatialReference& map = testMap()) {
        RasterWriter writer(
            path(name), formatNamed("TIFF"),
            {.columns = 40,
             .rows = 40,
             .type = PT_F32,
             .transform = transformOf({TestBlock::east - 400 + away, TestBlock::north + 400, 20, 20, 40, 40}),
             .reference = map});
        const OwnedPlane pixels(40, 40, PT_F32);
        const Plane plane = pixels.plane();
        for (int i = 0; i < 1600; ++i) static_cast<float*>(plane.pixels)[i] = i % 40 < 20 ? 310 : 320;
        plane.mask.setAll();
        writer.write(0, 0, {&plane, 1});
        writer.finish();
    };
    writeGround("ground.tif", 0);
    const auto ground = create<IRasterDataset>(classes::RasterDataset);
    check(ground->OpenFromFile(Bstr(path("ground.tif"))));
    const auto heightAfter = [&](const ApplyOptions& terms) {
        const auto item = CatalogImages(city.get())[0].dataset();
        EXPECT_TRUE(applyAdjustment(item.get(), terms));
        check(item.query<IMemberDatasets>()->Save());
        const SensorView view = CatalogImages(city.get())[0].view();
        // The point comes without a height, so the view has to supply the ground, and z then tells
        // which height it used.
        std::vector<WKSPointZ> middle{{319.5, 239.5, noHeight}};
        view.toMap(middle);
        double lowest = 0;
        check(view.model().query<ISensorXform2>()->get_MinimumZ(&lowest));
        return std::pair(std::round(100 * middle[0].z) / 100, std::round(100 * lowest) / 100);
    };
    EXPECT_EQ(heightAfter({.elevation = ground}), std::pair(310.0, 310.0));
    // A correction from heights above the sea isn't for other surfaces, such as one between the block's own points.
    const auto aboveSea = create<IRasterDataset>(classes::RasterDataset);
    writeGround("sea.tif", 0, testMap().withVertical(3855));
    check(aboveSea->OpenFromFile(Bstr(path("sea.tif"))));
    // Heights above the sea have to be raised to the ellipsoid, by about 47 here. The tolerance of
    // 3 allows for a rough value.
    EXPECT_NEAR(heightAfter({.elevation = aboveSea}).first, 310 + 47, 3);
    EXPECT_EQ(heightAfter({.elevation = ground}), std::pair(310.0, 310.0));
    // The offset lowers both the ground and its lower limit: 310 - 5 = 305.
    EXPECT_EQ(heightAfter({.elevation = ground, .zOffset = -5}), std::pair(305.0, 305.0));
    const auto elsewhere = create<IRasterDataset>(classes::RasterDataset);
    // 9000 is far more than the 800 that the raster spans, so it can't lie below the image.
    writeGround("elsewhere.tif", 9000);
    check(elsewhere->OpenFromFile(Bstr(path("elsewhere.tif"))));
    // The image lies on a level plane, as the raster doesn't cover it.
    EXPECT_EQ(heightAfter({.elevation = elsewhere}).first, 305);
    // The original level returns without the offset of -5, so the reset undoes that as well.
    EXPECT_EQ(heightAfter({.mode = ApplyOptions::reset}).first, TestBlock::level);
}

// A chain has exactly one model, although an adjusted model has the name of an adjustment, too.
TEST_F(ApplyAdjustmentTest, KeepsOneModel) {
    const auto stepsOf = [](const Ref<IGeodataXform>& xform) { return TransformChain::of(xform.get()).steps; };
    const auto camera = testCamera(0);
    check(camera.query<IGeodataXformInfo>()->put_Name(Bstr(adjustmentName)));
    const auto rational = create<IGeodataXform>(classes::RPCXform);
    using enum AdjustmentPlace;
    // Each pair holds the new model and the one that it replaces: both changes of kind, and a
    // camera for a camera.
    for (const auto& [adjusted, before] :
         {std::pair<Ref<IGeodataXform>, Ref<IGeodataXform>>(camera, rational), {rational, camera}, {camera, camera}}) {
        Ref<IGeodataXform> own = composeAdjustment(before.get(), shift(1, 0).get(), beforeSensor);
        EXPECT_EQ(stepsOf(own).size(), 2u);
        own = composeAdjustment(own.get(), adjusted.get(), beforeSensor);
        // The new model takes the place of the old one and of the correction before it, so two
        // steps become one.
        EXPECT_EQ(stepsOf(own).size(), 1u);
        // The second round has to replace the corrections of the first. If they piled up, there
        // would be five steps instead of three.
        for (int time = 0; time < 2; ++time) {
            own = composeAdjustment(own.get(), shift(2, 0).get(), beforeSensor);
            own = composeAdjustment(own.get(), shift(3, 0).get(), atEnd);
            ASSERT_EQ(stepsOf(own).size(), 3u);
            // The model stays in the middle, between the correction before it and the one at the
            // end.
            EXPECT_EQ(!!stepsOf(own)[1].query<IFrameXform>(), adjusted == camera);
        }
    }
}

// In the next zone north differs by 3.5 degrees, and so does the direction of a correction.
TEST_F(ApplyAdjustmentTest, BringsCorrectionsIntoTheMap) {
    const Ref<IGeodataXform> north = shift(0, 100);
    const Box2 here{TestBlock::east, TestBlock::north, TestBlock::east + 500, TestBlock::north + 500};
    const Projection way(testMap(), SpatialReference::fromCode(32632));
    // The area is given in the other zone's coordinates, and the correction for it has to work in
    // these as well.
    const Ref<IGeodataXform> there =
        correctionFor(north.query<IPolynomialXform>().get(),
                      newEnvelope(projected(here, way), newReference(way.target()).get()).get());
    const Coord place{TestBlock::east + 100, TestBlock::north + 300};
    std::array<Coord, 1> moved{way.apply(place)};
    moveThrough(*there, TransformForward, moved);
    // Shifting first and projecting afterwards has to agree with projecting first and correcting
    // there. A shift of 100 that wasn't turned would miss by about 100 * sin(3.5 degrees), some 6
    // units, far above the tolerance.
    const Coord expected = way.apply(Coord{place.x, place.y + 100});
    EXPECT_NEAR(moved[0].x, expected.x, 1e-3);
    EXPECT_NEAR(moved[0].y, expected.y, 1e-3);
}

}  // namespace
}  // namespace vexa

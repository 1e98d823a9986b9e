/*
 * Checks the catalog's images and the helpers around them against a synthetic block of photos
 * whose cameras and ground points are known exactly. The catalog tests write their images into a
 * test folder and compare what is read back with the block's own numbers. The others build small
 * tables in memory, or a surface from a few points, to test mask areas, point surfaces, point
 * records and imported orientations. Expected values come from the geometry of the block or from
 * simple boxes, so a change to the test block can shift them.
 */
#include "registration/base/catalog_images.h"

#include "platform/com/attach.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_store/test_folder.h"
#include "platform/tables/objects.h"
#include "registration/base/mask_areas.h"
#include "registration/base/orientation_table.h"
#include "registration/base/point_surface.h"
#include "registration/base/registration_tables.h"
#include "registration/base/stereo_angle.h"
#include "registration/base/test_photos.h"

namespace vexa {
namespace {

// Built before the first test runs and kept until the program ends, so that what it sets up holds
// for all tests here.
const Attached attached;

class CatalogImagesTest : public TestFolder {};

TEST_F(CatalogImagesTest, TellHowTheyWereTaken) {
    const auto city = writeTestCatalog(path(""));
    const CatalogImages images(city.get(), nullptr, CatalogImages::byName);
    ASSERT_EQ(images.size(), size_t{TestBlock::images});
    EXPECT_EQ(images[1].name, "frame2");  // not frame10
    const std::vector<TestBlock::Point> points = TestBlock::points(20);
    for (int i = 0; i < TestBlock::images; ++i) {
        SCOPED_TRACE(i);
        // Ids start at 1 and the block's cameras at 0. Looking images up by id keeps the pairing
        // right whatever the order by name.
        const CatalogImage& image = *images.find(i + 1);
        const SensorView view = image.view();
        const TestBlock::Camera camera = TestBlock::cameraOf(i);
        EXPECT_EQ(view.columns(), TestBlock::columns);
        EXPECT_EQ(view.rows(), TestBlock::rows);
        EXPECT_NEAR(view.pixelSize().x, 5, 1e-9);
        const auto pose = view.pose();
        ASSERT_TRUE(pose);
        // The last image is in another reference.
        const bool isElsewhere = i == TestBlock::elsewhere;
        for (size_t k = 0; k < 3; ++k) EXPECT_NEAR(pose->centre[k], camera.centre[k], isElsewhere ? 0.01 : 1e-6);
        for (size_t k = 0; k < 9; ++k) EXPECT_NEAR(pose->rotation[k], camera.rotation[k], isElsewhere ? 1e-4 : 1e-9);
        EXPECT_NEAR(pose->angles().omega, camera.omega, isElsewhere ? 0.01 : 1e-9);
        // Angles a whole turn apart are the same direction: 181 and -179 differ by 360, of which
        // the remainder is 0.
        EXPECT_NEAR(std::remainder(pose->angles().kappa - camera.kappa, 360), 0, isElsewhere ? 0.01 : 1e-9);
        EXPECT_TRUE(containsPoint(image.footprint, {camera.centre[0], camera.centre[1]}));

        for (const TestBlock::Point& point : points)
            for (const auto& [seenBy, pixel] : point.seenBy) {
                // A point lists all images that see it; only its pixel in the current image can be
                // compared with this view.
                if (seenBy != i) continue;
                // The same array goes to pixels and back to the map, so the checks at the end test
                // the round trip and not only one direction.
                std::vector<WKSPointZ> place{{point.ground[0], point.ground[1], point.ground[2]}};
                view.toPixels(place);
                EXPECT_NEAR(place[0].x, pixel.column, isElsewhere ? 0.5 : 1e-6);
                EXPECT_NEAR(place[0].y, pixel.row, isElsewhere ? 0.5 : 1e-6);
                std::array<WKSPointZ, 1> plain{{{point.ground[0], point.ground[1], point.ground[2]}}};
                view.camera()->toImage(plain);
                EXPECT_NEAR(plain[0].x, pixel.column, isElsewhere ? 0.5 : 1e-6);
                // The camera's own image coordinates have y pointing up, while the view counts
                // rows downwards, hence the sign.
                EXPECT_NEAR(-plain[0].y, pixel.row, isElsewhere ? 0.5 : 1e-6);
                view.toMap(place);
                EXPECT_NEAR(place[0].x, point.ground[0], 1e-3);
                EXPECT_NEAR(place[0].y, point.ground[1], 1e-3);
                // The height has to be exactly equal, as neither direction may touch it; toMap()
                // needs it to find the place on the ground.
                EXPECT_EQ(place[0].z, point.ground[2]);
            }
    }
}

TEST_F(CatalogImagesTest, AreSetAsideAndMakeStereoPairs) {
    const auto city = writeTestCatalog(path(""), 3);
    const CatalogImages all(city.get());
    // Neighbours fly 32 m apart and 140 m high.
    const Coord between{(TestBlock::cameraOf(0).centre[0] + TestBlock::cameraOf(1).centre[0]) / 2,
                        (TestBlock::cameraOf(0).centre[1] + TestBlock::cameraOf(1).centre[1]) / 2};
    const auto angle = stereoAngle(all[0].view(), all[1].view(), between);
    ASSERT_TRUE(angle);
    // A base of 32 m seen from 140 m gives atan(32 / 140), about 12.9 degrees.
    EXPECT_NEAR(*angle, std::atan(32.0 / 140) * 180 / std::numbers::pi, 1.5);
    constexpr double foot = 0.3048;  // cameras may count everything in feet, whatever the catalog's map
    const SpatialReference feet = SpatialReference::fromText("+proj=utm +zone=33 +datum=WGS84 +units=ft +type=crs");
    // Describes the same camera in feet: position, ground height and reference change together, so
    // the angle has to stay the same. The map is chosen separately, to mix a camera in feet with a
    // catalog in metres.
    const auto inFeet = [&](int image, const SpatialReference& map) {
        const Ref<IFrameXform5> camera = testCamera(image);
        const TestBlock::Camera own = TestBlock::cameraOf(image);
        check(camera->putref_SensorPosition(
            newPoint({own.centre[0] / foot, own.centre[1] / foot}, own.centre[2] / foot).get()));
        check(camera->put_AverageZ(TestBlock::level / foot));
        check(camera->putref_SpatialReference(newReference(feet).get()));
        return SensorView(camera.get(), map);
    };
    EXPECT_NEAR(*stereoAngle(inFeet(0, feet), inFeet(1, feet), {between.x / foot, between.y / foot}), *angle, 0.1);
    // Here only the cameras count in feet. The point stays in the units of the test map, so it
    // isn't divided as above.
    EXPECT_NEAR(*stereoAngle(inFeet(0, testMap()), inFeet(1, testMap()), between), *angle, 0.1);
    const auto fromNearby = [&](int image) {  // 5 m above the ground
        const Ref<IFrameXform5> camera = testCamera(image);
        // The ground is put 5 m below the camera instead of 140 m, which widens the angle to
        // atan(32 / 5), about 81 degrees.
        check(camera->put_AverageZ(TestBlock::cameraOf(image).centre[2] - 5));
        return SensorView(camera.get(), testMap());
    };
    // A missing angle counts as 0 and fails the comparison, instead of reading an empty optional.
    EXPECT_NEAR(stereoAngle(fromNearby(0), fromNearby(1), between).value_or(0),
                std::atan(32.0 / 5) * 180 / std::numbers::pi, 1.5);
    EXPECT_TRUE(hasStereoPair(all, {}, nullptr));
    // Neighbours reach only about 13 degrees, so a minimum of 40 leaves no pair.
    EXPECT_FALSE(hasStereoPair(all, {.minimumAngle = 40}, nullptr));
    EXPECT_FALSE(hasStereoPair(all, {.minimumOverlap = 0.9}, nullptr));

    // No image has the id 99. It is left out of the report and doesn't keep image 2 from being set
    // aside.
    EXPECT_EQ(all.setAside({2, 99}), std::vector<std::string>{"2\tframe2"});
    EXPECT_EQ(CatalogImages(city.get(), newQueryFilter("Category = 1 AND MaxPS > 0").get()).size(), 2u);
    // The catalog is read anew because `all` still holds the old values. The field is found
    // although its case differs from that of the column.
    EXPECT_EQ(numberOf(CatalogImages(city.get()).find(2)->value("category")), 5);
}

TEST(MaskAreas, TellWhereImagesCount) {
    Database base = Database::inMemory();
    Table mask = base.createTable("Mask", {.fields = {{"Mask", FieldType::integer}}, .shape = ShapeKind::polygon});
    // Two boxes of kind 2 lie side by side and cover x from 0 to 8. The box of kind 1 covers the
    // lower half, y from 0 to 5, across both and beyond.
    for (const auto& [kind, box] : {std::pair(2, Box2{0, 0, 4, 10}), {2, {4, 0, 8, 10}}, {1, {0, 0, 10, 5}}})
        mask.insert({.values = {int64_t{kind}}, .shape = polygonOf(box)});
    const MaskAreas areas = MaskAreas::of(newTable(mask).get(), nullptr, {});
    // Of the box from x 2 to 10, kind 2 keeps x 2 to 8, and kind 1 takes away everything below y
    // 5. That leaves 6 by 5, or 30.
    EXPECT_EQ(areaOf(areas.clip(polygonOf({2, 0, 10, 10}))), 30);
    // This box only touches the edge of kind 2 at x 8, which leaves nothing. The default mask
    // below restricts nothing and keeps all 2 by 10.
    EXPECT_TRUE(areas.clip(polygonOf({8, 0, 10, 10})).isEmpty());
    EXPECT_EQ(areaOf(MaskAreas().clip(polygonOf({8, 0, 10, 10}))), 20);
}

TEST(PointSurface, ReachesTheCornersOfTheImage) {
    std::vector<WKSPointZ> points{{100, -100, 50}, {500, -400, 70}, {550, -60, 60}};
    // Triangles only cover the area between their points. The added corners stretch the surface
    // over the whole image, which the check of the mask at the end depends on.
    const auto corners = cornersLike(points, TestBlock::columns, TestBlock::rows);
    points.insert(points.end(), corners.begin(), corners.end());
    const auto surface = pointSurface(points, TestBlock::columns, TestBlock::rows, SurfaceTriangles);
    const SourceBands pixels = pixelsOf(surface.get());
    const GridGeometry grid = pixels.shape().grid;
    EXPECT_EQ(grid.columns, 512);
    EXPECT_EQ(grid.rows, 384);
    const OwnedPlane read(512, 384, PT_F32);
    const Plane plane = read.plane();
    pixels.read({0, 0, 512, 384}, {&plane, 1});
    // The first corner gets the height of the point closest to it, 50, and the opposite one that
    // of the second point, 70.
    EXPECT_NEAR(plane.as<float>().at(0, 0), 50, 0.1);
    EXPECT_NEAR(plane.as<float>().at(511, 383), 70, 0.1);
    EXPECT_TRUE(plane.mask.allValid());
}

TEST(Records, StayTogetherOrNotAtAll) {
    const Ref<IFeatureWorkspace> workspace = newWorkspace(Database::inMemory());
    const auto table = newTestTable(RegistrationTable::tiePoints, "Points", workspace);
    writeTestPoints(table.get(), 10);
    PointTable points(table.get(), {"V1", "V2"});
    const std::vector<TestBlock::Point> truth = TestBlock::points();
    // Points are numbered from 1 without gaps, so the next id is their count plus one, and point
    // 10 is truth[9].
    EXPECT_EQ(nextPointID(points.table()), static_cast<int32_t>(truth.size()) + 1);
    const auto seen = points.allRecords(ofPoint(10));
    // A point has one record for the ground, which comes first, and one for each image that sees
    // it.
    ASSERT_EQ(seen.size(), truth[9].seenBy.size() + 1);
    EXPECT_TRUE(seen[0].isGround());
    // V2 points up while rows count down, so the stored value is the negative row.
    EXPECT_EQ(seen[1].v2, -truth[9].seenBy[0].pixel.row);
    EXPECT_EQ(seen[1].place.z, truth[9].ground[2]);
    EXPECT_TRUE(std::isnan(seen[1].score) && !seen[1].feature);

    {
        // The block ends without commit(), so the inserted point has to vanish. The count of point
        // 99999 further down confirms it.
        const TableChange lost(points);
        points.insert({.image = 1, .point = 99999});
    }
    auto rows = points.search(ofPoint(10));
    PointRow row;
    ASSERT_TRUE(rows.nextRecord(row));
    TableChange kept(points);
    row.status = 0;
    // NaN stands for a missing number and is stored as NULL, which the query on V1 below relies
    // on.
    row.v1 = NAN;
    points.update(rows.id(), row);
    kept.commit();
    EXPECT_EQ(points.table().count(ofPoint(99999)), 0);
    EXPECT_EQ(points.table().count({.where = "Status = 0 AND V1 IS NULL"}), 1);
    // The table of points lacks the Omega column that is asked for, and this has to fail on
    // construction, not at the first read.
    EXPECT_THROW(OrientationTable(table.get(), {"Omega"}), Failure);

    // Imported angles may arrive as text, ids included: "3" has to become the key 3 and "0.5" a
    // number.
    Table imported = Database::inMemory().createTable(
        "Angles", {.fields = {{"ImageID", FieldType::text}, {"Omega", FieldType::text}, {"Kappa", FieldType::text}}});
    imported.insert({.values = {"3", "0.5", ""}});
    const auto angles = orientationsOf(newTable(imported).get());
    EXPECT_EQ(angles.at(3).omega, 0.5);
    EXPECT_TRUE(std::isnan(angles.at(3).kappa));
}

}  // namespace
}  // namespace vexa

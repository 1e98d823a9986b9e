#include "registration/base/catalog_images.h"

#include "platform/com/attach.h"
#include "platform/raster_store/test_folder.h"
#include "platform/tables/objects.h"
#include "registration/base/orientation_table.h"
#include "registration/base/registration_tables.h"
#include "registration/base/test_photos.h"

namespace vexa {
namespace {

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
        const CatalogImage& image = *images.find(i + 1);
        const SensorView view = image.view();
        const TestBlock::Camera camera = TestBlock::cameraOf(i);
        EXPECT_EQ(view.columns(), TestBlock::columns);
        EXPECT_EQ(view.rows(), TestBlock::rows);
        EXPECT_NEAR(view.pixelSize().x, 5, 1e-9);
        const auto pose = view.pose();
        ASSERT_TRUE(pose);
        // The last one stands in another reference.
        const bool isElsewhere = i == TestBlock::elsewhere;
        for (size_t k = 0; k < 3; ++k) EXPECT_NEAR(pose->centre[k], camera.centre[k], isElsewhere ? 0.01 : 1e-6);
        for (size_t k = 0; k < 9; ++k) EXPECT_NEAR(pose->rotation[k], camera.rotation[k], isElsewhere ? 1e-4 : 1e-9);
        EXPECT_NEAR(pose->angles().omega, camera.omega, isElsewhere ? 0.01 : 1e-9);
        EXPECT_NEAR(std::remainder(pose->angles().kappa - camera.kappa, 360), 0, isElsewhere ? 0.01 : 1e-9);
        EXPECT_TRUE(containsPoint(image.footprint, {camera.centre[0], camera.centre[1]}));

        for (const TestBlock::Point& point : points)
            for (const auto& [seenBy, pixel] : point.seenBy) {
                if (seenBy != i) continue;
                std::vector<WKSPointZ> place{{point.ground[0], point.ground[1], point.ground[2]}};
                view.toPixels(place);
                EXPECT_NEAR(place[0].x, pixel.column, isElsewhere ? 0.5 : 1e-6);
                EXPECT_NEAR(place[0].y, pixel.row, isElsewhere ? 0.5 : 1e-6);
                view.toMap(place);
                EXPECT_NEAR(place[0].x, point.ground[0], 1e-3);
                EXPECT_NEAR(place[0].y, point.ground[1], 1e-3);
                EXPECT_EQ(place[0].z, point.ground[2]);
            }
    }
}

TEST(Records, StayTogetherOrNotAtAll) {
    const Ref<IFeatureWorkspace> workspace = newWorkspace(Database::inMemory());
    const auto table =
        createRegistrationTable(RegistrationTable::tiePoints, workspace.get(), "Points", newReference(testMap()).get());
    writeTestPoints(table.get(), 10);
    PointTable points(table.get(), {"V1", "V2"});
    const std::vector<TestBlock::Point> truth = TestBlock::points();
    EXPECT_EQ(nextPointID(points.table()), static_cast<int32_t>(truth.size()) + 1);
    const auto seen = points.all(ofPoint(10));
    ASSERT_EQ(seen.size(), truth[9].seenBy.size() + 1);
    EXPECT_TRUE(seen[0].isGround());
    EXPECT_EQ(seen[1].v2, -truth[9].seenBy[0].pixel.row);
    EXPECT_EQ(seen[1].place.z, truth[9].ground[2]);
    EXPECT_TRUE(std::isnan(seen[1].score) && !seen[1].feature);

    {
        const TableChange lost(points);
        points.insert({.image = 1, .point = 99999});
    }
    auto rows = points.search(ofPoint(10));
    PointRow row;
    ASSERT_TRUE(rows.next(row));
    TableChange kept(points);
    row.status = 0, row.v1 = NAN;
    points.update(rows.id(), row);
    kept.commit();
    EXPECT_EQ(points.table().count(ofPoint(99999)), 0);
    EXPECT_EQ(points.table().count({.where = "Status = 0 AND V1 IS NULL"}), 1);
    EXPECT_THROW(OrientationTable(table.get(), {"Omega"}), Failure);
}

}  // namespace
}  // namespace vexa

#include "registration/orientation/operations.h"

#include "platform/com/attach.h"
#include "platform/raster_store/test_folder.h"
#include "platform/tables/objects.h"
#include "registration/base/catalog_images.h"
#include "registration/base/orientation_table.h"
#include "registration/base/registration_tables.h"
#include "registration/base/test_photos.h"

#include <random>

namespace vexa {
namespace {

const Attached attached;

class Orientation : public TestFolder {
protected:
    const Job job{JobSettings(), newPropertySet(), nullptr};
    const Ref<IFeatureWorkspace> workspace = newWorkspace(Database::inMemory());
    Ref<ITable> tableOf(RegistrationTable kind, const char* name) {
        return createRegistrationTable(kind, workspace.get(), name, newReference(testMap()).get());
    }
};

TEST_F(Orientation, ComesOfTiePointsAlone) {
    const auto city = writeTestCatalog(path(""));
    const auto points = tableOf(RegistrationTable::tiePoints, "Points"),
               orientations = tableOf(RegistrationTable::orientation, "Orientations");
    writeTestPoints(points.get(), 50);

    // Images are turned against the flight by how their cameras were mounted: here a strip goes north, and x leads to the east.
    findStripsAndKappa(job, city.get(), nullptr, points.get(), orientations.get());
    auto rows = orientationsOf(orientations.get());
    ASSERT_EQ(rows.size(), TestBlock::images + 1u);
    for (int i = 0; i < TestBlock::images; ++i) {
        EXPECT_EQ(rows[i + 1].strip, i / TestBlock::frames + 1);
        EXPECT_NEAR(std::remainder(rows[i + 1].kappa - TestBlock::cameraOf(i).kappa, 360), 0, 15) << i;
    }
    EXPECT_EQ(numberOf(CatalogImages(city.get()).find(9)->value("StripID")), 2);

    for (const int32_t mode : {withPlaces, fittedToPlaces}) {
        EXPECT_EQ(estimateOrientation(job, city.get(), mode, nullptr, points.get(), orientations.get()), S_OK);
        rows = orientationsOf(orientations.get());
        for (int i = 0; i < TestBlock::images; ++i) {
            const TestBlock::Camera camera = TestBlock::cameraOf(i);
            const OrientationRow& found = rows[i + 1];
            EXPECT_NEAR(found.omega, camera.omega, 0.1) << i;
            EXPECT_NEAR(found.phi, camera.phi, 0.1) << i;
            EXPECT_NEAR(std::remainder(found.kappa - camera.kappa, 360), 0, 0.1) << i;
            EXPECT_NEAR(found.centre.z, camera.centre[2], 0.2) << i;
        }
    }
    checkOrientation(job, city.get(), nullptr);

    EXPECT_EQ(
        estimateOrientation(job, city.get(), 2, newQueryFilter("OBJECTID < 4").get(), points.get(), orientations.get()),
        S_FALSE);

    EXPECT_EQ(calibrateCameras(job, city.get(), 0, nullptr, points.get(), orientations.get()), S_OK);
    rows = orientationsOf(orientations.get());
    EXPECT_NEAR(rows[3].focalLength, TestBlock::focalLength * 5, 10);
    EXPECT_NEAR(rows[3].distortion[0] * std::pow(rows[3].focalLength, 2), 0, 1e-3);
    EXPECT_EQ(rows[3].camera, "Test 3.5mm");
}

TEST_F(Orientation, FindsWrongPoints) {
    const auto city = writeTestCatalog(path(""), 8);
    const auto points = tableOf(RegistrationTable::tiePoints, "Points");
    writeTestPoints(points.get(), 50);
    PointTable table(points.get());
    std::mt19937 random(3);
    PointRow row;
    TableChange all(table);
    for (auto rows = table.search({.where = "ImageID > 0"}); rows.next(row);) {
        row.feature = 0;
        row.v1 += random() / 4294967296.0 - 0.5, row.v2 += random() / 4294967296.0 - 0.5;
        if (row.point % 10 == 0 && row.image == 4) row.v2 += 8, row.v1 -= 5;
        table.update(rows.id(), row);
    }
    all.commit();
    EXPECT_EQ(detectBlunders(job, city.get(), nullptr, points.get()), S_OK);
    int lost = 0, found = 0, wrong = 0;
    for (auto rows = table.search(ofImage(4)); rows.next(row);) {
        const bool isWrong = row.point % 10 == 0 && row.type == tiePoint && row.rays > 2;
        wrong += isWrong, found += isWrong && row.status == 0;
        lost += row.point % 10 != 0 && row.status == 0;
        EXPECT_TRUE(row.type == tiePoint || row.status == 1);
    }
    EXPECT_GT(wrong, 5);
    EXPECT_EQ(found, wrong);
    EXPECT_EQ(lost, 0);
}

}  // namespace
}  // namespace vexa

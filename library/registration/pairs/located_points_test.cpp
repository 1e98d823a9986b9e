#include "platform/com/attach.h"
#include "platform/com/object.h"
#include "platform/raster_store/test_folder.h"
#include "platform/tables/objects.h"
#include "registration/base/registration_tables.h"
#include "registration/base/test_photos.h"
#include "registration/pairs/operations.h"

#include <map>

namespace vexa {
namespace {

const Attached attached;

class LocatedPoints : public TestFolder {};

// Measured once, found in all other images that see it, and kept as it was measured.
TEST_F(LocatedPoints, ControlPointsAreFoundInAllOtherImages) {
    const auto city = writeTestCatalog(path(""), 14);
    Ref<IFeatureClass> catalog;
    check(city->get_Catalog(catalog.out()));
    const auto table = createRegistrationTable(RegistrationTable::tiePoints, newWorkspace(Database::inMemory()).get(),
                                               "Points", newReference(testMap()).get());
    const auto sets = create<IGCPSets>(classes::GCPSets);
    std::string json = "[";
    std::vector<TestBlock::Point> chosen;
    for (const TestBlock::Point& point : TestBlock::points(10)) {
        size_t seen = 0;
        for (const auto& one : point.seenBy)
            seen += one.image < 14 && one.pixel.column > 100 && one.pixel.column < 540 && one.pixel.row > 100 &&
                    one.pixel.row < 380;
        if (seen < 4 || point.seenBy[0].image > 13) continue;
        chosen.push_back(point);
        const auto& [image, pixel] = point.seenBy[0];
        json += std::string(chosen.size() > 1 ? "," : "") + R"({"pointID":)" + std::to_string(chosen.size()) +
                R"(,"x":)" + numberText(point.ground[0]) + R"(,"y":)" + numberText(point.ground[1]) + R"(,"z":)" +
                numberText(point.ground[2]) + R"(,"spatialReference":{"code":32633},"imagePoints":[{"imageID":)" +
                std::to_string(image + 1) + R"(,"u":)" + numberText(pixel.column) + R"(,"v":)" +
                numberText(-pixel.row) + "}]}";
        if (chosen.size() == 5) break;
    }
    ASSERT_EQ(chosen.size(), 5u);
    check(sets->FromJSON(Bstr(json + "]")));
    const Job job({.threads = 4}, newPropertySet(), nullptr);
    locateAllTiePoints(job, catalog.get(), nullptr, sets.get(), table.get());

    std::map<int32_t, std::vector<PointRow>> found;
    for (const PointRow& row : PointTable(table.get()).all()) found[row.point].push_back(row);
    ASSERT_EQ(found.size(), 5u);
    for (const auto& [id, rows] : found) {
        const TestBlock::Point& truth = chosen[static_cast<size_t>(id - 1)];
        EXPECT_GE(rows.size(), 5u) << id;  // the ground, and four images
        for (const PointRow& row : rows) {
            SCOPED_TRACE(std::to_string(id) + " in image " + std::to_string(row.image));
            EXPECT_LT(std::hypot(row.place.x - truth.ground[0], row.place.y - truth.ground[1]), 0.06);
            if (row.isGround()) continue;
            const TestBlock::Pixel pixel = TestBlock::pixelOf(TestBlock::cameraOf(row.image - 1), truth.ground);
            EXPECT_LT(std::hypot(row.v1 - pixel.column, -row.v2 - pixel.row), 0.3) << row.score;
        }
    }

    // Loaded and saved again, each takes its own place in the table; a second point there gets an id of its own.
    const size_t count = PointTable(table.get()).all().size();
    const auto loaded = create<IGCPSets>(classes::GCPSets);
    check(loaded->LoadFromTable(table.get(), newQueryFilter("PointID < 3").get()));
    Ref<IGCPSet> first;
    check(loaded->get_Element(0, first.out()));
    check(loaded->Add(first.get()));
    check(loaded->SaveToTable(table.get()));
    const auto ground = PointTable(table.get()).all({.where = "ImageID = 0", .orderBy = "PointID"});
    ASSERT_EQ(ground.size(), 6u);
    EXPECT_EQ(ground[5].point, 6);
    EXPECT_EQ(ground[5].place.x, ground[0].place.x);
    EXPECT_EQ(PointTable(table.get()).all().size(), count + static_cast<size_t>(ground[0].rays));
}

}  // namespace
}  // namespace vexa

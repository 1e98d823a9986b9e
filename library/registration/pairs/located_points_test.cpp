/*
 * Checks the search for measured points from end to end against a made-up block of photos with
 * known cameras: the true ground point, projected by its camera, tells where a mark has to be
 * found. Points go as JSON into point sets, locateAllTiePoints searches them in a catalog and
 * fills a table, and PointTable reads the rows back. The block counts images from 0 and rows
 * downwards, JSON and tables count images from 1 and v upwards, hence the recurring image + 1 and
 * -row. Rows with image 0 hold the ground. Further tests cover photos with wrong orientations,
 * places in degrees and units of height.
 */
#include "matching/feature_stream.h"
#include "platform/com/attach.h"
#include "platform/raster_store/test_folder.h"
#include "platform/tables/objects.h"
#include "registration/base/catalog_images.h"
#include "registration/base/registration_tables.h"
#include "registration/base/test_photos.h"
#include "registration/pairs/located_points.h"
#include "registration/pairs/measured_points.h"
#include "registration/pairs/operations.h"
#include "registration/tie_points/stored_features.h"

#include <cstring>
#include <map>
#include <random>

namespace vexa {
namespace {

const Attached attached;

class LocatedPoints : public TestFolder {};

// Points are measured in one image, found in all others that see them, and kept as they were measured.
TEST_F(LocatedPoints, ControlPointsAreFoundInAllOtherImages) {
    const auto city = writeTestCatalog(path(""), 14);
    Ref<IFeatureClass> catalog;
    check(city->get_Catalog(catalog.out()));
    const auto table = newTestTable(RegistrationTable::tiePoints);
    const auto sets = create<IGCPSets>(classes::GCPSets);
    std::string json = "[";
    std::vector<TestBlock::Point> chosen;
    for (const TestBlock::Point& point : TestBlock::points(10)) {
        // Counts sights at columns between 100 and 540 and rows between 100 and 380, so that the
        // point has surroundings to compare. Images from 14 on are in the block but not in the
        // catalog.
        size_t seen = 0;
        for (const auto& one : point.seenBy)
            seen += one.image < 14 && one.pixel.column > 100 && one.pixel.column < 540 && one.pixel.row > 100 &&
                    one.pixel.row < 380;
        if (seen < 4 || point.seenBy[0].image > 13) continue;
        chosen.push_back(point);
        // Only this first sight is handed over; the others have to be found. Column 320, row 200
        // in image 0 becomes imageID 1, u 320, v -200. The pointID is the index in `chosen` plus
        // 1, which the check of the results reverses.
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
    for (const PointRow& row : PointTable(table.get()).allRecords()) found[row.point].push_back(row);
    ASSERT_EQ(found.size(), 5u);
    for (const auto& [id, rows] : found) {
        const TestBlock::Point& truth = chosen[static_cast<size_t>(id - 1)];
        EXPECT_GE(rows.size(), 5u) << id;  // the ground, and four images
        for (const PointRow& row : rows) {
            SCOPED_TRACE(std::to_string(id) + " in image " + std::to_string(row.image));
            // Applies to ground rows and image rows alike, as both carry a place on the map.
            // Pixels are compared for image rows only.
            EXPECT_LT(std::hypot(row.place.x - truth.ground[0], row.place.y - truth.ground[1]), 0.06);
            if (row.isGround()) continue;
            const TestBlock::Pixel pixel = TestBlock::pixelOf(TestBlock::cameraOf(row.image - 1), truth.ground);
            EXPECT_LT(std::hypot(row.v1 - pixel.column, -row.v2 - pixel.row), 0.3) << row.score;
        }
    }

    // The same point is searched by itself, and as commands do it.
    const CatalogImages images(catalog.get());
    std::vector<Ref<IUnknown>> datasets;
    std::vector<int32_t> ids;
    const TestBlock::Point& sought = chosen[0];
    for (const auto& one : sought.seenBy)
        if (one.image < 14) ids.push_back(one.image + 1), datasets.emplace_back(images.find(ids.back())->dataset());
    const WKSPointZ place{sought.ground[0], sought.ground[1], sought.ground[2]};
    const auto anchor = newPoint({place.x, place.y}, place.z, newReference(testMap()).get());
    const auto missOf = [&](int32_t image, double u, double v) {
        const TestBlock::Pixel pixel = TestBlock::pixelOf(TestBlock::cameraOf(image - 1), sought.ground);
        return std::hypot(u - pixel.column, -v - pixel.row);
    };
    const auto tiePoints = objectsOf<ITiePoint3>(locateTiePoints(job, datasets, ids, anchor.get()).get());
    EXPECT_GE(tiePoints.size(), 4u);
    for (const auto& one : tiePoints) {
        int32_t image = 0;
        double u = 0, v = 0;
        check(one->get_ImageID(&image));
        check(one->QueryImageCoords(&u, &v));
        EXPECT_LT(missOf(image, u, v), 0.3);
    }
    const Pattern pattern = patternOf(LocatingImage(ids[0], datasets[0].get(), testMap()), place);
    // The command takes a pattern as whole numbers: width, height, then four pixels packed into
    // each number. 159 * 159 = 25281 pixels need (25281 + 3) / 4 = 6321 numbers after the first
    // two. The copy makes one byte of each pixel.
    std::vector<int32_t> numbers{Pattern::side, Pattern::side};
    numbers.resize(2 + (pattern.pixels.pixels.size() + 3) / 4);
    std::ranges::copy(pattern.pixels.pixels, reinterpret_cast<uint8_t*>(numbers.data() + 2));
    const auto records =
        objectsOf<ILongArray>(locateAnchorPoint(job, datasets, ids, numbers, anchor.get(), nullptr).get());
    EXPECT_GE(records.size(), 4u);
    for (const auto& record : records) {
        const std::vector<int32_t> values = valuesOf(record.get());
        ASSERT_EQ(values.size(), 50u);
        double at[2];
        // Number 0 of a record is the image, and numbers 6 to 9 hold u and v as two doubles. They
        // are copied because an array of 32-bit numbers needn't be aligned for doubles.
        std::memcpy(at, values.data() + 6, sizeof at);
        EXPECT_LT(missOf(values[0], at[0], at[1]), 0.3);
    }
    // The front still says 159 by 159, but 1000 numbers can't hold that many pixels, so the
    // command has to refuse them.
    numbers.resize(1000);
    EXPECT_THROW(locateAnchorPoint(job, datasets, ids, numbers, anchor.get(), nullptr), Failure);

    const auto chips = exportImageChips(job, catalog.get(), nullptr, sets.get(), path("chips"), 31);
    // Each chip returns four numbers: point, image, u and v. Five points in at least four images
    // make 5 * 4 * 4 = 80.
    ASSERT_GE(chips.size(), 5 * 4 * 4u);  // all images that show a point, found or not
    for (size_t i = 0; i < chips.size(); i += 4) {
        const TestBlock::Place& ground = chosen[static_cast<size_t>(chips[i]) - 1].ground;
        const TestBlock::Pixel pixel =
            TestBlock::pixelOf(TestBlock::cameraOf(static_cast<int>(chips[i + 1]) - 1), ground);
        EXPECT_LT(std::hypot(chips[i + 2] - pixel.column, -chips[i + 3] - pixel.row), 0.01);
    }
    // The name ends with the chip's top row and left column. A chip of 31 pixels starts 15 before
    // its middle, so row 200 and column 320 give 185 and 305. Near the upper or left edge the
    // start is held at 0.
    EXPECT_EQ(std::filesystem::exists(path("chips/img_1_" + numberText(chips[1]) + "_" +
                                           numberText(std::max(std::round(-chips[3]) - 15, 0.0)) + "_" +
                                           numberText(std::max(std::round(chips[2]) - 15, 0.0)) + ".jpg")),
              true);

    // Points that are loaded and saved again replace themselves in the table. A second point at the same place gets its
    // own id.
    const size_t count = PointTable(table.get()).allRecords().size();
    const auto loaded = create<IGCPSets>(classes::GCPSets);
    check(loaded->LoadFromTable(table.get(), newQueryFilter("PointID < 3").get()));
    Ref<IGCPSet> first;
    check(loaded->get_Element(0, first.out()));
    // A row that is counted downwards lies outside of the image.
    Ref<IArray> photos;
    check(first->get_ImagePoints(photos.out()));
    const auto photo = objectsOf<ITiePoint3>(photos.get()).at(0);
    double u = 0, v = 0;
    check(photo->QueryImageCoords(&u, &v));
    // The photo belongs to a point of `loaded`, so the change shows in the search below and has to
    // be undone before that set is saved.
    check(photo->PutImageCoords(u, -v));
    EXPECT_THROW(locateAllTiePoints(job, catalog.get(), nullptr, loaded.get(), nullptr), Failure);
    check(photo->PutImageCoords(u, v));
    // The set now holds point 1 twice, and point 2. Saving replaces the rows of both, and the
    // second copy of point 1 gets the next number, 6.
    check(loaded->Add(first.get()));
    check(loaded->SaveToTable(table.get()));
    const auto ground = PointTable(table.get()).allRecords({.where = "ImageID = 0", .orderBy = "PointID"});
    ASSERT_EQ(ground.size(), 6u);
    EXPECT_EQ(ground[5].point, 6);
    EXPECT_EQ(ground[5].place.x, ground[0].place.x);
    // The table grows by the second copy alone. `rays` of a ground row is expected to count all
    // rows of its point, the ground included.
    EXPECT_EQ(PointTable(table.get()).allRecords().size(), count + static_cast<size_t>(ground[0].rays));

    // A point that is out of use replaces itself, too, however often it is saved.
    const auto unused = create<IGCPSets>(classes::GCPSets);
    check(first->put_GCPType(0));
    check(unused->Add(first.get()));
    for (int time = 0; time < 3; ++time) check(unused->SaveToTable(table.get()));
    EXPECT_EQ(PointTable(table.get()).allRecords({.where = "ImageID = 0"}).size(), 6u);

    // Image 1 sees four points, image 2 one of them, and that twice.
    const Ref<IWorkspace> memory = newWorkspace(Database::inMemory()).query<IWorkspace>();
    const auto shared = createRegistrationTable(RegistrationTable::tiePoints, memory.get(), "Shared", nullptr);
    PointTable points(shared.get());
    // Image 3 has only point 9, which no other image sees. The pair with image 0 is a ground row
    // and mustn't count as an image.
    for (const auto& [image, point] : {std::pair(1, 1), {1, 2}, {1, 3}, {1, 4}, {2, 4}, {2, 4}, {3, 9}, {0, 1}})
        points.insert({.image = image, .point = point});
    // Reads one direction of the result: the entry for `b` in the set of `a`, or -1 if there is
    // none. The parameters stay in the job's property set between calls, so each call names its
    // method again.
    const auto likeness = [&](const char* method, const char* source, const Ref<ITable>& from, int a, int b) {
        setProperty(job.parameters.get(), "Method", method);
        setProperty(job.parameters.get(), source, Variant(from));
        const auto all = computeAllImageSimilarity(job, catalog.get(), nullptr);
        const auto own = property(all.get(), std::to_string(a)).object<IPropertySet>();
        return property(own.get(), std::to_string(b), -1.0);
    };
    // Common points are divided by those of the image named first: 1 of 4 for image 1, and 1 of 1
    // for image 2, whose double row counts once.
    EXPECT_EQ(likeness("tiepoints", "TiePoints", shared, 1, 2), 0.25);
    EXPECT_EQ(likeness("tiepoints", "TiePoints", shared, 2, 1), 1);
    EXPECT_EQ(likeness("tiepoints", "TiePoints", shared, 3, 1), -1);

    // Two images have the same features in a quarter of each, a third one has others.
    const auto native = createRegistrationTable(RegistrationTable::nativeFeatures, memory.get(), "Native", nullptr);
    Records<NativeFeatureRow> rows(native.get());
    for (const int32_t image : {1, 2, 3}) {
        FeatureSet set{siftCorrelator, {}, 128, {}};
        // Images 1 and 2 draw from the same seed and so get equal descriptors. Image 3 has another
        // seed, and nothing should match there.
        std::mt19937 random(static_cast<uint32_t>(image < 3 ? 1 : 3));
        for (int32_t i = 0; i < 36; ++i) {
            // Six by six features lie at 0 to 50 in both directions. In an image of 100 by 100
            // they span 50 * 50 of 10000, the 0.25 expected below.
            set.features.push_back({i, i % 6 * 10.0, i / 6 * 10.0, 0, 1});
            for (int k = 0; k < 128; ++k) set.descriptors.push_back(static_cast<uint8_t>(random() % 100));
        }
        rows.insert({image, 100, 100, 36, WriteFeaturePoints(set)});
    }
    EXPECT_NEAR(likeness("BrutalForceMatching", "NativeFeaturePoints", native, 1, 2), 0.25, 1e-9);
    EXPECT_EQ(likeness("BrutalForceMatching", "NativeFeaturePoints", native, 1, 3), -1);
}

// Shifts a camera by its number, up to 30 along x and 10 against y, and turns one in four by 90.
// Image 5 gets (30, -10) and the turn, as 5 % 4 is 1; image 0 stays where it is.
Ref<IFrameXform5> farOffCamera(int image) {
    return movedCamera(image, {15.0 * (image % 3), -10.0 * (image % 2)}, {0, 0, image % 4 == 1 ? 90.0 : 0});
}

// Before an adjustment, photos may lie far from their places and be turned. Tie points tell where to search; without
// them, few marks are found, but none at a wrong place.
TEST_F(LocatedPoints, MarksAreFoundInPhotosThatAreFarOff) {
    const auto city = writeTestCatalog(path(""), 14, farOffCamera);
    Ref<IFeatureClass> catalog;
    check(city->get_Catalog(catalog.out()));
    for (const bool hasTies : {true, false}) {
        const auto table = newTestTable(RegistrationTable::tiePoints);
        if (hasTies) writeTestPoints(table.get());
        std::vector<TestBlock::Point> marks;
        std::string json;
        size_t visibleCount = 0;
        for (const TestBlock::Point& point : TestBlock::points(17)) {
            std::vector<TestBlock::Observation> sights;
            for (const auto& one : point.seenBy)
                if (one.image < 14 && one.pixel.column > 60 && one.pixel.column < 580 && one.pixel.row > 60 &&
                    one.pixel.row < 420)
                    sights.push_back(one);
            // Three sights leave at least two to be found besides the measured one.
            if (sights.size() < 3) continue;
            marks.push_back(point);
            visibleCount += sights.size();
            // The heights count from elsewhere.
            json += std::string(json.empty() ? "[" : ",") + R"({"pointID":)" + std::to_string(marks.size()) +
                    R"(,"x":)" + numberText(point.ground[0]) + R"(,"y":)" + numberText(point.ground[1]) + R"(,"z":)" +
                    numberText(point.ground[2] - 50) +
                    R"(,"spatialReference":{"code":32633},"imagePoints":[{"imageID":)" +
                    std::to_string(sights[0].image + 1) + R"(,"u":)" + numberText(sights[0].pixel.column) + R"(,"v":)" +
                    numberText(-sights[0].pixel.row) + "}]}";
        }
        const auto sets = create<IGCPSets>(classes::GCPSets);
        check(sets->FromJSON(Bstr(json + "]")));
        locateAllTiePoints(Job({.threads = 4}, newPropertySet(), nullptr), catalog.get(), nullptr, sets.get(),
                           table.get());
        size_t foundCount = 0;
        const PointTable points(table.get());
        // Sorted by number, the ground rows line up with `marks`. The number itself is read from
        // the row, as marks needn't count from 1 in a table that already holds ties.
        const auto ground = points.allRecords({.where = "ImageID = 0", .orderBy = "PointID"});
        ASSERT_EQ(ground.size(), marks.size());
        for (size_t i = 0; i < marks.size(); ++i)
            for (const PointRow& row : points.allRecords(ofPoint(ground[i].point))) {
                if (row.isGround()) continue;
                const TestBlock::Pixel pixel = TestBlock::pixelOf(TestBlock::cameraOf(row.image - 1), marks[i].ground);
                EXPECT_LT(std::hypot(row.v1 - pixel.column, -row.v2 - pixel.row), 1)
                    << i << " in image " << row.image << (hasTies ? " with ties" : "");
                ++foundCount;
            }
        // How many are found is checked only with ties, at nine tenths of the sights. Without
        // them, the loop above still holds whatever was found to one pixel.
        if (hasTies) {
            EXPECT_GE(foundCount, visibleCount * 9 / 10);
        }
    }
}

// In such tiles a place in degrees may look like a pixel: both grow to the right and down from zero.
TEST_F(LocatedPoints, PointsOfMapTilesInDegreesStayWhereTheyWereMeasured) {
    const SpatialReference degrees = SpatialReference::fromCode(4326);
    const OwnedPlane picture(100, 100, PT_U8);
    // The tile spans 20 to 20.01 and -30 to -30.01 degrees. Taken as u and v, these numbers would
    // be a pixel inside of its 100 by 100.
    writeTestMap(path("map.tif"),
                 {.left = 20, .top = -30, .cellWidth = 1e-4, .cellHeight = 1e-4, .columns = 100, .rows = 100},
                 picture.plane(), degrees);
    const auto city = catalogOfPhotos(path("City.qmd"), {path("map.tif")}, degrees);
    Ref<IFeatureClass> catalog;
    check(city->get_Catalog(catalog.out()));
    const auto table = createRegistrationTable(RegistrationTable::tiePoints, newWorkspace(Database::inMemory()).get(),
                                               "Points", newReference(degrees).get());
    const auto sets = create<IGCPSets>(classes::GCPSets);
    check(sets->FromJSON(Bstr(R"([{"pointID":1,"x":20.007,"y":-30.0059,"z":0,"spatialReference":{"code":4326},)"
                              R"("imagePoints":[{"imageID":1,"u":70,"v":-60}]}])")));
    const Job job({}, newPropertySet(), nullptr);
    locateAllTiePoints(job, catalog.get(), nullptr, sets.get(), table.get());
    const auto loaded = create<IGCPSets>(classes::GCPSets);
    check(loaded->LoadFromTable(table.get(), nullptr));
    // The points have been through the table, and their image coordinates are degrees now.
    // Converted once more as a pixel, 20.00705 would end up near 20.00205.
    locateAllTiePoints(job, catalog.get(), nullptr, loaded.get(), table.get());
    const std::vector<PointRow> rows = PointTable(table.get()).allRecords({.where = "ImageID = 1"});
    ASSERT_FALSE(rows.empty());
    for (const PointRow& row : rows) {
        // Column 70 has its centre at 20 + 70.5 * 0.0001, and row 60 at -30 - 60.5 * 0.0001. The
        // measured pixel counts here, not the given ground at 20.007 and -30.0059.
        EXPECT_NEAR(row.v1, 20.00705, 1e-9);
        EXPECT_NEAR(row.v2, -30.00605, 1e-9);
    }
}

// Surveys may have heights in feet, in another unit than places. Points from a table of images have the images' unit
// already.
TEST_F(LocatedPoints, HeightsCountInTheUnitOfTheSurvey) {
    constexpr double foot = 0.3048;
    const SpatialReference feet = SpatialReference::fromText("+proj=utm +zone=33 +datum=WGS84 +units=ft +type=crs");
    // `height` is what 100 in the survey has to become. The result is in metres even if the map is
    // in feet: 100 feet give 30.48. Only points from a table of images keep their 100.
    const struct {
        SpatialReference survey, map;
        bool isFromTable;
        double height;
    } cases[]{{feet, testMap(), false, 100 * foot},
              {feet, feet, false, 100 * foot},
              {feet, feet, true, 100},
              {testMap(), testMap(), false, 100},
              {SpatialReference::fromCode(32633, 8228), testMap(), false, 100 * foot},  // NAVD88 in feet
              {SpatialReference::fromCode(32633, 8228), SpatialReference::fromCode(32633, 8228), false, 100 * foot},
              {SpatialReference::fromCode(32633, 5703), SpatialReference::fromCode(32633, 8228), false, 100},
              {SpatialReference::fromCode(32633, 8228), SpatialReference::fromCode(32633, 8228), true, 100}};
    for (const auto& one : cases) {
        const auto point = create<IGCPSet>(classes::GCPSet);
        check(point->putref_GCP(newPoint({1e6, 1e7}, 100, newReference(one.survey).get()).get()));
        // Here a reference for the image points is what tells a point from a table of images from
        // a surveyed one.
        if (one.isFromTable) check(point->putref_ImagePointSpatialReference(newReference(one.map).get()));
        EXPECT_NEAR(measuredGround(point.get(), one.map, 1).z, one.height, 1e-6) << &one - cases;
    }

    const OwnedPlane picture(50, 50, PT_U8);
    writeTestMap(path("map.tif"), {.left = 1e6, .top = 1e7, .columns = 50, .rows = 50}, picture.plane(), feet);
    // The map in feet comes before the photo, so the unit can't simply be taken from the first
    // image.
    const auto city =
        catalogOfPhotos(path("City.qmd"), {path("map.tif"), writeTestPhotos(path(""), 1).at(0)}, testMap());
    EXPECT_EQ(heightUnitOf(CatalogImages(city.get())), 1) << "maps tell nothing of heights";
}

}  // namespace
}  // namespace vexa

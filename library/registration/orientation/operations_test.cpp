/*
 * Runs the orientation operations on a small synthetic block of photos and compares the results
 * with the cameras and the terrain from which the block was made. Photos and catalogs go into the
 * test folder, tables into a database in memory, and the operations write into both. Within a
 * test, later checks build on what earlier ones left in the tables, so their order matters. This
 * is strongest in the first test, where the picture coordinates are turned and then bent in place,
 * and all orientations that follow are estimated from the bent ones.
 */
#include "registration/orientation/operations.h"

#include "platform/com/attach.h"
#include "platform/com/object.h"
#include "platform/raster_store/test_folder.h"
#include "platform/tables/objects.h"
#include "registration/base/apply_adjustment.h"
#include "registration/base/catalog_images.h"
#include "registration/base/orientation_table.h"
#include "registration/base/registration_tables.h"
#include "registration/base/test_photos.h"
#include "registration/orientation/free_network.h"

#include <random>

namespace vexa {
namespace {

const Attached attached;

class Orientation : public TestFolder {
protected:
    // The property set starts empty and is shared by all copies of the job, so a test may still
    // set parameters although the job is const. The null at the end means that nothing can cancel
    // the work.
    const Job job{JobSettings(), newPropertySet(), nullptr};
    // Each test gets its own fixture and thus its own database, so the tests can use the same
    // table names without meeting each other's rows.
    const Ref<IFeatureWorkspace> workspace = newWorkspace(Database::inMemory());
    Ref<ITable> tableOf(RegistrationTable kind, const char* name) { return newTestTable(kind, name, workspace); }
};

// The part of an orientation row that shows the strips: the number of the strip and the line drawn
// for the image.
struct Arrow {
    int32_t image = 0, strip = 0;
    Shape shape;
    void fields(auto& a) { a("ImageID", image), a("StripID", strip), a("Shape", shape); }
};

TEST_F(Orientation, ComesOfTiePointsAlone) {
    // The points are written without regard to these changes, and the angles expected below are
    // those of TestBlock for all strips. So the turned rotation, the mirrored film and the
    // polarity must cancel out; with one of them missing, the flipped strips would contradict the
    // points.
    const CameraOfImage cameraOf = [](int image) {  // the film of every other strip is seen from the other side
        const auto camera = testCamera(image);
        if (image / TestBlock::frames == 1) return camera;
        Rotation rotation{};
        Ref<IGeodataXform> interior;
        check(camera->QueryExteriorOrientation(rotation.data()));
        rotation = lookingForward(rotation);
        check(camera->get_InteriorOrientation(interior.out()));
        // The interior orientation has a polynomial for each direction. A mirror in one alone
        // would leave two polynomials that no longer undo each other.
        for (const auto direction : {TransformForward, TransformReverse})
            check(interior.query<IPolynomialXform>()->Scale(direction, 1, -1));
        check(camera->put_Polarity(1));
        check(camera->put_ExteriorOrientation(Variant(std::vector<double>(rotation.begin(), rotation.end()))));
        return camera;
    };
    const std::vector<std::string> photos = writeTestPhotos(path(""), TestBlock::images, cameraOf);
    const auto city = catalogOfPhotos(path("City.qmd"), photos, testMap());
    const auto points = tableOf(RegistrationTable::tiePoints, "Points"),
               orientations = tableOf(RegistrationTable::orientation, "Orientations");
    writeTestPoints(points.get(), 50);

    // Cameras may be mounted in four directions: their pictures rotate, and kappa shows it.
    std::map<int32_t, OrientationRow> rows;
    // Each round turns the points further by a quarter, as the table keeps the result of the round
    // before. After the fourth they are back where they began, which the lens test below needs.
    for (const int quarter : {1, 2, 3, 4}) {
        PointTable table(points.get());
        TableChange all(table);
        PointRow row;
        for (auto seen = table.search({.where = "ImageID > 0"}); seen.nextRecord(row);) {
            // The exchange puts the negated old v1 into v2 and returns the old v2, so (3, 1)
            // becomes (1, -3), then (-3, -1), (-1, 3) and (3, 1) again.
            row.v1 = std::exchange(row.v2, -row.v1);
            table.update(seen.id(), row);
        }
        all.commit();
        findStripsAndKappa(job, city.get(), nullptr, points.get(), orientations.get());
        rows = orientationsOf(orientations.get());
        // One row more than there are images: the extra one doesn't belong to an image, which is
        // why the arrows below are read with "ImageID > 0".
        ASSERT_EQ(rows.size(), TestBlock::images + 1u);
        for (int i = 0; i < TestBlock::images; ++i) {
            EXPECT_EQ(rows[i + 1].strip, i / TestBlock::frames + 1);
            // The remainder brings the difference into -180 to 180, so that 359 degrees count as
            // -1. Kappa is only a rough value at this stage, hence the 15 degrees.
            EXPECT_NEAR(std::remainder(rows[i + 1].kappa - TestBlock::cameraOf(i).kappa - 90 * quarter, 360), 0, 15)
                << i;
        }
    }
    // The strip is written into the catalog too, not just into the table of orientations. The
    // catalog is opened anew to see it.
    EXPECT_EQ(numberOf(CatalogImages(city.get()).find(9)->value("StripID")), 2);

    constexpr double bend = -0.2;  // of a lens that nobody has told
    {
        PointTable table(points.get());
        TableChange all(table);
        PointRow row;
        for (auto seen = table.search({.where = "ImageID > 0"}); seen.nextRecord(row);) {
            // Offsets from the middle of the picture, as the lens bends around it. v2 falls from 0
            // downwards, so half the height is added. At half a focal length from the middle,
            // `more` is -0.2 * 0.25 = -0.05, and the point moves inwards by a twentieth of its
            // distance.
            const double x = row.v1 - (TestBlock::columns - 1) / 2.0, y = row.v2 + (TestBlock::rows - 1) / 2.0,
                         more = bend * (x * x + y * y) / std::pow(TestBlock::focalLength, 2);
            row.v1 += more * x;
            row.v2 += more * y;
            table.update(seen.id(), row);
        }
        all.commit();
    }

    // A metric grid, a map whose scale changes with latitude, and degrees. The expected numbers
    // are the same for all of them, so the map of a catalog must not show in the orientations.
    for (const auto& [code, mode] : {std::pair(32633, adjustWithPositions),
                                     {32633, takeNetworkPositions},
                                     {3857, adjustWithPositions},
                                     {4326, adjustWithPositions},
                                     {4326, takeNetworkPositions}}) {
        SCOPED_TRACE(std::to_string(code) + " " + std::to_string(mode));
        const auto same = catalogOfPhotos(path("In" + std::to_string(code) + "_" + std::to_string(mode) + ".qmd"),
                                          photos, SpatialReference::fromCode(code));
        // The orientations table is used again in each round. Finding the strips first gives its
        // rows new values for this catalog before the estimate reads or replaces them.
        findStripsAndKappa(job, same.get(), nullptr, points.get(), orientations.get());
        for (const Arrow& arrow : Records<Arrow>(orientations.get()).allRecords({.where = "ImageID > 0"})) {
            EXPECT_EQ(arrow.strip, (arrow.image - 1) / TestBlock::frames + 1);
            const Box2 box = extentOf(arrow.shape);
            // The diagonal of the box around an arrow is its length whatever its direction, and
            // here it must lie between 21 and 41.
            EXPECT_NEAR(std::hypot(box.width(), box.height()), 31, 10) << arrow.image;
        }
        EXPECT_EQ(estimateOrientation(job, same.get(), mode, nullptr, points.get(), orientations.get()), S_OK);
        rows = orientationsOf(orientations.get());
        for (int i = 0; i < TestBlock::images; ++i) {
            const TestBlock::Camera camera = TestBlock::cameraOf(i);
            const OrientationRow& found = rows[i + 1];
            // The points carry the bend of the lens by now, and no camera has been told of it.
            // Positions within 0.2 and angles within 0.1 show that the estimate copes with an
            // unknown lens.
            EXPECT_NEAR(found.centre.x, camera.centre[0], 0.2) << i;
            EXPECT_NEAR(found.omega, camera.omega, 0.1) << i;
            EXPECT_NEAR(found.phi, camera.phi, 0.1) << i;
            EXPECT_NEAR(std::remainder(found.kappa - camera.kappa, 360), 0, 0.1) << i;
            EXPECT_NEAR(found.centre.z, camera.centre[2], 0.2) << i;
        }
    }
    // This raises on failure, so returning is the whole check.
    checkOrientation(job, city.get(), nullptr);

    // A cancel ends the work while the network grows, and no row has changed then.
    struct Impatient final : Object<Impatient, ITrackCancel> {
        HRESULT Cancel() override { return S_OK; }
        HRESULT Reset() override { return S_OK; }
        // Asks for a stop at the very first question, both by the flag and by the result.
        HRESULT Continue(VARIANT_BOOL* goOn) override { return *goOn = VARIANT_FALSE, S_FALSE; }
    };
    const auto impatient = make<Impatient>();
    // The input is read with the patient job, so that the exception below can only come from
    // building the network.
    NetworkInput input(job, city.get(), nullptr, PointTable(points.get()), [](const PointRow&) { return true; });
    EXPECT_THROW(buildNetwork(Job(job, job.parameters, impatient.get()), input.block, 1088), Failure);
    EXPECT_THROW(estimateOrientation(Job(job, job.parameters, impatient.get()), city.get(), 2, nullptr, points.get(),
                                     orientations.get()),
                 Failure);
    // `rows` was read before the cancelled call, so it still holds the values that the table must
    // have kept.
    EXPECT_EQ(orientationsOf(orientations.get())[5].kappa, rows[5].kappa);
    EXPECT_THROW(excludePoorlyCovered(Job(job, job.parameters, impatient.get()), city.get(), nullptr, 0, nullptr,
                                      orientations.get()),
                 Failure);

    // The filter leaves at most three images. That is no error: the call reports that there was
    // nothing to do.
    EXPECT_EQ(
        estimateOrientation(job, city.get(), 2, newQueryFilter("OBJECTID < 4").get(), points.get(), orientations.get()),
        S_FALSE);

    EXPECT_EQ(calibrateCameras(job, city.get(), 0, nullptr, points.get(), orientations.get()), S_OK);
    rows = orientationsOf(orientations.get());
    // The block gives its focal length in pixels and the table on the film, where five units make
    // a pixel.
    EXPECT_NEAR(rows[3].focalLength, TestBlock::focalLength * 5, 10);
    // The coefficient applies to squared lengths on the film. Times the squared focal length it
    // has no unit, and can be compared with the bend put into the points.
    EXPECT_NEAR(rows[3].distortion[0] * std::pow(rows[3].focalLength, 2), bend, 1e-2);
    EXPECT_EQ(rows[3].camera, "Test 3.5mm");
}

// A camera without a name is recognised by its model from before any adjustment.
TEST_F(Orientation, AnAdjustedCameraIsTheSame) {
    const CameraOfImage unnamed = [](int image) {
        const auto camera = testCamera(image);
        check(camera->put_CameraID(Bstr("")));
        return camera;
    };
    const auto city = writeTestCatalog(path(""), 3, unnamed);
    const auto points = tableOf(RegistrationTable::tiePoints, "Points");
    writeTestPoints(points.get());
    const auto found = unnamed(1);
    // The focal length is off by 7 on the film, so the adjusted model differs from the one that
    // the other two images still have.
    check(found->put_FocalLength(5 * TestBlock::focalLength + 7));
    const auto dataset = CatalogImages(city.get())[1].dataset();
    ASSERT_TRUE(applyAdjustment(dataset.get(), {.xform = found.query<IGeodataXform>()}));
    // The catalog is opened again below, so the adjusted model has to be saved for the input to
    // meet it.
    check(dataset.query<IMemberDatasets>()->Save());
    const NetworkInput input(job, city.get(), nullptr, PointTable(points.get()), [](const PointRow&) { return true; });
    // Comparing the current models would give two cameras, one for the adjusted image and one for
    // the rest.
    EXPECT_EQ(input.cameras.size(), 1u);
}

TEST_F(Orientation, FindsWrongPoints) {
    const auto city = writeTestCatalog(path(""), 8);
    const auto points = tableOf(RegistrationTable::tiePoints, "Points");
    writeTestPoints(points.get(), 50);
    PointTable table(points.get());
    // A fixed seed gives the same noise in every run, so the counts below can't change by chance.
    std::mt19937 random(3);
    PointRow row;
    TableChange all(table);
    for (auto rows = table.search({.where = "ImageID > 0"}); rows.nextRecord(row);) {
        row.feature = 0;
        // Noise of up to half a pixel either way, which the detection has to tolerate in good
        // points.
        row.v1 += random() / 4294967296.0 - 0.5;
        row.v2 += random() / 4294967296.0 - 0.5;
        // Every tenth point is shifted in this one image by 8 and 5, about 9.4 pixels together,
        // far beyond the noise.
        if (row.point % 10 == 0 && row.image == 4) {
            row.v2 += 8;
            row.v1 -= 5;
        }
        table.update(rows.id(), row);
    }
    all.commit();
    EXPECT_EQ(detectBlunders(job, city.get(), nullptr, points.get()), S_OK);
    int lost = 0, found = 0, wrong = 0;
    for (auto rows = table.search(ofImage(4)); rows.nextRecord(row);) {
        // Control points are left out because they stay whatever they show. So are points with two
        // rays: two images can agree on a wrong place, and if they don't, nothing says which of
        // them is wrong.
        const bool isWrong = row.point % 10 == 0 && row.type == tiePoint && row.rays > 2;
        wrong += isWrong;
        found += isWrong && row.status == 0;
        lost += row.point % 10 != 0 && row.status == 0;
        EXPECT_TRUE(row.type == tiePoint || row.status == 1);
    }
    // Guards against an empty test: without wrong points, the next line would hold even if nothing
    // were detected.
    EXPECT_GT(wrong, 5);
    EXPECT_EQ(found, wrong);
    EXPECT_EQ(lost, 0);
}

// One type reads the tables of coverage, pairs and links, and each check looks only at fields that
// its table is about. A share that stays NAN fails the comparisons below, so a missing value can't
// pass as a good one.
struct Row {
    int32_t image = 0, count = 0;
    double coverage = NAN, pointCoverage = NAN;
    int32_t pointCount = 0, type = 0;
    std::string id;
    Shape shape;
    void fields(auto& a) {
        a("ImageID", image);
        a("Count", count);
        a("Coverage", coverage);
        a("PointCoverage", pointCoverage);
        a("PointCount", pointCount);
        a("Type", type);
        a("ID", id);
        a("Shape", shape);
    }
};

TEST_F(Orientation, ImagesAreJudgedByWhatTiesThem) {
    const auto city = writeTestCatalog(path(""), 4);
    const auto points = tableOf(RegistrationTable::tiePoints, "Points");
    writeTestPoints(points.get(), 50);

    const auto coverage = tableOf(RegistrationTable::coverage, "Coverage");
    findCoverage(job, city.get(), nullptr, points.get(), coverage.get());
    auto rows = Records<Row>(coverage.get()).allRecords();
    ASSERT_EQ(rows.size(), 4u);
    EXPECT_GT(rows[1].coverage, 0.7);
    EXPECT_LT(rows[1].coverage, 1);

    const auto pairs = tableOf(RegistrationTable::pairCoverage, "Pairs");
    findPairCoverage(job, city.get(), nullptr, points.get(), pairs.get(), {.minimumOverlap = 0.3, .maximumImages = 3});
    // The ID joins the numbers of the images that share an area with dots, so "1.2" is a pair and
    // "1.2.3" a triple. With at most three images to an area, no row may count more.
    rows = Records<Row>(pairs.get()).allRecords({.where = "ID = '1.2'"});
    ASSERT_EQ(rows.size(), 1u);
    EXPECT_EQ(rows[0].count, 2);
    EXPECT_GT(rows[0].pointCount, 50);
    EXPECT_GT(rows[0].pointCoverage, 0.6);
    EXPECT_EQ(Records<Row>(pairs.get()).allRecords({.where = "ID = '1.2.3'"}).size(), 1u);
    EXPECT_EQ(Records<Row>(pairs.get()).allRecords({.where = "Count > 3"}).size(), 0u);

    // Links lie in the map of their own table.
    const auto degrees = newReference(SpatialReference::fromCode(4326));
    const auto links = createRegistrationTable(RegistrationTable::links, workspace.get(), "Links", degrees.get());
    linkTiePoints(job, points.get(), nullptr, links.get());
    rows = Records<Row>(links.get()).allRecords();
    // Each sight has a link, as every test point has either a known place or a second sight.
    EXPECT_EQ(rows.size(), PointTable(points.get()).allRecords({.where = "ImageID > 0"}).size());
    // A longitude in degrees, which shows that the links were projected out of the map of the
    // points.
    EXPECT_NEAR(rows[0].shape.points[0].x, 13.85, 0.01);

    selectCandidates(job, city.get(), nullptr, 2);
    for (const CatalogImage& image : CatalogImages(city.get()))
        EXPECT_EQ(numberOf(image.value("Candidate")) == 1, image.view().pose()->tilt() <= 2);

    // No image has moved, so computing the sizes again must give nearly the recorded value.
    const double before = numberOf(CatalogImages(city.get())[2].value("LowPS"));
    updateCellSizes(job, city.get(), nullptr, nullptr);
    EXPECT_NEAR(numberOf(CatalogImages(city.get())[2].value("LowPS")), before, 0.05 * before);

    // Neighbours share four fifths. The smaller of two is set aside, and comes back when nothing speaks against it.
    EXPECT_EQ(excludeOverlapping(job, city.get(), nullptr, 0.95).size(), 0u);
    // An overlap of 0.8 is below the limit of 0.95 but above 0.6, so only this call finds an image
    // to set aside.
    EXPECT_GE(excludeOverlapping(job, city.get(), nullptr, 0.6).size(), 1u);
    EXPECT_EQ(excludeOverlapping(job, city.get(), nullptr, 0.6).size(), 0u) << "what isn't shown takes no part";
    updateCellSizes(job, city.get(), nullptr, nullptr);
    EXPECT_EQ(CatalogImages(city.get(), newQueryFilter("Category = 1").get()).size(), 4u);
    // The limit lies above what the images reach, so all four are set aside. The shares come from
    // the table that findCoverage filled above.
    EXPECT_EQ(excludePoorlyCovered(job, city.get(), nullptr, 0.99, coverage.get(), nullptr).size(), 4u);
}

TEST_F(Orientation, PointsGetHeightsAndLoseWhatIsWrong) {
    const auto city = writeTestCatalog(path(""), 4);
    const auto points = tableOf(RegistrationTable::tiePoints, "Points");
    writeTestPoints(points.get());

    // 200 cells of size 2 span 400, from 200 before to 200 beyond the block's origin in both
    // directions, so that the chosen points lie on the raster.
    const GridGeometry grid{TestBlock::east - 200, TestBlock::north + 200, 2, 2, 200, 200};
    const OwnedPlane heights(200, 200, PT_F32);
    // Marks all cells as valid; otherwise the heights could count as missing.
    heights.plane().mask.fill(0, heights.plane().size(), true);
    for (int row = 0; row < 200; ++row)
        for (int column = 0; column < 200; ++column) {
            const Coord at = grid.centreOf(column, row);
            heights.plane().as<float>().at(column, row) = static_cast<float>(TestBlock::heightAt(at.x, at.y));
        }
    RasterWriter writer(
        path("ground.tif"), formatNamed("TIFF"),
        {.columns = 200, .rows = 200, .type = PT_F32, .transform = transformOf(grid), .reference = testMap()});
    const Plane plane = heights.plane();
    writer.write(0, 0, {&plane, 1});
    // The file has to be complete before it is opened for reading below.
    writer.finish();
    const auto ground = create<IRasterDataset>(classes::RasterDataset);
    check(ground->OpenFromFile(Bstr(path("ground.tif"))));
    addElevationControl(job, city.get(), nullptr, points.get(), ground.get(), 0.3);
    const auto control = PointTable(points.get()).allRecords({.where = "ImageID = 0"});
    // One point for each of the four images. Had two cameras chosen the same point, there would be
    // fewer.
    ASSERT_EQ(control.size(), 4u);
    for (const PointRow& row : control) {
        EXPECT_EQ(row.type, controlPoint);
        EXPECT_EQ(row.v2, 0.3);
        EXPECT_NEAR(row.place.z, TestBlock::heightAt(row.place.x, row.place.y), 0.2);
    }
    // Without a known accuracy, points mustn't look as if their places were measured.
    addElevationControl(job, city.get(), nullptr, points.get(), ground.get(), -1);
    // The rows of the first call have 0.3 in V2, so this condition picks the new ones alone.
    const auto unsure = PointTable(points.get()).allRecords({.where = "ImageID = 0 AND V2 = -1"});
    ASSERT_EQ(unsure.size(), 4u);
    for (const PointRow& row : unsure) EXPECT_EQ(row.v1, -2);

    // The table is as an adjustment leaves it: rays with their residuals, and places on the ground.
    for (const int code : {32633, 3857, 4326}) {
        const SpatialReference map = SpatialReference::fromCode(code);
        const auto solved = createRegistrationTable(RegistrationTable::solutionPoints, workspace.get(),
                                                    "Solved" + std::to_string(code), newReference(map).get());
        SolutionPointTable rows(solved.get());
        const Projection way(testMap(), map);
        // Keeps the last point, projected into the tested map, as the place where cell sizes are
        // turned into metres.
        Coord middle{};
        for (const PointRow& row : PointTable(points.get()).allRecords({.where = "ImageID > 0"})) {
            middle = way.apply(Coord{row.place.x, row.place.y});
            rows.insert({.image = row.image, .point = row.point, .residual = 0.5});
            rows.insert({.point = row.point, .place = {middle.x, middle.y, row.place.z}, .residual = 0.5});
        }
        const CellSize cell = estimateCellSize(job, city.get(), nullptr, solved.get(), "minPoints=50");
        // Width and height are measured separately, as in degrees the same length on the ground is
        // a different number in each direction. The expected size is that of a pixel on the
        // ground: the flying height divided by the focal length in pixels.
        for (const Coord step : {Coord{cell.width, 0}, {0, cell.height}})
            EXPECT_NEAR(metresBetween(map, middle, {middle.x + step.x, middle.y + step.y}),
                        TestBlock::flight / TestBlock::focalLength, 0.03)
                << code;
        // The same table without the lowered minPoints raises, so the option decides here.
        EXPECT_THROW(estimateCellSize(job, city.get(), nullptr, solved.get(), ""), Failure);
    }

    // Pairs of places, of which one doesn't follow the others.
    Table pairs = Database::inMemory().createTable("Pairs", {.fields = {{"ImageID", FieldType::integer},
                                                                        {"PointID", FieldType::integer},
                                                                        {"Data", FieldType::blob},
                                                                        {"Residual", FieldType::real},
                                                                        {"ReverseResidual", FieldType::real}},
                                                             .shape = ShapeKind::multipoint,
                                                             .reference = testMap()});
    for (int64_t i = 0; i < 20; ++i) {
        const double x = TestBlock::east + static_cast<double>(i % 5) * 20,
                     y = TestBlock::north + static_cast<double>(i / 5) * 20;
        pairs.insert({.values = {int64_t{1}, i + 1, Value(), Value(), Value()},
                      .shape = {.kind = ShapeKind::multipoint, .points = {{x, y}, {x + 3 + (i == 7 ? 9 : 0), y - 2}}}});
    }
    // Set last, so that no operation before it in this test sees a limit.
    job.parameters->SetProperty(Bstr("MaximumResidual"), Variant(2.0).get());
    filterTiePoints(job, city.get(), nullptr, newTable(pairs).get(), 1);
    // With a spread this even, the first fit misses point 8 by about 8.5 and the others by well
    // under 2. So only that point goes, and the second fit is exact for the remaining 19.
    EXPECT_EQ(pairs.count({.where = "PointID > 0 AND Residual < 0.001"}), 19);
    // The point that was left out gets no residuals, which tells it from those that were used.
    EXPECT_EQ(pairs.count({.where = "PointID = 8 AND Residual IS NULL"}), 1);
    EXPECT_EQ(pairs.count({.where = "PointID = -1 AND Data IS NOT NULL"}), 1);
}

}  // namespace
}  // namespace vexa

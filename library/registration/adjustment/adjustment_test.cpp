/*
 * Runs block adjustments from end to end on a small block of test photos whose true cameras and
 * ground points are known. The fixture keeps a catalog's tie points and solution tables in a
 * folder of its own and lets a shell script play the engine. A test writes a catalog and points,
 * computes a solution through that script and then applies or resets it. Other tests look at
 * single steps: the description given to an engine, the loading of its answer, the running of
 * local and remote engines, the reading of models and the grouping of a rig.
 */
#include <vexa/events.h>

#include "registration/adjustment/adjusted_model.h"
#include "registration/adjustment/engines.h"
#include "registration/adjustment/operations.h"
#include "registration/adjustment/rig.h"
#include "registration/base/turn.h"

#include "platform/com/activation.h"
#include "platform/com/attach.h"
#include "platform/com/object.h"
#include "platform/core/compress.h"
#include "platform/core/file.h"
#include "platform/core/pack.h"
#include "platform/core/test_service.h"
#include "platform/raster_store/test_folder.h"
#include "platform/tables/objects.h"
#include "registration/base/apply_adjustment.h"
#include "registration/base/catalog_images.h"
#include "registration/base/point_table.h"
#include "registration/base/registration_tables.h"
#include "registration/base/solution_table.h"
#include "registration/base/test_photos.h"
#include "sensor/camera/photo_camera.h"
#include "xform/through.h"
#include "xform/transform_chain.h"

#include <nlohmann/json.hpp>

#include <filesystem>
#include <numbers>

namespace vexa {
namespace {

const Attached attached;

// The engine of SetUp() answers with truth.bao and truth.brf, so a test that computes with it has
// to call writeTruth() first. The helpers hand out raw pointers to tables that the fixture owns
// for the whole test. messages_ is shared too, and is filled by each computation.
class AdjustmentTest : public TestFolder {
protected:
    void SetUp() override {
        // The folder comes first, since the tables and the script are written under path().
        TestFolder::SetUp();
        home_ = newWorkspace(Database::ofThread(path("Tables.gpkg"), Database::create));
        tiePoints_ = newTestTable(RegistrationTable::tiePoints, "TiePoints", home_);
        solution_ = newTestTable(RegistrationTable::solution, "Solution", home_);
        solutionPoints_ = newTestTable(RegistrationTable::solutionPoints, "SolutionPoints", home_);
        quality_ = newTestTable(RegistrationTable::pairQuality, "Quality", home_);
        // An engine gets the description as $1 and the place for its answer as $2. It leaves the
        // measured points beside the answer, under the same name with another ending: a.bao goes
        // with a.brf. The copy in seen.bai is there for tests to look into.
        engine("cp \"$1\" " + path("seen.bai") + "; cp " + path("truth.bao") + " \"$2\"; cp " + path("truth.brf") +
               " \"${2%.bao}.brf\"");
    }

    // Writes a script that stands in for an engine.
    void engine(const std::string& script) {
        // The mode makes the script executable. The manager is made anew with it, so a test can
        // change engines as often as it likes by calling this again.
        replaceFile(path("engine"), "#!/bin/sh\n" + script + "\n", 0755);
        engines_ = newEngineManager({{"Frame", path("engine"), "nowhere"}});
    }

    // Every call gives a job with its own property set, so a test may add properties to one
    // without changing the next.
    Job job() const {
        Job job({}, newPropertySet(), nullptr);
        setProperty(job.parameters.get(), "AdjustFootprints", true);
        return job;
    }
    SolutionTables into() const { return {solution_.get(), solutionPoints_.get(), quality_.get(), messages_.get()}; }
    // Options are written as "name=value" and parted by semicolons. Those with a leading
    // underscore are for the host and aren't passed on to the engine.
    void compute(const Ref<IMosaicDataset>& city, const char* options = "") {
        computeBlockAdjustment(job(), *engines_, {city.get(), nullptr, tiePoints_.get(), nullptr, nullptr, "Frame"},
                               AdjustmentOptions(options), into());
    }
    // An empty condition takes all images of the catalog. The filter is a temporary whose raw
    // pointer stays valid until the call has returned.
    void apply(const Ref<IMosaicDataset>& city, int32_t mode, const char* where = "") {
        applyAdjustment(
            job(),
            {.catalog = city.get(), .filter = newQueryFilter(where).get(), .mode = mode, .solution = solution_.get()});
    }

    // Writes the answer of a perfect engine: the true cameras and the true places of points.
    void writeTruth(int images) {
        // Catalog ids start at 1 and the cameras of the block at 0, hence i + 1 below. 80 of 100
        // points give each image the quality 0.8 that a test expects.
        Json truth{{"adjustments", Json::array()}, {"quality", {{"rms", 0.25}}}, {"messages", {"done"}}};
        for (int i = 0; i < images; ++i) {
            const TestBlock::Camera camera = TestBlock::cameraOf(i);
            const auto& [x, y, z] = camera.centre;
            truth["adjustments"].push_back(
                {{"imageId", i + 1},
                 {"RMS", 0.25},
                 {"PtNum", 80},
                 {"PtAdj", 100},
                 {"XF",
                  {{"type", "Frame"},
                   {"exterior elements", {x, y, z, camera.omega, camera.phi, camera.kappa}},
                   {"interior elements", {{"f", 5 * TestBlock::focalLength}, {"x0", 0}, {"y0", 0}}},
                   {"posteriori accuracy of exterior elements", {0.1, 0.2, 0.3, 0.01, 0.02, 0.03}}}}});
        }
        replaceFile(path("truth.bao"), truth.dump());
        std::string bytes;
        // Appends the bytes of a value as they lie in memory. The width follows from the type of
        // the argument, which is why counts and literals are cast to int32_t first.
        const auto put = [&](auto value) { bytes.append(reinterpret_cast<const char*>(&value), sizeof value); };
        const auto points = TestBlock::points();
        // The file starts with its number and the count of points. Each point follows with its id,
        // three coordinates, a status and the count of its rays; each ray has the id of an image,
        // two residuals and a status.
        put(int32_t{6178}), put(static_cast<int32_t>(points.size()));
        for (const TestBlock::Point& point : points) {
            put(point.id);
            put(point.ground[0]);
            put(point.ground[1]);
            put(point.ground[2]);
            put(int32_t{1});
            put(static_cast<int32_t>(point.seenBy.size()));
            for (const auto& seen : point.seenBy) {
                put(seen.image + 1);
                // Both residuals together have the length hypot(0.3, 0.4) = 0.5, which the tests
                // look for in the table of solution points.
                put(0.3);
                put(-0.4);
                put(int32_t{1});
            }
        }
        replaceFile(path("truth.brf"), bytes);
    }

    // The largest distance between the ground and where images show it, in metres.
    static double worstMiss(const Ref<IMosaicDataset>& city) {
        double worst = 0;
        const CatalogImages images(city.get());
        std::vector<SensorView> views;
        // Views are collected in the order of the catalog, so that the index of an image in the
        // block finds its view.
        for (const CatalogImage& image : images) views.push_back(image.view());
        for (const TestBlock::Point& point : TestBlock::points(20))
            for (const auto& [image, pixel] : point.seenBy) {
                // A catalog may hold fewer images than the block has; rays into the others are
                // passed over.
                if (image >= static_cast<int>(views.size())) continue;
                // The true height goes in with the pixel, so what remains to compare is the
                // position in the plane. toMap() replaces the pixel by the place on the map.
                std::vector<WKSPointZ> at{{pixel.column, pixel.row, point.ground[2]}};
                views[static_cast<size_t>(image)].toMap(at);
                worst = std::max(worst, std::hypot(at[0].x - point.ground[0], at[0].y - point.ground[1]));
            }
        return worst;
    }
    // The transform is compared in its packed form, byte for byte, so even the smallest change to
    // a stored place shows.
    static std::vector<uint8_t> storedPlace(const CatalogImage& image) {
        Ref<IGeodataXform> xform;
        check(image.dataset().query<IGeoDataset2>()->get_GeodataXform(xform.out()));
        return PackObject(xform.get()).list<uint8_t>();
    }
    // Tests expect 2 for an image that an adjustment has moved and 0 for one that was reset.
    static double alignmentOf(const CatalogImage& image) { return numberOf(image.value("Alignment")); }

    Ref<IFeatureWorkspace> home_;
    Ref<ITable> tiePoints_, solution_, solutionPoints_, quality_;
    Ref<IPropertySet> messages_ = newPropertySet();
    Ref<IBlockAdjustmentEngineManager> engines_;
};

// Goes once round the whole cycle: displaced cameras, a computed solution, its application, images
// that can't be moved, tables that are in use and the way back to the start.
TEST_F(AdjustmentTest, PutsImagesWhereTheGroundIsAndBack) {
    const auto city = writeTestCatalog(path(""), TestBlock::images, displacedCamera);
    writeTestPoints(tiePoints_.get(), 10);
    writeTruth(TestBlock::images);
    std::vector<std::vector<uint8_t>> before;
    // Kept from before the first adjustment, as resetting has to bring back exactly these bytes.
    for (const CatalogImage& image : CatalogImages(city.get())) before.push_back(storedPlace(image));
    // The start must be clearly wrong, or the small miss after the adjustment would prove nothing.
    EXPECT_GT(worstMiss(city), 3);

    // The name of the file has an equals sign in it on purpose: an option ends its name at the
    // first one, and the rest belongs to the value.
    compute(city, ("_bai=" + path("kept=1.bai")).c_str());
    EXPECT_TRUE(fileExists(path("kept=1.bai")));
    EXPECT_EQ(property(messages_.get(), "Rms").text(), "0.25");
    EXPECT_EQ(property(messages_.get(), "Messages[1]").text(), "[Info]done");
    const auto rows = solutionsOf(solution_.get());
    ASSERT_EQ(rows.size(), size_t{TestBlock::images});
    // The quality is PtNum / PtAdj = 80 / 100. Image 3 of the catalog is camera 2 of the block,
    // hence the different numbers in the next check.
    EXPECT_EQ(rows.at(3).quality, 0.8);
    EXPECT_NEAR(rows.at(3).angles[2], TestBlock::cameraOf(2).kappa, 1e-9);
    const Table points = tableBehind(solutionPoints_.get());
    // Rows with ImageID 0 are the points themselves, and rows with a greater one are their rays.
    // Every point of the block has to be there and to be in use.
    EXPECT_EQ(points.count({.where = "ImageID = 0 AND Status = 1"}), static_cast<int64_t>(TestBlock::points().size()));
    EXPECT_EQ(points.count({.where = "ImageID > 0 AND Residual = 0.5"}), points.count({.where = "ImageID > 0"}));

    apply(city, Application::byTransform);
    EXPECT_LT(worstMiss(city), 0.02);
    const CatalogImages adjusted(city.get());
    for (const CatalogImage& image : adjusted) {
        EXPECT_EQ(alignmentOf(image), 2) << image.id;
        // Footprints are moved along, because job() asks for it. Their middle has to lie within 3
        // units of where the true camera sees pixel (320, 240).
        const auto [x, y, z] = TestBlock::groundAt(TestBlock::cameraOf(image.id - 1), 320, 240);
        const Coord middle = centroidOf(image.footprint);
        EXPECT_LT(std::hypot(middle.x - x, middle.y - y), 3) << image.id;
    }

    // Images that can't be moved are reported, and an adjustment keeps another one out while it runs.
    SolutionTable(solution_.get()).insert({.image = 2, .rms = 0.25});
    // Four kinds of solutions that can't be applied: image 2 above has no model at all, 3 has the
    // RMS that marks a missing place, 4 has bytes that aren't a transform, and 5 has a camera that
    // looks into the sky.
    SolutionTable(solution_.get()).insert({.image = 3, .rms = noPlaceRMS});
    SolutionTable(solution_.get()).insert({.image = 4, .rms = 0.25, .data = {1, 2, 3}});
    const Ref<IFrameXform5> upwards = testCamera(4);
    // 90 degrees would look at the horizon, so 107 points 17 degrees above it and no ray of the
    // axis meets the ground.
    check(upwards->PutOrientationAngles(107, 0, 0, VARIANT_TRUE));
    SolutionTable(solution_.get()).insert({.image = 5, .rms = 0.25, .data = PackObject(upwards.get()).list<uint8_t>()});
    const auto leftOut = applyAdjustment(
        job(), {.catalog = city.get(), .filter = newQueryFilter("OBJECTID < 6").get(), .solution = solution_.get()});
    // The returned set has an entry under the id of each image that was left out. Image 1 still
    // has its good solution and so must have none.
    EXPECT_EQ(property(leftOut.get(), "2").text(), "The solution has no model for it.");
    EXPECT_FALSE(property(leftOut.get(), "3").empty());
    EXPECT_FALSE(property(leftOut.get(), "4").empty());
    EXPECT_FALSE(property(leftOut.get(), "5").empty());
    EXPECT_TRUE(property(leftOut.get(), "1").empty());
    {
        // Holds the turns of the catalog and of the solution table until the end of this block.
        // While they are held, neither computing nor resetting may start; once they are released,
        // the resets below work again.
        const auto ofCity = turnFor(CatalogImages(city.get()).table()),
                   ofTables = turnFor(tableBehind(solution_.get()));
        // The try belongs to the body of the loop, so both passes run even though each of them
        // ends in a failure.
        for (const bool moves : {false, true}) try {
                moves ? apply(city, Application::reset) : compute(city);
                FAIL() << moves;
            } catch (const Failure& failure) {
                EXPECT_TRUE(failure.text().starts_with("Another adjustment of ")) << failure.text();
            }
    }

    // Ids 1 to 3 are indices 0 to 2. Just these must have their old bytes again, while the others
    // keep their adjusted places.
    apply(city, Application::reset, "OBJECTID < 4");
    const CatalogImages partly(city.get());
    for (size_t i = 0; i < partly.size(); ++i) EXPECT_EQ(storedPlace(partly[i]) == before[i], i < 3) << i;
    EXPECT_EQ(alignmentOf(partly[0]), 0);
    EXPECT_EQ(alignmentOf(partly[3]), 2);
    apply(city, Application::reset);
    const CatalogImages back(city.get());
    for (size_t i = 0; i < back.size(); ++i) EXPECT_EQ(storedPlace(back[i]), before[i]) << i;
}

// Engines only know the distortion from true places onto the film. These lenses are described the other way round.
TEST_F(AdjustmentTest, DescribesLensesThatLeadOffTheFilm) {
    const auto city = writeTestCatalog(path(""), 2, [](int image) {
        const Ref<IFrameXform5> camera = testCamera(image);
        // The second coefficient belongs to the cube of the distance. Direction 0 makes the lens
        // lead from the film to the true place, opposite to what an engine expects.
        check(camera->put_KonradyParameters(Variant(std::vector<double>{0, 1e-8, 0, 0, 0, 0})));
        check(camera->put_Konrady(VARIANT_TRUE));
        check(camera->put_DistortionDirection(0));
        return camera;
    });
    const std::string file = path("block.bai");
    writeDescription(file, {city.get(), nullptr, tiePoints_.get(), nullptr, nullptr, "Frame"}, AdjustmentOptions(""),
                     nullptr);
    const Json all = parseJson(readFile(file)), &k = all["cameras"][0]["konradyParameters"];
    // At 1000 on the film the lens takes off 1e-8 * 1000^3 = 10, so the true place is 990.
    const double film = 1000, place = film - 1e-8 * std::pow(film, 3);
    double found = place;
    // The description has to lead back from 990 to about 1000. Its coefficients go with the odd
    // powers 1, 3, 5 and 7, and as they only approximate the inverse, a tenth is allowed.
    for (size_t i = 0; i < 4; ++i) found += k[i].get<double>() * std::pow(place, 2 * static_cast<double>(i) + 1);
    EXPECT_NEAR(found, film, 0.1);
}

// The first photo's receiver may have recorded where it was last switched on. In a map of that place, all other photos
// would be stretched.
TEST_F(AdjustmentTest, FirstPhotoWithAWrongPlaceDoesntChooseTheMap) {
    const auto city = writeTestCatalog(path(""), 4, [](int image) {
        const Ref<IFrameXform5> camera = testCamera(image);
        // The first photo says zone 38, while the others stay in zone 33 of the test cameras.
        if (image == 0) check(camera->putref_SpatialReference(newReference(SpatialReference::fromCode(32638)).get()));
        return camera;
    });
    writeTestPoints(tiePoints_.get(), 10);
    const std::string file = path("block.bai");
    const DescribedBlock made = writeDescription(
        file, {city.get(), nullptr, tiePoints_.get(), nullptr, nullptr, "Frame"}, AdjustmentOptions(""), nullptr);
    EXPECT_EQ(made.map.code(), 32633);
    // The three photos that agree must be described. Whether the first takes part as well is left
    // open, as long as it isn't counted as distant.
    EXPECT_GE(made.images, 3);
    EXPECT_TRUE(made.distantImages.empty());
}

// Hosts may store cameras in feet. An engine gets all of a block in one unit, with the heights of control points.
TEST_F(AdjustmentTest, CamerasInMetresAndInFeetAreDescribedAlike) {
    writeTestPoints(tiePoints_.get(), 10);
    // Each variant gets a folder of its own, so that the two catalogs and their descriptions don't
    // overwrite each other. Both share the same tie points.
    const auto described = [&](const char* folder, CameraOfImage cameraOf) {
        std::filesystem::create_directories(path(folder));
        const auto city = writeTestCatalog(path(folder), 4, cameraOf);
        const std::string file = path(std::string(folder) + "/block.bai");
        writeDescription(file, {city.get(), nullptr, tiePoints_.get(), nullptr, nullptr, "Frame"},
                         AdjustmentOptions(""), nullptr);
        return parseJson(readFile(file));
    };
    const Json metres = described("metres", testCamera),
               mixed = described("mixed", [](int image) {
                   const Ref<IFrameXform5> camera = testCamera(image);
                   // Images 0 and 2 stay in metres, so one block mixes both units.
                   if (image % 2 == 0) return camera;
                   constexpr double foot = 0.3048;
                   const auto [x, y, z] = TestBlock::cameraOf(image).centre;
                   // The position, the average height and the reference change together; the
                   // camera stays at the same place and only its numbers differ. 1000 metres are
                   // written as about 3280.84 feet.
                   check(camera->putref_SensorPosition(newPoint({x / foot, y / foot}, z / foot).get()));
                   check(camera->put_AverageZ(TestBlock::level / foot));
                   check(camera->putref_SpatialReference(
                       newReference(SpatialReference::fromText("+proj=utm +zone=33 +datum=WGS84 +units=ft +type=crs"))
                           .get()));
                   return camera;
               });
    for (size_t i = 0; i < 4; ++i) {
        const Json &expected = metres["images"][i]["XF"], &found = mixed["images"][i]["XF"];
        // Heights and positions have to agree with those of the block in metres, for the converted
        // images as well as for the untouched ones.
        EXPECT_NEAR(found["averageZ"], expected["averageZ"], 1e-6) << i;
        for (size_t k = 0; k < 3; ++k)
            EXPECT_NEAR(found["perspectiveCenter"][k], expected["perspectiveCenter"][k], 1e-3) << i;
    }
    EXPECT_EQ(mixed["GCPs"], metres["GCPs"]);
    EXPECT_EQ(mixed["srs"]["unit"], "Meter");
}

// The description tells all that an engine needs to find each point in each image.
TEST_F(AdjustmentTest, DescribesTheBlock) {
    const auto city = writeTestCatalog(path(""));
    writeTestPoints(tiePoints_.get(), 10);
    // A control point without a known height and with a label of its own. It comes on top of those
    // that writeTestPoints() makes, and is expected last in the list.
    PointTable(tableBehind(tiePoints_.get()))
        .insert({.image = 0,
                 .point = 1000000,
                 .type = controlPoint,
                 .place = {TestBlock::east, TestBlock::north, noHeight},
                 .v1 = 0.01,
                 .v2 = 0.01,
                 .tag = R"({"label": "North"})"});
    const BlockToAdjust block{city.get(), nullptr, tiePoints_.get(), nullptr, nullptr, "Own/Frame"};
    const std::string file = path("block.bai");
    // The underscore keeps _b from the engine, and c gets everything after its first equals sign,
    // "x=y".
    EXPECT_EQ(writeDescription(file, block, AdjustmentOptions("a=1;_b=2;c=x=y"), nullptr).images, TestBlock::images);
    const Json all = parseJson(readFile(file));
    EXPECT_EQ(all["options"], (Json{{"a", "1"}, {"c", "x=y"}}));
    EXPECT_EQ(all["projectName"], "City");
    // All photos of the block come from one camera, so it is described once and the images share
    // it.
    ASSERT_EQ(all["cameras"].size(), 1u);
    EXPECT_EQ(all["cameras"][0]["w"], TestBlock::columns);
    std::map<int32_t, TestBlock::Point> truth;
    for (TestBlock::Point& point : TestBlock::points()) truth[point.id] = std::move(point);
    // Every tenth point is a control point too, and the one inserted above makes one more.
    ASSERT_EQ(all["GCPs"].size(), truth.size() / 10 + 1);
    EXPECT_EQ(all["GCPs"][0]["ds"], 0.01);
    EXPECT_EQ(all["GCPs"].back()["dz"], -2);  // nobody measured its height
    EXPECT_EQ(all["GCPs"].back()["name"], "North");

    // Keeps the pixel told for each pair of point and image. The same pairs are expected again
    // further down, when the points go into a binary file.
    std::map<std::pair<int32_t, int32_t>, Coord> told;
    for (const Json& image : all["images"]) {
        const Json &xf = image["XF"], &c = xf["affine"];
        // The rotation is read with the sense that the description states, not with one that the
        // test assumes.
        const Rotation m = rotationOf(xf["omega"], xf["phi"], xf["kappa"], xf["rotation"] == 1);
        const bool isElsewhere = image["imageId"] == TestBlock::elsewhere + 1;
        for (const Json& point : image["tiepoints"]) {
            const TestBlock::Place ground = truth.at(point["pointId"]).ground;
            Vector3 d;
            for (size_t k = 0; k < 3; ++k) d[k] = ground[k] - xf["perspectiveCenter"][k].get<double>();
            // Multiplies one row of the rotation with the way from the camera to the ground. Rows
            // start at 0, 3 and 6, so the argument is an index into the nine numbers and not the
            // number of a row.
            const auto axis = [&](size_t row) { return m[row] * d[0] + m[row + 1] * d[1] + m[row + 2] * d[2]; };
            const double f = all["cameras"][0]["focalLength"], x = point["x"], y = point["y"];
            const double error = isElsewhere ? 0.5 : 1e-6;  // another map is another plane
            // The affine part takes the pixel onto the film, and the ray reaches the film at -f *
            // axis(0) / axis(6). If the description is consistent, both are the same and their sum
            // is 0. The division by 5 takes out the factor that the focal length of the test
            // cameras has over TestBlock::focalLength.
            EXPECT_NEAR(
                (c[0].get<double>() + c[1].get<double>() * x + c[2].get<double>() * y + f * axis(0) / axis(6)) / 5, 0,
                error);
            EXPECT_NEAR(
                (c[3].get<double>() + c[4].get<double>() * x + c[5].get<double>() * y + f * axis(3) / axis(6)) / 5, 0,
                error);
            told[{point["pointId"], image["imageId"]}] = {x, y};
        }
    }
    // The checks above only see what was told. Comparing the counts shows that no ray is missing.
    size_t rays = 0;
    for (const auto& [id, point] : truth) rays += point.seenBy.size();
    EXPECT_EQ(told.size(), rays);

    // Engines for other types get other images, or none at all.
    const auto of = [&](const char* type) {
        // Describes the same block for another type of engine. It writes into the same file, so a
        // result has to be read before the next call.
        BlockToAdjust other = block;
        other.type = type;
        return writeDescription(file, other, {}, nullptr);
    };
    // Photos of frame cameras are of no use to these types. Each is left out with a reason that
    // names it; index 2 is the image with the id 3.
    for (const char* type : {"CSM", "RPC"}) {
        const DescribedBlock none = of(type);
        EXPECT_EQ(none.images, 0);
        EXPECT_EQ(none.leftOut.at(2), "Wrong sensor type at ImageID = 3 (" + TestBlock::nameOf(2) + ").");
    }
    EXPECT_EQ(of("POLYORD").images, TestBlock::images);
    EXPECT_EQ(parseJson(readFile(file))["GCPs"].back()["z"], 0) << "maps need none";
    // For maps there is no camera to describe, and a tie point is given by its place on the ground
    // instead of a pixel.
    const Json flat = parseJson(readFile(file))["images"][0];
    EXPECT_FALSE(flat.contains("XF"));
    EXPECT_EQ(flat["tiepoints"][0]["x"], truth.at(flat["tiepoints"][0]["pointId"]).ground[0]);

    // The file of measurements says the same as the document, and so do rows that only have places on the ground.
    tableBehind(tiePoints_.get()).remove({.where = "PointID = 7"});
    // What was removed from the table must not be expected from the file either.
    std::erase_if(told, [](const auto& one) { return one.first.first == 7; });
    PointTable rows(tiePoints_.get());
    PointRow row;
    for (auto found = rows.search({.where = "PointID = 8 AND ImageID > 0"}); found.nextRecord(row);) {
        // Without v1 a row has no measured pixel. It still has a place on the ground, from which
        // the pixel has to be worked out, and must come to the same result as before.
        row.v1 = NAN;
        rows.update(found.id(), row);
    }
    // With this option the points go into block.bpf beside the description, and the document
    // itself has none.
    writeDescription(file, block, AdjustmentOptions("bpf=true"), nullptr);
    EXPECT_FALSE(parseJson(readFile(file))["images"][0].contains("tiepoints"));
    const std::string bytes = readFile(path("block.bpf"));
    size_t at = 0;
    // The argument only gives the type to read. Copying the bytes avoids reading doubles at places
    // that aren't aligned for them.
    const auto next = [&]<class T>(T value) {
        std::memcpy(&value, bytes.data() + at, sizeof value);
        return at += sizeof value, value;
    };
    EXPECT_EQ(next(int32_t()), 6177);
    // Points come one after the other, each with its id, the count of its rays and then the rays
    // themselves: image, x, y and a number that isn't checked here.
    for (int32_t points = next(int32_t()); points > 0; --points) {
        const auto id = next(int32_t());
        for (int32_t count = next(int32_t()); count > 0; --count) {
            const auto image = next(int32_t());
            const double x = next(double()), y = next(double());
            next(int32_t());
            ASSERT_TRUE(told.contains({id, image}));
            const Coord seen = told[{id, image}];
            EXPECT_NEAR(std::hypot(x - seen.x, y - seen.y), 0, image == TestBlock::elsewhere + 1 ? 0.5 : 1e-4);
            // Each ray is struck off once it was found. A second copy would fail the check above,
            // and one that is missing remains until the end.
            told.erase({id, image});
        }
    }
    // The counts in the file have to lead exactly to its end.
    EXPECT_EQ(at, bytes.size());
    EXPECT_TRUE(told.empty());

    // Photos that come after an adjustment are taken by the same camera, whose lens is known better by now.
    const auto found = testCamera(1);
    // One photo gets a focal length that is 7 longer, as an adjustment would leave it; the other
    // photos keep the old one.
    check(found->put_FocalLength(5 * TestBlock::focalLength + 7));
    const auto dataset = CatalogImages(city.get())[1].dataset();
    ASSERT_TRUE(applyAdjustment(dataset.get(), {.xform = found.query<IGeodataXform>()}));
    // The next description opens the catalog again, so the change has to be stored first.
    check(dataset.query<IMemberDatasets>()->Save());
    writeDescription(file, block, {}, nullptr);
    const Json cameras = parseJson(readFile(file))["cameras"];
    // A differing focal length alone must not make a second camera. The adjusted value is told for
    // all, and the one from before stays beside it.
    ASSERT_EQ(cameras.size(), 1u);
    EXPECT_EQ(cameras[0]["focalLength"], 5 * TestBlock::focalLength + 7);
    EXPECT_EQ(cameras[0]["firstFocalLength"], 5 * TestBlock::focalLength);
    EXPECT_FALSE(cameras[0].contains("measuredFocalLength"));
}

// The first photo doesn't tell it, as its place wasn't corrected. The last one was taken by another camera of the same kind.
// Adjustments in a row don't change it.
TEST_F(AdjustmentTest, DescribesTheFocalLengthsThatWereMeasured) {
    const auto city = writeTestCatalog(path(""), 4);
    const BlockToAdjust block{city.get(), nullptr, tiePoints_.get(), nullptr, nullptr, "Own/Frame"};
    constexpr double length = 5 * TestBlock::focalLength;
    // Opens every photo, lets the caller change it with a fresh test camera and saves it. The
    // image is given as an index from 0.
    const auto each = [&](auto&& change) {
        for (const CatalogImage& image : CatalogImages(city.get())) {
            const auto dataset = image.dataset();
            change(*dataset, image.id - 1, testCamera(image.id - 1));
            check(dataset.query<IMemberDatasets>()->Save());
        }
    };
    each([&](IRasterDataset& photo, int image, const Ref<IFrameXform5>& camera) {
        // Photo 0 stays without a measured length. Photos 1 and 2 get length + 20 and photo 3 gets
        // length + 30.
        if (image == 0) return;
        check(camera->SetCustomProperty(Bstr(measuredFocalLength), Variant(length + (image == 3 ? 30 : 20))));
        check(queryAs<IGeoDatasetSchemaEdit2>(&photo)->AlterGeodataXform(camera.get()));
    });
    // The first pass describes the photos as they are. The other two adjust them first, to lengths
    // that are 7 and then 12 greater, so the second adjustment is laid upon the first.
    for (const double found : {0, 7, 12}) {
        if (found > 0)
            each([&](IRasterDataset& photo, int, const Ref<IFrameXform5>& camera) {
                check(camera->put_FocalLength(length + found));
                ASSERT_TRUE(applyAdjustment(&photo, {.xform = camera.query<IGeodataXform>()}));
            });
        writeDescription(path("block.bai"), block, {}, nullptr);
        const Json cameras = parseJson(readFile(path("block.bai")))["cameras"];
        // The measured lengths tell two cameras apart, although all photos have the same focal
        // length otherwise. Photo 0 has no measured length and mustn't make a third.
        ASSERT_EQ(cameras.size(), 2u);
        EXPECT_EQ(cameras[0]["focalLength"], length + found);
        // The measured length stays what it was, while the focal length above follows each
        // adjustment.
        EXPECT_EQ(cameras[0]["measuredFocalLength"], length + 20);
        EXPECT_EQ(cameras[1]["measuredFocalLength"], length + 30);
    }
}

// An adjustment starts from where an image lay before the last one, so that it can be repeated with points that were
// measured since.
TEST_F(AdjustmentTest, PointsOfAdjustedMapsAreWhereTheyWere) {
    const OwnedPlane picture(50, 50, PT_U8);
    writeTestMap(path("map.tif"), {.left = 500000, .top = 5200000, .columns = 50, .rows = 50}, picture.plane());
    const auto city = catalogOfPhotos(path("City.qmd"), {path("map.tif")}, testMap());
    const auto image = CatalogImages(city.get())[0].dataset();
    // Moves the map by 7 to the east and by 4 to the south. What was at (500010, 5199990) is at
    // (500017, 5199986) afterwards.
    const auto found = affineXform({.c = 7, .f = -4}, newReference(testMap()).get());
    ASSERT_EQ(applyAdjustmentXform(job(), image.get(), found.get(), 3, nullptr, -9999), S_OK);
    PointTable points(tiePoints_.get());
    // The row holds both: v1 and v2 tell where the point lay in the map before it was moved, and
    // the place tells where it is now. The description must give the former.
    points.insert({.image = 1, .point = 1, .place = {500017, 5199986, NAN}, .v1 = 500010, .v2 = 5199990});
    // Other programs write points without a place in the image.
    points.insert({.image = 1, .point = 2, .place = {500017, 5199986, NAN}});
    writeDescription(path("map.bai"), {city.get(), nullptr, tiePoints_.get(), nullptr, nullptr, "POLYORD0"}, {},
                     nullptr);
    const Json seen = parseJson(readFile(path("map.bai")))["images"][0]["tiepoints"];
    EXPECT_EQ(seen[0]["x"], 500010);
    EXPECT_EQ(seen[0]["y"], 5199990);
    // Nothing tells where this point lay before, so its place is given as it stands.
    EXPECT_EQ(seen[1]["x"], 500017);
}

// Maps are adjusted in metres, whatever unit the table of points has, and without a file of points.
TEST_F(AdjustmentTest, BringsMetresIntoTheMapOfThePoints) {
    const SpatialReference feet = SpatialReference::fromCode(2227);
    // The table of points is in feet while the answer below is in metres, so each length has to be
    // converted on its way.
    const auto points =
        createRegistrationTable(RegistrationTable::solutionPoints, home_.get(), "InFeet", newReference(feet).get());
    // Point 5 is seen by three images and point 6 by two. Image 2 has an RMS of 1000, and image 3
    // misses point 6 by 30 metres. Image 3 has no RMS at all, which must not stop the loading.
    replaceFile(
        path("flat.bao"),
        R"({"other": [{}], "gps": [{"pointId": 5, "type": 1, "x": 1, "y": 2}, {"pointId": 6, "type": 1}], "adjustments": [
        {"imageId": 1, "RMS": 2, "XF": {"type": "Polynomial", "parameters": [0, 1, 0, 0, 0, 1]}, "residuals": [{"pointId": 5, "dx": 10, "dy": 0}]},
        {"imageId": 2, "RMS": 1000, "XF": {"type": "Polynomial", "parameters": [0, 1, 0, 0, 0, 1]}, "residuals": [{"pointId": 5, "dx": 0, "dy": 0}, {"pointId": 6, "dx": 0, "dy": 0}]},
        {"imageId": 3, "XF": {"type": "Polynomial", "parameters": [0, 1, 0, 0, 0, 1]}, "residuals": [{"pointId": 5, "dx": 0, "dy": 3}, {"pointId": 6, "dx": 30, "dy": 0}]}],
        "quality": {"checkRMS": [1, 2], "RMS": 0.5},
        "qualityDetails": {"imagePairs": [{"imageId1": 7, "imageId2": 3, "PtNum": 8, "PtAdj": 10, "mosaicRMSE": [3, 4]}]}})");
    loadSolution(path("flat.bao"), "Own/POLYORD", {}, feet,
                 {solution_.get(), points.get(), quality_.get(), messages_.get()}, nullptr);
    // The foot of this map is the US survey foot of 1200 / 3937 metres, and not the one of 0.3048.
    constexpr double foot = 1200 / 3937.0;
    EXPECT_NEAR(solutionsOf(solution_.get()).at(1).rms, 2 / foot, 1e-6);
    // One metre is 3937 / 1200 = 3.280833 feet, so the numbers 1 and 2 of the answer come out as
    // 3.280833 and 6.561667.
    EXPECT_EQ(property(messages_.get(), "CheckRMS").text(), "[3.280833,6.561667]");
    const SolutionPointTable rows(points.get());
    const auto ground = rows.firstRecord({.where = "ImageID = 0 AND PointID = 5"});
    EXPECT_EQ(ground->status, 1) << "two good rays, told after the point itself";
    // The rays of point 5 miss by 10, 0 and 3 metres. The point gets the largest of these, in
    // feet.
    EXPECT_NEAR(ground->residual, 10 / foot, 1e-6);
    EXPECT_EQ(rows.firstRecord({.where = "ImageID = 0 AND PointID = 6"})->status, 0);
    const Table pairs = tableBehind(quality_.get());
    // The answer names the pair as 7 and 3, and the row has the smaller id first. 10 - 8 = 2
    // points are blunders, and the two errors combine to hypot(3, 4) = 5.
    EXPECT_EQ(
        pairs.count({.where = "ImageID = 3 AND ImageID2 = '7' AND ID = '3.7' AND BlunderCount = 2 AND MosaicRMSE = 5"}),
        1);
}

// A solution that was kept may be loaded by a host that doesn't know the map of its description, or that has adjusted
// images in another one since.
TEST_F(AdjustmentTest, SolutionsTellTheirMap) {
    // Loads a solution with a single point and returns the x that is stored for it. `own` is the
    // map of the table, `told` the one that the solution names and `given` the one that the host
    // believes in.
    const auto placeIn = [&](const char* name, const SpatialReference& own, const SpatialReference& told,
                             const SpatialReference& given) {
        const auto points =
            createRegistrationTable(RegistrationTable::solutionPoints, home_.get(), name, newReference(own).get());
        const Json kept{{"srs", {{"prj", told.prjText()}, {"vcsCode", told.verticalCode()}}},
                        {"gps", {{{"pointId", 5}, {"x", 500000}, {"y", 5000000}}}}};
        replaceFile(path("kept.bao"), kept.dump());
        loadSolution(path("kept.bao"), "POLYORD1", {}, given, {solution_.get(), points.get()}, nullptr);
        return SolutionPointTable(points.get()).firstRecord({})->place.x;
    };
    const SpatialReference degrees = SpatialReference::fromCode(4326);
    // An easting of 500000 lies on the central meridian of zone 33, which is 15 degrees east. Here
    // the host knows no map, so the one in the solution has to do.
    EXPECT_NEAR(placeIn("InDegrees", degrees, testMap(), {}), 15, 1e-9);
    // The host gives zone 15, whose central meridian is at -93 degrees. The map in the solution
    // goes first, so the result is 15 again.
    EXPECT_NEAR(placeIn("AfterOthers", degrees, testMap(), SpatialReference::fromCode(32615)), 15, 1e-9);
    // The text of a map leaves out its datum shift.
    const SpatialReference shifted =
        SpatialReference::fromText("+proj=utm +zone=33 +ellps=bessel +towgs84=598,74,418 +type=crs");
    // The map in the solution and the one of the table are the same but for the shift that the
    // text lost. Taking them for different datums would move the point.
    EXPECT_NEAR(placeIn("Shifted", shifted, shifted, {}), 500000, 1e-6);
}

// Points and images that one adjustment leaves out take no part in the next one, until somebody reactivates them.
TEST_F(AdjustmentTest, ChoosesPointsAndImages) {
    const auto city = writeTestCatalog(path(""), 3);
    writeTestPoints(tiePoints_.get(), 10);
    const Table points = tableBehind(tiePoints_.get());
    // Counts the rows that are out of use at the moment it is called, so it can be asked again
    // after each step.
    const auto unused = [&] { return points.count({.where = "Status = 0"}); };
    SolutionPointTable solved(solutionPoints_.get());
    // Builds the solution by hand from the measured rays. Point 8 is missing from it, point 9 is
    // there but was rejected, and all others are good.
    for (const PointRow& row : PointTable(points).allRecords({.where = "ImageID > 0"}))
        if (row.point != 8) solved.insert({.image = row.image, .point = row.point, .status = row.point == 9 ? 0 : 1});
    solved.table().remove({.where = "ImageID = 4"});  // an image that wasn't adjusted, and keeps its points
    // Both the missing and the rejected point have to go out of use, in every image but 4.
    const int64_t left = points.count({.where = "ImageID > 0 AND ImageID <> 4 AND PointID IN (8, 9)"});
    // Makes sure that there is something to count, or the comparisons below would hold for
    // nothing.
    ASSERT_GT(left, 3);
    applyAdjustment(job(), {.catalog = city.get(),
                            .solution = solution_.get(),
                            .solutionPoints = solutionPoints_.get(),
                            .tiePoints = tiePoints_.get()});
    EXPECT_EQ(unused(), left);

    const CatalogImages images(city.get());
    // Images 1 and 2 are set aside, which leaves one image in use.
    images.setAside({1, 2});
    EXPECT_EQ(CatalogImages(city.get(), newQueryFilter("Category = 1").get()).size(), 1u);
    // Taken before the reactivation, since these rows are the ones that it has to bring back.
    const int64_t ofFirst = points.count({.where = "ImageID = 1 AND Status = 0"});
    applyAdjustment(job(), {.catalog = city.get(),
                            .filter = newQueryFilter("OBJECTID = 1").get(),
                            .mode = Application::reactivate,
                            .tiePoints = tiePoints_.get()});
    EXPECT_EQ(CatalogImages(city.get(), newQueryFilter("Category = 1 AND MaxPS > 0").get()).size(), 2u);
    // Reactivating image 1 returns its own points and no others; image 2 stays set aside.
    EXPECT_EQ(unused(), left - ofFirst);

    // Points follow their images where that is asked for.
    const Job follows = job();
    setProperty(follows.parameters.get(), "AdjustTiepoints", true);
    PointTable rows(points);
    PointRow row = *rows.firstRecord({.where = "ImageID = 3"});
    // The place is remembered before the row is changed, as the reset is measured against it.
    const WKSPointZ place = row.place;
    auto found = rows.search({.where = "ImageID = 3"});
    // The search has to stand on a record before its id can be used for the update. The record is
    // read anew into the same row.
    found.nextRecord(row);
    row.place.x += 50;
    rows.update(found.id(), row);
    // Resetting moves the images, and the points are placed again with them. The 50 added above
    // have to be gone, within 5 of the old place.
    applyAdjustment(follows, {.catalog = city.get(), .mode = Application::reset, .tiePoints = tiePoints_.get()});
    EXPECT_NEAR(rows.firstRecord({.where = "ImageID = 3"})->place.x, place.x, 5);
}

// A map projection is only true around one place. An image that shares points with others is taken to be where these
// are, whatever it says itself.
TEST_F(AdjustmentTest, FlightsFarFromEachOtherHaveMapsOfTheirOwn) {
    const auto city = writeTestCatalog(path(""), 7, [](int image) {
        const Ref<IFrameXform5> camera = testCamera(image);
        // Ids 1 to 3 lie in zone 33, 4 to 6 in zone 18 and 7 in zone 37.
        const SpatialReference map = SpatialReference::fromCode(image < 3 ? 32633 : image < 6 ? 32618 : 32637);
        check(camera->putref_SpatialReference(newReference(map).get()));
        return camera;
    });
    PointTable points(tableBehind(tiePoints_.get()));
    for (int point = 1; point <= 20; ++point)
        for (const int image : {1, 2, 3, 7})
            points.insert({.image = image, .point = point, .v1 = 9.0 * point, .v2 = -9});
    writeTruth(3);
    // The engine runs once for each block. It therefore copies every description under its own
    // name, where a fixed name would keep just the last.
    engine("cp \"$1\" " + path("") + "; cp " + path("truth.bao") + " \"$2\"; cp " + path("truth.brf") +
           " \"${2%.bao}.brf\"");
    compute(city);
    // Sums up a description as the code of its map and the ids of its images, so that one
    // comparison covers both.
    const auto described = [&](const char* name) {
        const Json block = parseJson(readFile(path(name)));
        std::string text = std::to_string(block["srs"]["code"].get<int>()) + ":";
        for (const Json& image : block["images"]) text += " " + std::to_string(image["imageId"].get<int>());
        return text;
    };
    // Image 7 is described in the map of the images that it shares points with, and the second
    // flight gets a file and a map of its own.
    EXPECT_EQ(described("block.bai"), "32633: 1 2 3 7");
    EXPECT_EQ(described("block.3.bai"), "32618: 4 5 6");
    // Both runs say "done". The second message shows that the messages of a later block are added
    // and don't replace the earlier ones.
    EXPECT_EQ(property(messages_.get(), "Messages[2]").text(), "[Info]done");
}

// Whatever an engine does wrong is reported as a failure, and the tables stay as they are.
TEST_F(AdjustmentTest, BearsBadEngines) {
    const auto city = writeTestCatalog(path(""), 2);
    writeTestPoints(tiePoints_.get());
    writeTruth(2);
    const std::string good = readFile(path("truth.bao")), points = readFile(path("truth.brf"));
    std::string told;
    // Runs the current engine and returns the code of the failure, or S_OK. Whatever happens, both
    // solution tables must be empty afterwards, so a failure may not leave half of its rows
    // behind.
    const auto answer = [&] {
        HRESULT code = S_OK;
        try {
            compute(city);
        } catch (const Failure& failure) {
            code = failure.code();
            told = failure.text();
            EXPECT_TRUE(failure.text().starts_with("Failed to compute block adjustment.")) << failure.text();
        }
        EXPECT_EQ(tableBehind(solution_.get()).count() + tableBehind(solutionPoints_.get()).count(), 0);
        return code;
    };
    // Keeps the good script for later. The first ten characters are the line "#!/bin/sh" with its
    // end, which engine() puts in front again.
    const std::string copies = readFile(path("engine")).substr(10);
    // In turn: no answer, an empty one, an engine that is killed, and one that writes something
    // but ends with an error code.
    for (const char* script : {"exit 0", ": > \"$2\"", "kill -9 $$", "cp /etc/hostname \"$2\"; exit 200"}) {
        SCOPED_TRACE(script);
        engine(script);
        EXPECT_EQ(answer(), E_FAIL);
    }
    // The last line that the engine wrote to its error output ends the text of the failure.
    engine("echo Reading. >&2; echo The lens is broken. >&2; exit 255");
    EXPECT_EQ(answer(), E_FAIL);
    EXPECT_TRUE(told.ends_with(" The lens is broken.")) << told;
    engine(copies);
    // Replaces the first occurrence in the good answer. The part has to occur in it, or replace()
    // throws. dump() writes no blanks, so the parts have none either.
    const auto changed = [&](const char* part, const char* by) {
        std::string text = good;
        text.replace(text.find(part), std::strlen(part), by);
        return text;
    };
    // Text that can't be parsed gives E_FAIL, and so do an image without its id and a type that
    // nobody knows. A document of the wrong shape, or one without a model, gives E_INVALIDARG.
    const std::pair<std::string, HRESULT> solutions[]{
        {"[]", E_INVALIDARG},
        {good.substr(0, good.size() / 2), E_FAIL},
        {changed("\"imageId\"", "\"other\""), E_FAIL},
        {changed("\"XF\"", "\"other\""), E_INVALIDARG},
        {changed("\"adjustments\":[", "\"adjustments\":{},\"x\":["), E_INVALIDARG},
        {changed("\"Frame\"", "\"Foto\""), E_FAIL}};
    for (const auto& [text, code] : solutions) {
        SCOPED_TRACE(text.substr(0, 60));
        replaceFile(path("truth.bao"), text);
        EXPECT_EQ(answer(), code);
    }
    // The good solution goes back first, so that the failures below come from the file of points
    // alone.
    replaceFile(path("truth.bao"), good);
    std::string many = points;
    // Byte 7 is the highest of the count, which takes bytes 4 to 7 with the lowest first.
    // 0x70000000 is 1879048192, far more than the file has bytes for.
    many[7] = 0x70;  // two thousand million points
    // One file ends within its first number, one within its last ray, and one promises more points
    // than it has.
    for (const std::string& bytes : {points.substr(0, 3), points.substr(0, points.size() - 5), many}) {
        replaceFile(path("truth.brf"), bytes);
        EXPECT_EQ(answer(), E_FAIL);
    }

    // An engine that doesn't end is stopped when the caller cancels.
    struct Impatient final : Object<Impatient, ITrackCancel> {
        HRESULT Cancel() override { return S_OK; }
        HRESULT Reset() override { return S_OK; }
        // Lets the engine go on until the marker exists. So the cancellation comes when the engine
        // is surely running, and not before it was started.
        HRESULT Continue(VARIANT_BOOL* goOn) override {
            const bool started = fileExists(marker);
            return *goOn = started ? VARIANT_FALSE : VARIANT_TRUE, started ? S_FALSE : S_OK;
        }
        std::string marker;
    };
    const auto cancel = make<Impatient>();
    cancel->marker = path("started");
    // The script would sleep for a minute. The test can only end sooner if the engine is stopped.
    engine("touch " + path("started") + "; sleep 60");
    EXPECT_EQ(engines_->Execute(Bstr("frame"), Bstr(path("truth.bao")), Bstr(path("new.bao")), nullptr, cancel.get()),
              E_ABORT);
    // Names of engines are compared without regard to case, as "frame" above shows, but as a
    // whole: "Frames" isn't "Frame".
    EXPECT_EQ(engines_->Execute(Bstr("Frames"), Bstr("a"), Bstr("b"), nullptr, nullptr), E_FAIL);
}

// A service gives a single file, so the points have to be in the solution itself.
TEST_F(AdjustmentTest, ServicesSolveBlocksOfPhotos) {
    const auto city = writeTestCatalog(path(""), 2);
    writeTestPoints(tiePoints_.get());
    writeTruth(2);
    Json truth = parseJson(readFile(path("truth.bao")));
    // Puts into the document what truth.brf says otherwise: the places of the points, and the
    // residuals under the image that they belong to.
    for (const TestBlock::Point& point : TestBlock::points()) {
        truth["gps"].push_back({{"pointId", point.id}, {"type", 1}, {"x", point.ground[0]}, {"y", point.ground[1]}});
        // The answer has two images, so rays into later ones have no entry to go to.
        for (const auto& seen : point.seenBy)
            if (seen.image < 2)
                truth["adjustments"][static_cast<size_t>(seen.image)]["residuals"].push_back(
                    {{"pointId", point.id}, {"dx", 0.3}, {"dy", -0.4}});
    }
    const std::string text = truth.dump();
    const auto packed = compressed({reinterpret_cast<const uint8_t*>(text.data()), text.size()}, Packing::gzip);
    // The service needs its own address in an answer but has it only once it runs. The function
    // holds a reference to this string, which is filled before the first request.
    std::string self;
    // Plays the steps of a job by the end of the address: upload, submit, ask for the state, ask
    // for the result. Any other request gets the packed solution itself.
    const TestService service([&](const std::string& asked, const std::string&) -> std::string {
        if (asked.ends_with("/upload")) return R"({"item": {"itemID": "1"}})";
        if (asked.ends_with("/submitJob")) return R"({"jobId": "1"})";
        if (asked.ends_with("/jobs/1"))
            return R"({"jobStatus": "vexaJobSucceeded", "results": {"bao": {"paramUrl": "bao"}}})";
        if (asked.ends_with("/bao")) return R"({"value": {"url": ")" + self + "/solution\"}}";
        return {packed.begin(), packed.end()};
    });
    self = service.url;
    // An address instead of a path makes the engine a remote one.
    engines_ = newEngineManager({{"Frame", self + "/rest/services/Adjust/GPServer/Adjust", ""}});
    compute(city, ("_bai=" + path("seen.bai")).c_str());
    // The description that was sent is kept by the "_bai" option, and shows an option that the
    // test didn't set.
    EXPECT_EQ(parseJson(readFile(path("seen.bai")))["options"]["verbose"], "false");
    const Table points = tableBehind(solutionPoints_.get());
    EXPECT_GT(points.count({.where = "ImageID = 0 AND Status = 1 AND Residual = 0.5"}), 10);
}

// Writes a file once an operation has come half of its way.
class HalfWay final : public Object<HalfWay, IRasterStatusEvent> {
public:
    explicit HalfWay(std::string file) : file_(std::move(file)) {}
    // The maximum is needed in Step(), so Start() has to come first.
    HRESULT Start(int32_t, int32_t maximum) override { return most_ = maximum, S_OK; }
    HRESULT Step(int32_t position) override {
        // Fires at exactly one half: with a maximum of 100 at position 50.
        if (2 * position == most_) replaceFile(file_, "");
        return S_OK;
    }
    HRESULT Stop() override { return S_OK; }

private:
    const std::string file_;
    int32_t most_ = 0;
};

TEST_F(AdjustmentTest, ShowsHowFarTheEngineIs) {
    const Ref<IRasterStatusEvent> half = make<HalfWay>(path("half"));
    // Progress is reported through this object, so the listener is attached to it and not to the
    // engine.
    const auto status = create<IConnectionPointContainer>(classes::RasterStatus);
    Ref<IConnectionPoint> events;
    uint32_t cookie = 0;
    check(status->FindConnectionPoint(IRasterStatusEvent::iid, events.out()));
    check(events->Advise(half.get(), &cookie));
    // The script writes 50 characters to its file of progress, which stand for 50 percent. Then it
    // waits for the file that HalfWay writes, up to 500 times 0.01 seconds. If nobody reports the
    // half, it ends without an answer and Execute() fails.
    engine("printf %50s > \"${2%.bao}.percent\"; for i in $(seq 500); do [ -e " + path("half") +
           " ] && echo done > \"$2\" && exit; sleep 0.01; done");
    replaceFile(path("a.bai"), "text");
    EXPECT_EQ(engines_->Execute(Bstr("Frame"), Bstr(path("a.bai")), Bstr(path("a.bao")), nullptr, nullptr), S_OK);
    // The listener is taken off again, so that later work doesn't call it.
    check(events->Unadvise(cookie));
}

TEST_F(AdjustmentTest, PacksWhatEnginesReadAndWrite) {
    // The engine turns the description into capitals and appends its third argument, so the answer
    // shows what it was given. The points are copied unchanged.
    engine("tr a-z A-Z < \"$1\" > \"$2\"; printf %s \"$3\" >> \"$2\"; cat \"${1%.bai}.bpf\" > \"${2%.bao}.brf\"");
    const auto run = [&](const char* from, const char* to) {
        return engines_->Execute(Bstr("frame"), Bstr(path(from)), Bstr(path(to)), Bstr("a=\"b c\""), nullptr);
    };
    replaceFile(path("a b.bai"), "text ");
    replaceFile(path("a b.bpf"), "x");
    ASSERT_EQ(run("a b.bai", "plain.bao"), S_OK);
    // The quotes in the arguments reach the engine as blanks: a="b c" becomes "a= b c " with a
    // blank at its end.
    EXPECT_EQ(readFile(path("plain.bao")), "TEXT a= b c ");
    ASSERT_EQ(run("a b.bai", "packed.boz"), S_OK);
    // The ending "boz" asks for a packed answer, and the two bytes are those with which gzip data
    // begins. The engine itself wrote plain text.
    EXPECT_EQ(readFile(path("packed.boz")).substr(0, 2), "\x1F\x8B");
    EXPECT_EQ(readFile(path("packed.brf")), "x");
    // The packed answer serves as the packed description of the next run. The engine must see it
    // unpacked, so the old text comes back in capitals with the arguments once more behind it.
    renameFile(path("packed.boz"), path("in.biz"));
    replaceFile(path("in.bpf"), "y");
    ASSERT_EQ(run("in.biz", "again.bao"), S_OK);
    EXPECT_EQ(readFile(path("again.bao")), "TEXT A= B C a= b c ");
    EXPECT_EQ(readFile(path("again.brf")), "y");
    // Twenty bytes are too few to unpack. The run has to fail and leave the answer of the run
    // before as it was.
    replaceFile(path("cut.biz"), readFile(path("in.biz")).substr(0, 20));
    EXPECT_EQ(run("cut.biz", "again.bao"), E_FAIL);
    EXPECT_EQ(readFile(path("again.bao")), "TEXT A= B C a= b c ");
    // Names that start with a dot would be left over from unfinished work, so none may remain, not
    // even after the failure.
    for (const std::string& name : listing()) EXPECT_NE(name[0], '.') << "what isn't finished goes";

    // Elements of another name are passed over. A relative path is taken from the given folder, an
    // address stays remote, and an engine may lack its name.
    const auto listed = adjustmentEngines(
        "<E><Other/><BlockAdjustmentEngine><Name>A</Name><Path>bin/a</Path></"
        "BlockAdjustmentEngine><BlockAdjustmentEngine>"
        "<Path>http://host/x</Path><Help>h</Help></BlockAdjustmentEngine></E>",
        "/opt");
    ASSERT_EQ(listed.size(), 2u);
    EXPECT_EQ(listed[0].path, "/opt/bin/a");
    EXPECT_TRUE(listed[1].isRemote());
    // A document that can't be parsed gives an empty list and no failure.
    EXPECT_TRUE(adjustmentEngines("<E>", "/opt").empty());
}

TEST(AdjustedModel, IsReadAsItWasWritten) {
    // Builds the model without a map and sends a single point through it in the given direction.
    const auto at = [](const Json& json, Coord from, vexaTransformDirection direction) {
        WKSPoint point{from.x, from.y};
        check(adjustedModel(json, nullptr)->Transform(direction, 1, &point));
        return Coord{point.x, point.y};
    };
    // x = 5 + 2 * 1 = 7 and y = 7 + 2 * 1 = 9.
    EXPECT_EQ(at({{"type", "Polynomial"}, {"parameters", {5, 2, 0, 7, 0, 2}}}, {1, 1}, TransformForward),
              (Coord{7, 9}));
    // The shifts are 1 in x and 2 in lines. Lines count down, so y goes from -20 to -22.
    EXPECT_EQ(at({{"type", "rpc"}, {"parameters", {1, 0, 0, 2, 0, 0}}}, {10, -20}, TransformReverse), (Coord{11, -22}));
    // Returns the code with which a model is refused, or S_OK if it was accepted.
    const auto refused = [](const Json& json) {
        try {
            adjustedModel(json, nullptr);
        } catch (const Failure& failure) {
            return failure.code();
        }
        return S_OK;
    };
    EXPECT_EQ(refused({{"type", "Polynomial"}, {"parameters", {1, 2, 3}}}), E_INVALIDARG);
    // An order far out of range has to be refused just like a wrong number of coefficients.
    EXPECT_EQ(refused({{"type", "Polynomial"}, {"order", 1000000}, {"parameters", {1, 2, 3}}}), E_INVALIDARG);
    EXPECT_EQ(refused({{"type", "RPC"}, {"parameters", {1, 2, 3}}}), E_FAIL);
    EXPECT_EQ(refused({{"type", "Frame"}, {"exterior elements", {1, 2, 3}}}), E_INVALIDARG);

    // A camera may have nothing but its rates. With a = b = 0 and c = 90 degrees the last rate is
    // atan2(1, 0), half of pi, which also shows the change from degrees to radians.
    const auto camera = adjustedModel({{"type", "Frame"}, {"delta exterior elements", {0, 0, 0, 0, 0, 90}}}, nullptr)
                            .query<IFrameXform5>();
    double rates[6]{};
    check(camera->QueryRollingShutterCorrection(rates));
    EXPECT_NEAR(rates[5], std::numbers::pi / 2, 1e-12);
}

// Two cameras are 0.2 apart and expose every 100 units, so nearness tells which pictures belong
// together. "left" is tilted by 30 degrees against "down", and the third exposure has a picture of
// "left" alone.
TEST(Rig, GroupsWhatExposesTogether) {
    std::vector<RigImage> images;
    for (int i = 0; i < 3; ++i) {
        const Vector3 centre{100.0 * i, 0, 50}, beside{100.0 * i + 0.2, 0, 50};
        images.push_back({"left", beside, rotationOf(0, 30, 10.0 * i, true)});
        if (i < 2) images.push_back({"down", centre, rotationOf(0, 0, 10.0 * i, true)});
    }
    const Rig rig = Rig::of(images, false);
    ASSERT_EQ(rig.exposures.size(), 3u);
    // The images are in the order left, down, left, down, left, so 2 and 3 are the two of the
    // second exposure.
    EXPECT_EQ(rig.members[2].exposure, rig.members[3].exposure);
    ASSERT_EQ(rig.boresights.size(), 2u);
    // There is one boresight for each camera. The one that looks down sets the orientation of the
    // rig and has no tilt; the other keeps its 30 degrees.
    EXPECT_NEAR(std::fabs(rig.boresights[0].phi), 30, 1);
    EXPECT_EQ(rig.boresights[1].phi, 0);
    // The last exposure has no picture that looks straight down, but its orientation is known all the same.
    EXPECT_LT(std::fabs(anglesOf(rig.exposures[2].rotation, true).phi), 6);
    // With true as the second argument nothing is shared between images, and each of the five has
    // a boresight of its own.
    EXPECT_EQ(Rig::of(images, true).boresights.size(), images.size());
}

}  // namespace
}  // namespace vexa

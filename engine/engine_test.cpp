#include "library/registration/base/test_block.h"
#include "platform/core/file.h"
#include "platform/core/json.h"
#include "platform/core/path.h"
#include "platform/core/process.h"
#include "platform/core/scratch.h"
#include "platform/geometry/shape.h"

#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

#include <cstring>
#include <map>
#include <numbers>
#include <random>
#include <set>

namespace vexa {
namespace {

struct Flight {
    Json options = Json::object();
    double focalLength = TestBlock::focalLength;  // as the description has it
    std::array<double, 6> lens{};                 // the true distortion of the photos, on the film
    bool vertical = false, controls = true;       // photos look straight down from one height; there are control points
    double aslant = 0;                            // degrees by which the photos look to the left instead
    // Metres by which recorded heights drift from west to east; factor for the heights of the ground.
    double rising = 0, hills = 1;
    bool angles = true;          // whether the recorded angles are right
    bool anyAngles = true;       // whether angles are recorded at all
    double typo = 0;             // error in the x of the first control point
    double above = 0;            // how much higher the survey's heights are than those of the photos
    double east = 0;             // how much farther east the survey has all places
    const char* unit = "Meter";  // of all places
    bool alone = false;          // there is a single control point
    double exact = 5;            // error of the recorded camera places, and their accuracy
    bool tellsAccuracy = true;   // whether the description has it
    bool guessed = false;        // the survey's places have nothing to do with the ground
    bool movedBefore = false;    // an earlier adjustment has moved the images to wrong places
    double compass = 0;          // degrees by which all headings are wrong
    double later = 0;            // how much higher the heights of the second half are recorded
    double wrong = 0;            // the share of sights that are about 40 pixels beside their points
};

constexpr double pixel = 0.01;  // on the film

TestBlock::Camera cameraOf(const Flight& flight, int image) {
    TestBlock::Camera camera = TestBlock::cameraOf(image);
    if (!flight.vertical) return camera;
    const double turn = flight.aslant * std::numbers::pi / 180, c = std::cos(turn), s = std::sin(turn);
    return {{camera.centre[0], camera.centre[1], TestBlock::level + TestBlock::flight},
            0,
            flight.aslant,
            0,
            {c, 0, -s, 0, 1, 0, s, 0, c}};
}

// The flight with cameras that are 5 m and 1 degree off, and control points at its corners and in its middle.
Json descriptionOf(const Flight& flight) {
    std::mt19937 random(7);
    const auto normal = [&] {
        double sum = -6;
        for (int i = 0; i < 12; ++i) sum += random() / 4294967296.0;
        return sum;
    };
    Json all = {
        {"projectName", "flight"}, {"options", flight.options}, {"adjustmentType", "Frame"}, {"images", Json::array()}};
    constexpr double middleX = (TestBlock::columns - 1) / 2.0, middleY = (TestBlock::rows - 1) / 2.0;
    for (int i = 0; i < TestBlock::images; ++i) {
        const TestBlock::Camera camera = cameraOf(flight, i);
        all["images"].push_back(
            {{"imageId", i + 1},
             {"name", TestBlock::nameOf(i)},
             {"XF",
              {{"type", "Frame"},
               {"perspectiveCenter",
                {camera.centre[0] + flight.exact * normal(), camera.centre[1] + flight.exact * normal(),
                 camera.centre[2] + flight.exact * normal() +
                     flight.rising * (camera.centre[0] - TestBlock::east) / 152 +
                     (i < TestBlock::images / 2 ? 0 : flight.later)}},
               {"averageZ", 300},
               {"APrioriAccuracyXYZ", flight.exact},
               {"omega", flight.angles ? camera.omega + normal() : 0},
               {"phi", flight.angles ? camera.phi + normal() : 0},
               {"kappa", flight.angles ? camera.kappa + flight.compass + normal() : i * 137 % 360},
               {"rotation", 1},
               {"polarity", -1},
               {"affine", {-middleX * pixel, pixel, 0, middleY * pixel, 0, pixel}},
               {"cameraId", "1"}}},
             {"tiepoints", Json::array()}});
        if (!flight.tellsAccuracy) all["images"].back()["XF"].erase("APrioriAccuracyXYZ");
        if (Json& now = all["images"].back(); flight.movedBefore) {
            now["initialXF"] = now["XF"];
            now["XF"]["perspectiveCenter"] = {camera.centre[0] / 2, camera.centre[1] / 2, camera.centre[2] + 90};
        }
        for (const char* angle : {"omega", "phi", "kappa"})
            if (!flight.anyAngles) all["images"].back()["XF"][angle] = 0;
    }
    std::vector<TestBlock::Point> seen = TestBlock::points(4);
    Json controls = Json::array();
    for (TestBlock::Point& point : seen) {
        point.ground[2] += (flight.hills - 1) * (point.ground[2] - TestBlock::level);
        for (int image = 0; image < TestBlock::images; ++image) {
            const TestBlock::Pixel at = TestBlock::pixelOf(cameraOf(flight, image), point.ground);
            if (at.column < 0 || at.column > TestBlock::columns || at.row < 0 || at.row > TestBlock::rows) continue;
            const double x = (at.column - middleX) * pixel, y = (middleY - at.row) * pixel, r2 = x * x + y * y;
            const double bent = 1 + r2 * (flight.lens[1] + r2 * flight.lens[2]);
            const double noise = flight.wrong > 0 && random() < flight.wrong * 4294967296.0 ? 40 : 0.3;
            all["images"][static_cast<size_t>(image)]["tiepoints"].push_back(
                {{"id", 0},
                 {"pointId", point.id},
                 {"x", middleX + bent * x / pixel + noise * normal()},
                 {"y", bent * y / pixel - middleY + noise * normal()},
                 {"z", 0}});
        }
        // Two points with a wrong coordinate that is marked not to count: the height of one, the place in plan of the
        // other.
        const bool isFlat = point.id == 270, isHeight = point.id == 350;
        if (flight.controls && (isFlat || isHeight || point.id % 500 == 20) && !(flight.alone && !controls.empty()))
            controls.push_back(
                {{"pointId", point.id},
                 {"type", isFlat || isHeight || point.id % 1000 == 20 ? 2 : 3},
                 {"x", point.ground[0] + (controls.empty() ? flight.typo : 0) + (isHeight ? 30 : 0) + flight.east},
                 {"y", point.ground[1] + (flight.guessed ? point.id % 7 * 40 : 0)},
                 {"z", point.ground[2] + flight.above + (isFlat ? 30 : 0)},
                 {"ds", isHeight ? -1 : 0.02},
                 {"dz", isFlat ? -2 : 0.02}});
    }
    all["cameras"] = {{{"cameraId", "1"},
                       {"focalLength", flight.focalLength * pixel},
                       {"pixelsize", pixel},
                       {"principalPoint", {0, 0}},
                       {"konradyType", 1},
                       {"konradyParameters", {0, 0, 0, 0, 0, 0}}}};
    all["GCPs"] = controls;
    all["srs"] = {{"name", "UTM 33"}, {"code", 32633}, {"unit", flight.unit}};
    return all;
}

// Runs the engine on a description, with a file of measurements if there is one, and returns its solution.
Json solutionOf(const Json& description, std::string& points, const std::string& measured = {}) {
    ScratchFileHelper scratch;
    const std::string stem = joinPath(scratch.makeFolder(), "flight"), name = stem + ".bai";
    replaceFile(name, description.dump());
    if (!measured.empty()) replaceFile(stem + ".bpf", measured);
    EXPECT_EQ(runProgram(ENGINE, {name, stem + ".bao", "numObjects=24"}), 0);
    const Json solution = parseJson(readFile(stem + ".bao"));
    readFileIfThere(stem + ".brf", points);
    EXPECT_GE(readFile(stem + ".percent").size(), 40u);
    return solution;
}

TEST(Engine, AdjustsFrames) {
    const struct {
        Flight flight;
        double angle, focalLength;
        const char* warning;
    } cases[]{
        {{}, 0.12, 7, ""},
        {{.options = {{"calibratef", "1"}}, .focalLength = 714}, 0.12, 7, ""},
        {{.options = {{"CameraCalibration", "1"}}, .lens = {0, -1.5e-3, 2e-5}}, 0.3, 7, ""},
        {{.options = {{"CalibrateF", "1"}}, .focalLength = 558},
         0.12,
         7,
         "Camera 1 got a focal length that is 26 % longer than recorded. If the recorded one is right, differences in "
         "height are as much too large"},
        {{.angles = false}, 0.12, 7, "The angles that images tell contradict what they show, and were found anew"},
        {{.movedBefore = true}, 0.12, 7, ""},
        {{.typo = 20}, 0.12, 7, "Control point 20 contradicts the images and takes no part."},
        {{.typo = 20, .above = -45}, 0.12, 7, "Control point 20 contradicts the images and takes no part."},
        {{.above = -45, .alone = true}, 1, 7, ""},
        {{.east = 12, .alone = true}, 1, 7, ""},
        {{.east = 7, .alone = true, .exact = 0.05}, 1, 7, ""},
        {{.typo = 40, .alone = true}, 2, 7, "Control point 20 contradicts the images and takes no part."},
        {{.east = 217}, 0.12, 7, "The control points lie far beside the images, which were all moved there"},
        {{.east = 1200, .unit = "Foot_US"},
         0.12,
         7,
         "The control points lie far beside the images, which were all moved there"},
        {{.above = 690, .alone = true},
         1,
         7,
         "The control points have other heights than the images, which were all lifted"},
        {{.east = 458000}, 2, 7, "Too many control points contradict the images, and none is used."},
        {{.guessed = true}, 2, 7, "Too many control points contradict the images, and none is used."},
        {{.exact = 100, .tellsAccuracy = false},
         0.3,
         7,
         "The control points contradict the places that images tell, which only count as good to 100 m."},
        {{.vertical = true, .controls = false, .aslant = 13, .anyAngles = false, .exact = 4}, 1.5, 7, ""},
        // A shifted principal point would explain a part of the angle.
        {{.options = {{"CameraCalibration", "1"}},
          .vertical = true,
          .controls = false,
          .aslant = 15,
          .anyAngles = false,
          .exact = 3},
         1.5,
         7,
         "The images don't settle the focal length of camera 1, which stays as it was."},
        {{.vertical = true, .controls = false, .rising = 35, .hills = 4, .anyAngles = false, .exact = 4}, 9, 7, ""},
        {{.controls = false, .exact = 2, .compass = 15}, 0.6, 7, ""},
        {{.controls = false, .exact = 1, .later = 15}, 0.9, 7, ""},
        // Photos that look straight down fit any focal length, as the ground may lie at any depth.
        {{.options = {{"CalibrateF", "1"}}, .focalLength = 714, .vertical = true, .controls = false},
         5,
         7.14,
         "The images don't settle the focal length of camera 1, which stays as it was."},
        {{.options = {{"CalibrateF", "1"}}, .vertical = true, .controls = false, .wrong = 0.1},
         5,
         7,
         "The images don't settle the focal length of camera 1, which stays as it was."},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.flight.options.dump());
        std::string points;
        const Json solution = solutionOf(descriptionOf(one.flight), points);
        const std::string warning = solution["warnings"].empty() ? "" : solution["warnings"][0].get<std::string>();
        EXPECT_EQ(warning.substr(0, std::min(warning.find(" They see"), warning.find(':'))), one.warning);
        ASSERT_EQ(solution["adjustments"].size(), size_t(TestBlock::images));
        for (const Json& image : solution["adjustments"]) {
            const int i = image["imageId"].get<int>() - 1;
            const TestBlock::Camera camera = cameraOf(one.flight, i);
            const Json &found = image["XF"]["exterior elements"],
                       &by = image["XF"]["posteriori accuracy of exterior elements"];
            const double shift[]{one.flight.east < 2000 ? one.flight.east : 0, 0, one.flight.above};
            for (size_t k = 0; k < 3 && one.flight.controls; ++k)
                EXPECT_LT(std::fabs(found[k].get<double>() - camera.centre[k] - shift[k]), 3.5 * by[k].get<double>())
                    << i;
            EXPECT_NEAR(found[3].get<double>(), camera.omega, one.angle) << i;
            EXPECT_NEAR(found[4].get<double>(), camera.phi, one.angle) << i;
            EXPECT_NEAR(std::remainder(found[5].get<double>() - camera.kappa, 360), 0, one.angle) << i;
            EXPECT_NEAR(image["XF"]["interior elements"]["f"].get<double>(), one.focalLength, 0.01 * one.focalLength);
            EXPECT_NEAR(image["RMS"].get<double>(), 0.25, 0.07);
        }
    }
}

// A mark that was measured six pixels beside its place pulls the images there, so that it hardly contradicts them.
TEST(Engine, NamesTheControlPointThatLiesALittleBesideItsMark) {
    Json flight = descriptionOf({.typo = 1.2});
    flight["GCPs"][0]["name"] = "North";
    std::string points;
    const Json solution = solutionOf(flight, points);
    ASSERT_EQ(solution["warnings"].size(), 1u);
    const std::string warning = solution["warnings"][0];
    EXPECT_TRUE(warning.starts_with("Control point North lies ")) << warning;
    EXPECT_NEAR(std::stod(warning.substr(warning.find(" lies ") + 6)), 1.2, 0.5) << warning;
}

// Rows that are read one after the other while a drone flies on shorten all photos, so that no control point fits well.
TEST(Engine, NamesNoRightControlPointWhereAllAreMissed) {
    Json flight = descriptionOf({});
    for (Json& image : flight["images"])
        for (Json& point : image["tiepoints"]) point["y"] = 0.99 * point["y"].get<double>();
    std::string points;
    EXPECT_EQ(solutionOf(flight, points)["warnings"], Json::array());
}

// Three photos of moving water contradict each other, and share too few points with photos that have a place.
TEST(Engine, TellsWhatPhotosWithoutAPlaceLack) {
    constexpr size_t first = TestBlock::images - 3, moving = 20, others = 3;
    Json flight = descriptionOf({.controls = false});
    std::map<int, size_t> seenBy;  // how many of the three photos see a point
    for (size_t i = first; i < flight["images"].size(); ++i)
        for (const Json& point : flight["images"][i]["tiepoints"]) ++seenBy[point["pointId"].get<int>()];
    std::set<int> water;
    for (const auto& [point, count] : seenBy)
        if (count == 3 && water.size() < moving) water.insert(point);
    ASSERT_EQ(water.size(), moving);
    std::mt19937 random(5);
    for (size_t i = 0; i < flight["images"].size(); ++i) {
        Json left = Json::array();
        size_t otherCount = 0;
        for (Json point : flight["images"][i]["tiepoints"]) {
            const int id = point["pointId"];
            const bool isWater = water.contains(id);
            if (i < first ? isWater : !isWater && (seenBy[id] > 1 || ++otherCount > others)) continue;
            if (isWater) {
                point["x"] = random() % TestBlock::columns;
                point["y"] = -static_cast<double>(random() % TestBlock::rows);
            }
            left.push_back(point);
        }
        flight["images"][i]["tiepoints"] = left;
    }
    std::string points;
    const std::string warnings = solutionOf(flight, points)["warnings"].dump();
    for (size_t i = first; i < flight["images"].size(); ++i)
        EXPECT_NE(warnings.find(TestBlock::nameOf(static_cast<int>(i)) + " shares too few points with others."),
                  std::string::npos)
            << warnings;
}

// All places are in feet then. Accuracies of control points and their errors are in metres on any map.
TEST(Engine, FindsTheSamePlacesInFeet) {
    constexpr double foot = 0.3048;
    const Json metres = descriptionOf({});
    Json feet = metres;
    feet["srs"]["unit"] = "Foot";
    for (Json& image : feet["images"]) {
        for (const char* name : {"averageZ", "APrioriAccuracyXYZ"})
            image["XF"][name] = image["XF"][name].get<double>() / foot;
        for (Json& value : image["XF"]["perspectiveCenter"]) value = value.get<double>() / foot;
    }
    for (Json& point : feet["GCPs"])
        for (const char* name : {"x", "y", "z"}) point[name] = point[name].get<double>() / foot;
    std::string points;
    const Json expected = solutionOf(metres, points), found = solutionOf(feet, points);
    for (size_t i = 0; i < size_t{TestBlock::images}; ++i)
        for (size_t k = 0; k < 3; ++k)
            EXPECT_NEAR(found["adjustments"][i]["XF"]["exterior elements"][k].get<double>() * foot,
                        expected["adjustments"][i]["XF"]["exterior elements"][k].get<double>(), 1e-3)
                << i;
    for (const char* name : {"controlRMS", "checkRMS"})
        for (const size_t k : {0, 1})
            EXPECT_NEAR(found["quality"][name][k].get<double>(), expected["quality"][name][k].get<double>(), 1e-4)
                << name;
}

// Many try the system with a handful of photos first.
TEST(Engine, KeepsLensesThatFewPhotosDontSettle) {
    Json flight = descriptionOf({.options = {{"CameraCalibration", "1"}}, .vertical = true, .controls = false});
    for (const size_t photos : {2, 3, 4, 5, 6}) {
        Json few = flight;
        few["images"].erase(few["images"].begin() + static_cast<ptrdiff_t>(photos), few["images"].end());
        std::string points;
        const Json solution = solutionOf(few, points);
        ASSERT_EQ(solution["adjustments"].size(), photos);
        EXPECT_FALSE(solution["warnings"].empty());
        for (const Json& image : solution["adjustments"]) {
            EXPECT_DOUBLE_EQ(image["XF"]["interior elements"]["f"].get<double>(), TestBlock::focalLength * pixel);
            for (const int angle : {3, 4})
                EXPECT_LT(std::fabs(image["XF"]["exterior elements"][angle].get<double>()), 4);
        }
    }
}

// Cameras without recorded angles are assumed to look straight down. This is one assumption for all of them. If it counted
// once for each camera, the ground below a few oblique photos would slope. Photos of another site, which share no points
// with them, say nothing of it.
TEST(Engine, FindsThatFewPhotosLookAside) {
    constexpr double aslant = 15;
    Json few = descriptionOf({.vertical = true, .controls = false, .aslant = aslant, .anyAngles = false, .exact = 3});
    few["images"].erase(few["images"].begin() + 12, few["images"].end());
    const Json others = descriptionOf({.vertical = true, .controls = false, .anyAngles = false, .exact = 3});
    for (const bool besideOthers : {false, true}) {
        SCOPED_TRACE(besideOthers);
        if (besideOthers)
            for (Json image : others["images"]) {
                image["imageId"] = image["imageId"].get<int>() + 100;
                Json& east = image["XF"]["perspectiveCenter"][0];
                east = east.get<double>() + 3000;
                for (Json& point : image["tiepoints"]) point["pointId"] = point["pointId"].get<int>() + 100000;
                few["images"].push_back(image);
            }
        std::string points;
        const Json solution = solutionOf(few, points);
        ASSERT_EQ(solution["adjustments"].size(), few["images"].size());
        for (const Json& image : solution["adjustments"])
            EXPECT_NEAR(image["XF"]["exterior elements"][4].get<double>(),
                        image["imageId"].get<int>() > 100 ? 0 : aslant, 2);
    }
}

// Four points that a phone has measured contradict the images, which would lean and grow to fit some of them.
TEST(Engine, KeepsTheShapeOfABlockWhereFewControlPointsAreRough) {
    constexpr double errors[][4][3]{{{8, -6, 18}, {-10, 4, -16}, {2, 12, 14}, {6, -12, -18}},
                                    {{-1, -3, 7}, {12, 7, -1}, {-3, 7, -6}, {-2, 2, 2}}};
    for (const auto& errorsOfPoints : errors) {
        Json flight = descriptionOf({.exact = 1, .tellsAccuracy = false});
        Json controls = Json::array();
        for (Json point : flight["GCPs"]) {
            if (controls.size() == 4 || point["type"] != 2 || point["ds"] < 0 || point["dz"] < 0) continue;
            for (size_t k = 0; k < 3; ++k) {
                Json& number = point[std::array{"x", "y", "z"}[k]];
                number = number.get<double>() + errorsOfPoints[controls.size()][k];
            }
            controls.push_back(point);
        }
        flight["GCPs"] = controls;
        std::string points;
        const Json solution = solutionOf(flight, points);
        for (int i = 0; i < TestBlock::images; ++i) {
            const Json& place = solution["adjustments"][static_cast<size_t>(i)]["XF"]["exterior elements"];
            for (size_t k = 0; k < 3; ++k)
                EXPECT_NEAR(place[k].get<double>(), TestBlock::cameraOf(i).centre[k], 4)
                    << i << " " << solution["warnings"];
        }
    }
}

// The description tells 875 pixels, and the truth is 700. Few points contradict that only a little.
TEST(Engine, FindsAFocalLengthThatWasToldWrongForFewPhotos) {
    Json few = descriptionOf({.options = {{"CalibrateF", "1"}}, .focalLength = 875, .controls = false, .exact = 1});
    few["images"].erase(few["images"].begin() + 5, few["images"].end());
    for (Json& image : few["images"]) {
        Json points = Json::array();
        for (const Json& point : image["tiepoints"])
            if (point["pointId"].get<int>() % 32 == 0) points.push_back(point);
        image["tiepoints"] = points;
    }
    std::string points;
    const Json solution = solutionOf(few, points);
    EXPECT_NE(solution["warnings"].dump().find(
                  "shorter than recorded. If the recorded one is right, differences in height are as much too small"),
              std::string::npos);
    for (const Json& image : solution["adjustments"])
        EXPECT_NEAR(image["XF"]["interior elements"]["f"].get<double>(), TestBlock::focalLength * pixel, 0.5);
}

// An earlier adjustment has found the length, and warned of it.
TEST(Engine, WarnsAgainOfAFocalLengthThatWasRecordedOtherwise) {
    Json flight = descriptionOf({.options = {{"CalibrateF", "1"}}});
    flight["cameras"][0]["firstFocalLength"] = 0.74 * TestBlock::focalLength * pixel;
    std::string points;
    const std::string warnings = solutionOf(flight, points)["warnings"].dump();
    EXPECT_NE(warnings.find("% longer than recorded"), std::string::npos) << warnings;
}

// All photos have the same small errors, which the lens doesn't explain. They look straight down on level ground from about
// one height, so that exact places seem to settle a focal length that is 2 % off, and the ground goes with it.
TEST(Engine, KeepsToAFocalLengthThatWasMeasuredInThisLens) {
    Json level = descriptionOf(
        {.options = {{"CameraCalibration", "1"}}, .vertical = true, .controls = false, .hills = 0, .exact = 0.03});
    for (Json& image : level["images"]) {
        // A higher camera shows all points nearer to the middle.
        const double higher = std::sin(2.0 * image["imageId"].get<int>()),
                     scale = TestBlock::flight / (TestBlock::flight + higher);
        Json& height = image["XF"]["perspectiveCenter"][2];
        height = height.get<double>() + higher;
        for (Json& point : image["tiepoints"]) {
            constexpr double middleX = (TestBlock::columns - 1) / 2.0, middleY = (1 - TestBlock::rows) / 2.0;
            const double x = std::lerp(middleX, point["x"].get<double>(), scale),
                         y = std::lerp(middleY, point["y"].get<double>(), scale);
            point["x"] = x + 0.4 * std::cos(x / 90) * std::cos(y / 110);
            point["y"] = y + 0.4 * std::sin(x / 120) * std::cos(y / 80);
        }
    }
    // Cameras at different heights above hills show that a length is wrong: then it doesn't count.
    const Json steep = descriptionOf({.options = {{"CameraCalibration", "1"}}, .controls = false, .exact = 0.03});
    constexpr double length = TestBlock::focalLength * pixel;
    const struct {
        const Json& flight;
        double present, measured;  // parts of the true length; the present one is that of an earlier adjustment
    } cases[]{{level, 1, 1}, {level, 1.02, 1}, {steep, 1.06, 1.06}};
    for (const auto& [described, present, measured] : cases) {
        SCOPED_TRACE(present);
        Json flight = described;
        flight["cameras"][0]["focalLength"] = present * length;
        flight["cameras"][0]["measuredFocalLength"] = measured * length;
        std::string points;
        const Json solution = solutionOf(flight, points);
        EXPECT_NEAR(solution["adjustments"][0]["XF"]["interior elements"]["f"].get<double>() / length, 1, 0.005);
        if (&described == &level) {
            EXPECT_NEAR(solution["gravityCenter"][0]["z"].get<double>(), TestBlock::level, 0.5);
        }
    }
}

// A brighter copy of a photo shares more points with it than any neighbour does, and none of these points tells where
// the ground is.
TEST(Engine, AdjustsPhotosThatWereTakenInOnePlace) {
    Json flight = descriptionOf({.controls = false}), photos = Json::array();
    std::mt19937 random(8);
    int point = 100000;
    for (int i = 0; i < TestBlock::frames; ++i) {
        Json photo = flight["images"][static_cast<size_t>(i)];
        for (size_t more = photo["tiepoints"].size() * 3 / 2; more > 0; --more)
            photo["tiepoints"].push_back({{"pointId", ++point},
                                          {"x", random() % TestBlock::columns},
                                          {"y", -double(random() % TestBlock::rows)}});
        photos.push_back(photo);
        photo["imageId"] = i + 101;
        for (Json& seen : photo["tiepoints"]) seen["x"] = seen["x"].get<double>() + random() % 100 * 0.002;
        photos.push_back(photo);
    }
    flight["images"] = photos;
    std::string points;
    const Json solution = solutionOf(flight, points);
    EXPECT_TRUE(solution["warnings"].empty()) << solution["warnings"];
    ASSERT_EQ(solution["adjustments"].size(), photos.size());
    for (const Json& image : solution["adjustments"]) EXPECT_LT(image["RMS"].get<double>(), 0.4);
}

// Heights that drift don't tell how the map is tilted, and the cameras together only do to a degree or two.
TEST(Engine, TellsWhenNothingSettlesHowTheMapIsTilted) {
    for (const bool oneHeading : {false, true}) {
        Json flight = descriptionOf({.controls = false});
        for (size_t i = 0; i < size_t(TestBlock::images); ++i) {
            Json& image = flight["images"][i];
            Json& height = image["XF"]["perspectiveCenter"][2];
            height = height.get<double>() + 100 * static_cast<double>(i) / TestBlock::images;
            if (oneHeading)
                // All angles are 0 when none were recorded.
                for (const char* angle : {"omega", "phi", "kappa"}) image["XF"][angle] = 0;
            if (!oneHeading || i / TestBlock::frames != 1) continue;  // the strip that was flown back
            for (Json& point : image["tiepoints"]) {
                point["x"] = TestBlock::columns - 1 - point["x"].get<double>();
                point["y"] = 1 - TestBlock::rows - point["y"].get<double>();
            }
        }
        std::string points;
        const Json solution = solutionOf(flight, points);
        for (const Json& image : solution["adjustments"]) {
            const TestBlock::Camera camera = TestBlock::cameraOf(image["imageId"].get<int>() - 1);
            const Json& found = image["XF"]["exterior elements"];
            EXPECT_NEAR(found[3].get<double>(), camera.omega, 1.5);
            EXPECT_NEAR(found[4].get<double>(), camera.phi, 1.5);
        }
        EXPECT_TRUE(solution["errors"].empty()) << solution["errors"];
        ASSERT_EQ(solution["warnings"].size(), 2u) << solution["warnings"];
        EXPECT_TRUE(solution["warnings"][0].get<std::string>().starts_with("The heights that images tell contradict"))
            << solution["warnings"];
    }
}

// The last photo was taken in the same place as the first one, and shares points with no other. Seen from a single place,
// points don't tell where the ground is.
TEST(Engine, TellsWhatAPhotoWithManyPointsLacks) {
    Json flight = descriptionOf({.controls = false});
    Json &first = flight["images"][0], last = first;
    last["imageId"] = 101;
    last["name"] = "last";
    last["tiepoints"] = Json::array();
    for (int i = 0; i < 100; ++i)
        for (Json* image : {&first, &last})
            (*image)["tiepoints"].push_back(
                {{"pointId", 100000 + i}, {"x", 40 + i % 10 * 60}, {"y", -40 - i / 10 * 40}});
    flight["images"].push_back(last);
    std::string points;
    const Json solution = solutionOf(flight, points);
    EXPECT_EQ(solution["warnings"], Json({"Image last shares its points with one other image each: its place takes "
                                          "points that three images see."}));
}

// Points are wrong when, for example, photos were replaced after the search for tie points.
TEST(Engine, RefusesPointsThatContradictOneAnother) {
    Json flight = descriptionOf({.controls = false});
    std::mt19937 random(3);
    for (Json& image : flight["images"])
        for (Json& point : image["tiepoints"]) {
            point["x"] = random() % TestBlock::columns;
            point["y"] = -double(random() % TestBlock::rows);
        }
    ScratchFileHelper scratch;
    const std::string name = joinPath(scratch.makeFolder(), "flight.bai");
    replaceFile(name, flight.dump());
    EXPECT_NE(runProgram(ENGINE, {name, name + ".bao", "numObjects=24"}), 0);
    EXPECT_FALSE(fileExists(name + ".bao"));
}

// Three looks at one piece of land, from the north, from above and from the south; their models are some pixels off.
TEST(Engine, AdjustsSatelliteImages) {
    std::mt19937 random(9);
    const auto some = [&](double most) { return (random() / 4294967296.0 * 2 - 1) * most; };
    Json all = {
        {"options", Json::object()}, {"adjustmentType", "RPC"}, {"images", Json::array()}, {"GCPs", Json::array()}};
    constexpr double offsets[3][2]{{12, -7}, {-5, 9}, {3, 4}}, lean[]{0.4, 0, -0.35};
    for (int i = 0; i < 3; ++i) {
        // Line and sample are linear in latitude, longitude and height.
        std::vector<double> model(90);
        const double head[]{5000, 5000, 47, 12, 500, 5000, 5000, 0.05, 0.07, 500};
        std::copy(std::begin(head), std::end(head), model.begin());
        model[10 + 2] = -1;
        model[10 + 3] = 0.1 * lean[i];
        model[30] = 1;
        model[50 + 1] = 1;
        model[70] = 1;
        all["images"].push_back(
            {{"imageId", i + 1}, {"XF", {{"type", "RPC"}, {"parameters", model}}}, {"tiepoints", Json::array()}});
    }
    std::vector<double> heights{NAN};
    for (int point = 1; point <= 120; ++point) {
        const double x = some(0.9), y = some(0.9), z = some(0.5);
        heights.push_back(500 + 500 * z);
        for (int i = 0; i < 3; ++i) {
            const double line = 5000 + 5000 * (-y + 0.1 * lean[i] * z), sample = 5000 + 5000 * x;
            all["images"][static_cast<size_t>(i)]["tiepoints"].push_back({{"pointId", point},
                                                                          {"x", sample + offsets[i][0] + some(0.3)},
                                                                          {"y", -(line + offsets[i][1] + some(0.3))}});
        }
        if (point % 20 == 0)
            all["GCPs"].push_back({{"pointId", point},
                                   {"type", 2},
                                   {"x", 12 + 0.07 * x},
                                   {"y", 47 + 0.05 * y},
                                   {"z", heights.back()},
                                   {"ds", 0.1},
                                   {"dz", 0.1}});
    }
    std::string points;
    const Json solution = solutionOf(all, points);
    ASSERT_EQ(solution["adjustments"].size(), 3u);
    for (const Json& image : solution["adjustments"]) {
        const Json& p = image["XF"]["parameters"];
        const double* offset = offsets[image["imageId"].get<int>() - 1];
        EXPECT_NEAR(p[0].get<double>() + 5000 * (p[1].get<double>() + p[2].get<double>()), offset[0], 0.5);
        EXPECT_NEAR(p[3].get<double>() + 5000 * (p[4].get<double>() + p[5].get<double>()), offset[1], 0.5);
        EXPECT_LT(image["RMS"].get<double>(), 0.4);
    }

    // Two images agree on a wrong match whose rays meet high above the ground or deep below it. Only an elevation
    // raster tells.
    all["images"].erase(2);
    all["GCPs"].clear();
    for (Json& image : all["images"])
        for (Json& point : image["tiepoints"]) {
            const auto id = point["pointId"].get<size_t>();
            point["groundZ"] = heights[id];
            if (id % 10 == 0 && image["imageId"] == 1) point["y"] = point["y"].get<double>() + 300;
        }
    const Json overGround = solutionOf(all, points);
    ASSERT_EQ(overGround["adjustments"].size(), 2u);
    for (const Json& image : overGround["adjustments"]) EXPECT_LT(image["RMS"].get<double>(), 0.4);
}

// The image lies where most of its control points say, and isn't pulled towards the wrong one.
TEST(Engine, LeavesAWrongPointOfASatelliteImageOut) {
    std::vector<double> model(90);
    const double head[]{5000, 5000, 47, 12, 500, 5000, 5000, 0.05, 0.07, 500};
    std::copy(std::begin(head), std::end(head), model.begin());
    model[10 + 2] = -1;
    model[30] = 1;
    model[50 + 1] = 1;
    model[70] = 1;
    Json image = {{"imageId", 1}, {"XF", {{"type", "RPC"}, {"parameters", model}}}}, known;
    constexpr double places[][2]{{-0.8, 0.7}, {0.6, 0.8}, {0.7, -0.6}, {-0.5, -0.9}};
    for (int point = 1; const auto& [x, y] : places) {
        image["tiepoints"].push_back({{"pointId", point}, {"x", 5012 + 5000 * x}, {"y", 5000 * y - 4993}});
        known.push_back({{"pointId", point},
                         {"type", 2},
                         {"x", 12 + 0.07 * (x + (point == 1 ? 0.02 : 0))},
                         {"y", 47 + 0.05 * y},
                         {"z", 500}});
        ++point;
    }
    std::string points;
    const Json solution = solutionOf(
        {{"options", Json::object()}, {"adjustmentType", "RPC"}, {"images", {image}}, {"GCPs", known}}, points);
    EXPECT_EQ(solution["warnings"].size(), 1u) << solution["warnings"];
    const Json& p = solution["adjustments"][0]["XF"]["parameters"];
    EXPECT_NEAR(p[0].get<double>() + 5000 * (p[1].get<double>() + p[2].get<double>()), 12, 1);
    EXPECT_NEAR(p[3].get<double>() + 5000 * (p[4].get<double>() + p[5].get<double>()), -7, 1);
}

// An area whose ground lies 123 m above the zero height of the models, without control points. Exact models determine
// everything when they look from several sides. From one side nothing determines the heights, so that heights and
// places stay about where they were.
TEST(Engine, KeepsSatelliteImagesInPlaceWithoutControlPoints) {
    struct Look {
        double east, north;      // centre of the image, in half images
        double toEast, toNorth;  // metres by which points move in the image for each metre of height
    };
    const std::vector<Look> pair{{0, 0, 0.05, 0.35}, {0, 0, 0.02, -0.3}}, usual{{0, 0, 0.05, 0.2}, {0, 0, 0.02, -0.2}},
        narrow{{0, 0, 0.05, 0.15}, {0, 0, 0.02, -0.15}}, narrowest{{0, 0, 0.05, 0.1}, {0, 0, 0.02, -0.1}},
        strip{{0, 0, 0.2, 0.05}, {0, 1.6, 0.2, 0.05}, {0, 3.2, 0.2, 0.05}},
        strips{{0, 0, 0.25, 0.05},     {0, 1.6, 0.25, 0.05},   {0, 3.2, 0.25, 0.05},
               {1.6, 0.1, 0.12, 0.08}, {1.6, 1.7, 0.12, 0.08}, {1.6, 3.3, 0.12, 0.08}},
        sides{{0, 0, 0, 0.4}, {0, 0, 0, -0.4}, {0, 0, -0.4, 0}, {0, 0, 0.4, 0}, {0, 0, 0, 0}};
    const struct {
        const char* name;
        const std::vector<Look>& looks;
        double off;         // largest error of the models, in pixels of 1 m
        bool heights;       // whether the images lie over an elevation raster
        double up, beside;  // largest errors of points in height and in plan, in metres
    } cases[]{{"pair", pair, 0, false, 2, 1.5},
              {"pair", pair, 30, false, 80, 10},
              {"pair at 0.4", usual, 0, false, 2.5, 1.5},
              {"pair at 0.3", narrow, 0, false, 3, 1.5},
              {"pair at 0.2", narrowest, 0, false, 4.5, 1.5},
              {"strip", strip, 0, false, 155, 35},
              {"strip", strip, 30, false, 155, 35},
              {"strip", strip, 30, true, 6, 10},
              {"strips", strips, 0, false, 80, 20},
              {"strips", strips, 30, false, 155, 40},
              {"strips", strips, 30, true, 6, 10},
              {"sides", sides, 0, false, 3, 1.5},
              {"sides", sides, 30, false, 65, 10}};
    constexpr double degreesEast = 1 / 75960.0, degreesNorth = 1 / 111180.0, half = 5000, level = 177, scale = 500;
    for (const auto& one : cases) {
        SCOPED_TRACE(std::string(one.name) + ", " + std::to_string(one.off) + (one.heights ? ", heights" : ""));
        std::mt19937 random(5);
        const auto some = [&](double most) { return (random() / 4294967296.0 * 2 - 1) * most; };
        Json all = {
            {"options", Json::object()}, {"adjustmentType", "RPC"}, {"images", Json::array()}, {"GCPs", Json::array()}};
        std::vector<Coord> off;
        for (const Look& look : one.looks) {
            std::vector<double> model(90);
            const double head[]{half,
                                half,
                                47 + look.north * half * degreesNorth,
                                12 + look.east * half * degreesEast,
                                level,
                                half,
                                half,
                                half * degreesNorth,
                                half * degreesEast,
                                scale};
            std::copy(std::begin(head), std::end(head), model.begin());
            model[10 + 2] = -1;
            model[10 + 3] = -look.toNorth * scale / half;
            model[30] = 1;
            model[50 + 1] = 1;
            model[50 + 3] = look.toEast * scale / half;
            model[70] = 1;
            off.push_back({some(one.off), some(one.off)});
            all["images"].push_back({{"imageId", off.size()},
                                     {"XF", {{"type", "RPC"}, {"parameters", model}}},
                                     {"tiepoints", Json::array()}});
        }
        std::vector<std::array<double, 3>> truth;
        for (int point = 1; point <= 1500; ++point) {
            const double x = half * (0.8 + some(1.8)), y = half * (1.6 + some(2.6)),
                         z = 300 + 40 * std::sin(x / 1700) + 30 * std::cos(y / 1300);
            truth.push_back({x, y, z});
            for (size_t i = 0; i < one.looks.size(); ++i) {
                const Look& look = one.looks[i];
                const double column = half + x - look.east * half + look.toEast * (z - level),
                             row = half - (y - look.north * half) - look.toNorth * (z - level);
                if (std::fabs(column - half) > half || std::fabs(row - half) > half) continue;
                Json seen = {
                    {"pointId", point}, {"x", column + off[i].x + some(0.3)}, {"y", -(row + off[i].y + some(0.3))}};
                if (one.heights) seen["groundZ"] = z + some(2);
                all["images"][i]["tiepoints"].push_back(seen);
            }
        }
        std::string points;
        const Json solution = solutionOf(all, points);
        ASSERT_EQ(solution["adjustments"].size(), one.looks.size());
        EXPECT_EQ(solution["warnings"].size(), (&one.looks == &strip || &one.looks == &strips) && !one.heights)
            << solution["warnings"];
        double up = 0, beside = 0;
        for (const Json& point : solution["gps"]) {
            if (!point.contains("z")) continue;  // only one image sees it
            const std::array<double, 3>& place = truth[point["pointId"].get<size_t>() - 1];
            up = std::max(up, std::fabs(point["z"].get<double>() - place[2]));
            beside = std::max(beside, std::hypot((point["x"].get<double>() - 12) / degreesEast - place[0],
                                                 (point["y"].get<double>() - 47) / degreesNorth - place[1]));
        }
        EXPECT_LT(up, one.up);
        EXPECT_LT(beside, one.beside);
    }
}

// Two maps side by side over control points. The second lies 8 m off and is rotated a little.
TEST(Engine, FitsMapsToOneAnother) {
    std::mt19937 random(4);
    const auto some = [&](double most) { return (random() / 4294967296.0 * 2 - 1) * most; };
    Json all = {{"options", {{"verbose", "true"}}},
                {"adjustmentType", "POLYORD"},
                {"GCPs", Json::array()},
                {"srs", {{"unit", "Meter"}}}};
    all["images"] = {{{"imageId", 1}, {"tiepoints", Json::array()}}, {{"imageId", 2}, {"tiepoints", Json::array()}}};
    const auto off = [](double x, double y) {
        return Coord{x + 8 + 0.001 * (y - 5200000), y - 3 - 0.001 * (x - 412000)};
    };
    for (int point = 1; point <= 200; ++point) {
        const double x = 412000 + some(1000), y = 5200000 + some(500);
        if (x < 412200)
            all["images"][0]["tiepoints"].push_back({{"pointId", point}, {"x", x + some(0.1)}, {"y", y + some(0.1)}});
        const Coord at = off(x, y);
        const double wrong = point % 40 == 1 ? 30 : 0;
        if (x > 411800)
            all["images"][1]["tiepoints"].push_back(
                {{"pointId", point}, {"x", at.x + some(0.1) + wrong}, {"y", at.y + some(0.1)}});
        if (point % 10 == 0) all["GCPs"].push_back({{"pointId", point}, {"type", 2}, {"x", x}, {"y", y}, {"z", 300}});
    }
    std::string points;
    const Json solution = solutionOf(all, points);
    const Json& p = solution["adjustments"][1]["XF"]["parameters"];
    ASSERT_EQ(p.size(), 12u);
    for (const double x : {411900.0, 412900.0}) {
        const Coord at = off(x, 5200100);
        const auto way = [&](size_t first, Coord from) {
            return p[first].get<double>() + p[first + 1].get<double>() * from.x + p[first + 2].get<double>() * from.y;
        };
        EXPECT_NEAR(way(0, at), x, 0.2);
        EXPECT_NEAR(way(3, at), 5200100, 0.2);
        EXPECT_NEAR(way(6, {x, 5200100}), at.x, 0.2);
    }
    EXPECT_LT(solution["adjustments"][1]["RMS"].get<double>(), 0.2);
    EXPECT_EQ(solution["gps"].size(), 200u) << "who reads flat blocks looks for points nowhere else";
    EXPECT_TRUE(points.empty());
    EXPECT_TRUE(solution["messages"].empty());

    all["adjustmentType"] = "POLYORD0";
    for (Json& image : all["images"]) image["columns"] = image["rows"] = 6000;
    const Json shifted = solutionOf(all, points);
    ASSERT_EQ(shifted["messages"].size(), 1u);
    EXPECT_TRUE(shifted["messages"][0].get<std::string>().starts_with("Images are turned or stretched"));
    Json turned = all;
    turned["options"]["TurnMaps"] = "1";
    for (Json& point : turned["images"][1]["tiepoints"]) {
        const auto x = point["x"].get<double>(), y = point["y"].get<double>();
        point["x"] = x + 0.01 * (y - 5200000);
        point["y"] = y - 0.01 * (x - 412000);
    }
    const Json fitted = solutionOf(turned, points);
    EXPECT_LT(fitted["adjustments"][1]["RMS"].get<double>(), 0.2);
    EXPECT_TRUE(fitted["messages"].empty());

    // A single link shifts a map, and neither rotates nor bends it.
    all["adjustmentType"] = "POLYORD1";
    Json link = all["images"][0]["tiepoints"][9];
    const auto x = link["x"].get<double>(), y = link["y"].get<double>();
    link["x"] = x + 4;
    all["images"].push_back({{"imageId", 3}, {"columns", 6000}, {"rows", 6000}, {"tiepoints", Json::array({link})}});
    const Json joined = solutionOf(all, points);
    const Json& way = joined["adjustments"][2]["XF"]["parameters"];
    EXPECT_NEAR(way[0].get<double>() + way[1].get<double>() * (x + 500) + way[2].get<double>() * y, x + 496, 1);
}

// Four tiles of one picture, which fit each other exactly once they are shifted. There are no heights. Only control
// points tell of the survey, and only one tile shows each of them.
TEST(Engine, JudgesControlPointsOfMapsByOneAnother) {
    constexpr Coord offsets[]{{3, -2}, {-1, 4}, {0, -3}, {-2, 1}},
        noise[]{{0.3, 0.1}, {-0.2, 0.3}, {0.1, -0.3}, {-0.2, -0.1}};
    const struct {
        const char *type, *unit;
        bool controls;
    } cases[]{{"POLYORD0", "Meter", true}, {"POLYORD0", "Degree", true}, {"POLYORD1", "Meter", false}};
    for (const auto& [type, unit, controls] : cases) {
        SCOPED_TRACE(std::string(type) + ", " + unit);
        const bool degrees = *unit == 'D';
        // Across the date line, where one tile has longitudes that are 360 degrees off, and keeps them.
        const Coord origin = degrees ? Coord{180, 60} : Coord{412000, 5200000},
                    metre = degrees ? Coord{2 / 111320.0, 1 / 110574.0} : Coord{1, 1};
        Json all = {{"options", Json::object()},
                    {"adjustmentType", type},
                    {"images", Json::array()},
                    {"GCPs", Json::array()},
                    {"srs", {{"unit", unit}}}};
        for (int i = 0; i < 4; ++i) {
            Json points = Json::array();
            const auto see = [&](int point, double x, double y) {
                points.push_back({{"pointId", point},
                                  {"x", origin.x + (x + offsets[i].x) * metre.x - (degrees && i == 3 ? 360 : 0)},
                                  {"y", origin.y + (y + offsets[i].y) * metre.y}});
            };
            const int left = i % 2 * 200, low = i / 2 * 200;  // each is 300 m wide and high
            for (int x = left; x <= left + 300; x += 20)
                for (int y = low; y <= low + 300; y += 20) see(1 + x / 20 + y / 20 * 26, x, y);
            for (const int point : {2 * i, 2 * i + 1}) {
                const double x = left + 50 + 90 * (point % 2), y = low + 70 + 50 * (point % 2);
                see(1000 + point, x, y);
                const double slip = point < 3 ? 50 : 0;
                if (controls)
                    all["GCPs"].push_back({{"pointId", 1000 + point},
                                           {"type", 2},
                                           {"x", origin.x + (x + noise[point % 4].x + slip) * metre.x},
                                           {"y", origin.y + (y + noise[point % 4].y) * metre.y},
                                           {"z", 0},
                                           {"dz", -2}});
            }
            all["images"].push_back({{"imageId", i + 1}, {"columns", 600}, {"rows", 600}, {"tiepoints", points}});
        }
        // An image that shares no points changes nothing.
        all["images"].push_back({{"imageId", 5}, {"tiepoints", Json::array()}});
        std::string points;
        const Json solution = solutionOf(all, points);
        std::vector<Coord> places;  // of the picture's corners and its middle
        for (const int point : {1, 26, 1 + 25 * 26, 26 + 25 * 26, 1 + 12 + 12 * 26})
            for (const Json& found : solution["gps"])
                if (found["pointId"] == point)
                    places.push_back({(found["x"].get<double>() - origin.x) / metre.x,
                                      (found["y"].get<double>() - origin.y) / metre.y});
        ASSERT_EQ(places.size(), 5u);
        const Json& last = solution["adjustments"][3]["XF"]["parameters"];
        const double at = origin.x + 350 * metre.x - (degrees ? 360 : 0), north = origin.y + 350 * metre.y;
        EXPECT_NEAR((last[0].get<double>() + last[1].get<double>() * at + last[2].get<double>() * north - at) / metre.x,
                    -offsets[3].x, controls ? 0.1 : 0.5);
        constexpr Coord truth[]{{0, 0}, {500, 0}, {0, 500}, {500, 500}, {240, 240}};
        for (size_t i = 0; i < 5; ++i) {
            // Without control points, position and size come from the tiles alone.
            EXPECT_NEAR(places[i].x, truth[i].x, controls ? 0.1 : 0.5);
            EXPECT_NEAR(places[i].y, truth[i].y, controls ? 0.1 : 0.5);
        }
        ASSERT_EQ(solution["warnings"].size(), controls ? 3u : 0u) << solution["warnings"];
        const std::string named = controls ? solution["warnings"][0].get<std::string>() : "";
        EXPECT_EQ(named.substr(0, named.find('-')),
                  controls ? "Control point 1000 contradicts the images and takes no part. They see it (" : "");
        if (!controls) continue;
        all["GCPs"] = {all["GCPs"][0], all["GCPs"][5]};
        const Json between = solutionOf(all, points);
        ASSERT_EQ(between["warnings"].size(), 1u);
        const std::string both = between["warnings"][0];
        EXPECT_EQ(both.substr(0, both.find('.')), "Control points 1000 and 1005 contradict each other by 50");
    }
}

// Tiles with wrong links at their corners. The more freely a tile may bend, the more it follows them.
TEST(Engine, BendsMapsAfterWrongLinksAreFound) {
    std::mt19937 random(3);
    const auto some = [&](double most) { return (random() / 4294967296.0 * 2 - 1) * most; };
    Json all = {{"options", Json::object()},
                {"adjustmentType", "POLYORD3"},
                {"images", Json::array()},
                {"GCPs", Json::array()},
                {"srs", {{"unit", "Meter"}}}};
    for (int i = 0; i < 9; ++i) {
        Json points = Json::array();
        const Coord off{some(5), some(5)};
        const auto see = [&](int point, double x, double y) {
            points.push_back({{"pointId", point}, {"x", 412000 + x + off.x}, {"y", 5200000 + y + off.y}});
        };
        const int left = i % 3 * 200, low = i / 3 * 200;  // each is 300 m wide and high
        for (int x = 0; x <= 300; x += 20)
            for (int y = 0; y <= 300; y += 20)
                see(1 + (left + x) / 20 + (low + y) / 20 * 50, left + x + (x >= 260 && y >= 260 ? 30 : 0), low + y);
        for (const int point : {5000 + 2 * i, 5001 + 2 * i}) {
            const double x = left + 150 + some(100), y = low + 150 + some(100);
            see(point, x, y);
            all["GCPs"].push_back(
                {{"pointId", point}, {"type", 2}, {"x", 412000 + x}, {"y", 5200000 + y}, {"z", 0}, {"dz", -2}});
        }
        all["images"].push_back({{"imageId", i + 1}, {"columns", 600}, {"rows", 600}, {"tiepoints", points}});
    }
    std::string points;
    const Json solution = solutionOf(all, points);
    EXPECT_EQ(solution["adjustments"].size(), 9u);
    EXPECT_TRUE(solution["warnings"].empty()) << solution["warnings"];
}

TEST(Engine, ReadsAndWritesPointsBesideItsDocuments) {
    Json description = descriptionOf({.options = {{"bpf", "true"}, {"verbose", "true"}}});
    std::map<int, std::vector<std::pair<int, Coord>>> seen;
    for (Json& image : description["images"]) {
        for (const Json& point : image["tiepoints"])
            seen[point["pointId"]].push_back({image["imageId"], {point["x"], point["y"]}});
        image.erase("tiepoints");
    }
    std::string measured;
    const auto put = [&](auto value) { measured.append(reinterpret_cast<const char*>(&value), sizeof value); };
    put(int32_t(6177)), put(static_cast<int32_t>(seen.size()));
    for (const auto& [point, rays] : seen) {
        put(int32_t(point)), put(static_cast<int32_t>(rays.size()));
        for (const auto& [image, at] : rays) {
            put(int32_t(image));
            put(at.x);
            put(at.y);
            put(int32_t(1));
        }
    }
    std::string points;
    const Json solution = solutionOf(description, points, measured);
    EXPECT_FALSE(solution.contains("gps")) << "they would be there twice";
    ASSERT_GT(points.size(), 60u);
    size_t at = 0;
    const auto next = [&]<class Number>(Number value) {
        std::memcpy(&value, points.data() + at, sizeof value);
        at += sizeof value;
        return value;
    };
    EXPECT_EQ(next(int32_t()), 6179);
    ASSERT_EQ(next(int32_t()), static_cast<int32_t>(seen.size()));
    const std::vector<TestBlock::Point> truth = TestBlock::points(4);
    std::vector<double> errors;  // of heights, in the deviations that are told
    for (size_t i = 0; i < seen.size(); ++i) {
        const auto& ground = truth[static_cast<size_t>(next(int32_t()) - 1)].ground;
        std::array<double, 6> numbers;
        for (double& number : numbers) number = next(double());
        for (size_t k = 0; k < 3; ++k) EXPECT_NEAR(numbers[k], ground[k], 2);
        errors.push_back(std::fabs(numbers[2] - ground[2]) / numbers[5]);
        next(int32_t());
        at += 24 * static_cast<size_t>(next(int32_t()));
    }
    EXPECT_EQ(at, points.size());
    std::ranges::sort(errors);
    EXPECT_NEAR(errors[errors.size() / 2], 0.67, 0.3);
}

}  // namespace
}  // namespace vexa

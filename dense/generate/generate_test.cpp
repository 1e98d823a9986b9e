/*
 * Matches pictures drawn from a known ground and compares the heights found with the formula.
 * Camera::photo() traces each pixel to the slope, house or water, and Camera::model() describes
 * the same camera for PhotoRays. match() runs matchPair() and thins its points in GroundCells to
 * one for each cell. Further tests cover small strips, masks and photos longer than 16 bits can
 * count, and the last one goes through files and matchPhotos() with a map in feet.
 */
#include "dense/generate/ground_cells.h"
#include "dense/generate/match_pair.h"
#include "dense/generate/matched_cloud.h"
#include "library/registration/base/test_block.h"
#include "platform/com/error.h"
#include "platform/core/file.h"
#include "platform/core/median.h"
#include "platform/geometry/vector3.h"
#include "platform/raster_store/test_folder.h"
#include "registration/surfaces/las_file.h"

#include <vexa/runtime.h>

#include <gtest/gtest.h>
#include <nlohmann/json.hpp>
#include <opencv2/imgproc.hpp>

#include <map>
#include <random>

namespace vexa {
namespace {

constexpr double east = TestBlock::east, north = TestBlock::north;

// A slope with a house and some water on it.
bool isHouse(double x, double y) { return std::fabs(x - east) < 9 && std::fabs(y - north) < 6; }
bool isWater(double x) { return x > east + 14; }
double heightAt(double x, double y) { return 300 + 0.15 * (x - east) + (isHouse(x, y) ? 8 : 0); }

// A camera that looks down, a little askew, as the option file describes it.
struct Camera {
    Vector3 centre;
    // In degrees; photo() turns them into radians.
    double omega, phi, kappa;
    int columns = 300, rows = 200;
    double focalLength = 280;

    // The affine offsets are the middle of the pixels, -149.5 and 99.5 for 300 by 200, from which
    // photo() measures its rays, too. Both have to change together, or the pictures no longer fit
    // the model.
    Json model() const {
        return {{"type", "Frame"},
                {"perspectiveCenter", centre},
                {"omega", omega},
                {"phi", phi},
                {"kappa", kappa},
                {"rotation", 1},
                {"polarity", -1},
                {"affine", {-(columns - 1) / 2.0, 1, 0, (rows - 1) / 2.0, 0, 1}},
                {"focalLength", focalLength},
                {"principalPoint", {0, 0}}};
    }
    // Follows each pixel's ray down to the ground.
    Photo photo() const {
        constexpr double degree = 3.14159265358979323846 / 180;
        const double so = std::sin(omega * degree), co = std::cos(omega * degree), sp = std::sin(phi * degree),
                     cp = std::cos(phi * degree), sk = std::sin(kappa * degree), ck = std::cos(kappa * degree);
        // The camera's axes in ground coordinates. With all angles at zero they are east, north
        // and up, so a ray, which goes against the last of them, points down.
        const Vector3 right{cp * ck, co * sk + so * sp * ck, so * sk - co * sp * ck},
            up{-cp * sk, co * ck - so * sp * sk, so * ck + co * sp * sk}, back{sp, -so * cp, co * cp};
        Photo photo{PhotoRays(model(), columns, rows), cv::Mat(rows, columns, CV_8UC3), {}};
        // Seeded by the camera's place, so that a photo comes out the same each time, while the
        // water differs from one photo to the other and gives little to match.
        std::minstd_rand noise(static_cast<unsigned>(centre[0] * 10 + centre[1]));
        for (int row = 0; row < rows; ++row)
            for (int column = 0; column < columns; ++column) {
                const Vector3 ray =
                    plus(plus(scaled(right, column - (columns - 1) / 2.0), scaled(up, (rows - 1) / 2.0 - row)),
                         scaled(back, -focalLength));
                const auto at = [&](double way) { return plus(centre, scaled(ray, way)); };
                const auto isAbove = [&](double way) {
                    const Vector3 place = at(way);
                    return place[2] > heightAt(place[0], place[1]);
                };
                // Walks on while the next step still ends above the ground, then halves the step,
                // so that the place stays just above it. With a level camera and a focal length of
                // 280, the first step goes down 0.56 m and the last 0.03 mm. Each ray has to meet
                // the ground, or the walk wouldn't end.
                double way = 0;
                for (double step = 0.002; step > 1e-7; step /= 2)
                    while (isAbove(way + step)) way += step;
                const Vector3 ground = at(way);
                for (int band = 0; band < 3; ++band)
                    photo.pixels.ptr(row, column)[band] = static_cast<uint8_t>(
                        isWater(ground[0]) ? 80 + noise() % 6 : TestBlock::colourAt(ground, band) * 255);
            }
        return photo;
    }
};

// The matched ground by cells.
std::map<std::pair<int, int>, Vector3> match(const Photo& left, const Photo& right, size_t pixelsAtOnce = 1 << 22) {
    const MatchTerms terms{
        .cell = 0.7, .area = {east - 25, north - 16, east + 25, north + 16}, .pixelsAtOnce = pixelsAtOnce};
    GroundCells cells(terms.cell);
    matchPair(left, right, terms, [&](const MatchedPoint& point) { cells.add(point); });
    std::map<std::pair<int, int>, Vector3> found;
    cells.forEach([&](const MatchedPoint& point) {
        const auto cellOf = [&](double way) { return static_cast<int>(std::floor(way / terms.cell)); };
        found[{cellOf(point.place[0]), cellOf(point.place[1])}] = point.place;
    });
    // Two points with the same key would make the map smaller than the count, so this also shows
    // that no place has slipped into a neighbouring cell on its way through the store.
    EXPECT_EQ(found.size(), cells.count());
    return found;
}

TEST(GenerateDSM, FindsTheGroundAndAHouse) {
    const Camera west{{east - 12, north + 1, 400}, 1, -2, 5};
    const struct {
        const char* what;
        Camera left, right;
    } cases[]{
        {"one beside the other", west, {{east + 14, north - 3, 398}, -2, 1, -4}},
        {"turned", west, {{east + 14, north - 3, 398}, -2, 1, 95}},
        {"one ahead of the other", {{east + 2, north - 13, 400}, 0, 0, 0}, {{east - 1, north + 11, 403}, 2, 0, 0}},
        {"oblique to the side", {{east - 12, north - 55, 400}, 30, 0, 0}, {{east + 12, north - 57, 400}, 30, 2, 0}},
        {"oblique and ahead", {{east, north - 70, 400}, 32, 0, 0}, {{east + 2, north - 45, 400}, 28, 0, 0}},
        {"another camera", west, {{east + 14, north - 3, 410}, -2, 1, 0, 420, 300, 400}}};
    for (const auto& [what, left, right] : cases) {
        SCOPED_TRACE(what);
        std::vector<double> errors, roof;
        size_t onWater = 0;
        for (const auto& [cell, place] : match(left.photo(), right.photo())) {
            const auto& [x, y, z] = place;
            // Counts only what lies more than 4 m past the shore, from east + 18 on.
            onWater += isWater(x - 4);
            errors.push_back(std::fabs(z - heightAt(x, y)));
            // Keeps 2 m away from the walls, which leaves 14 by 8 m, or 228 cells of 0.7 m.
            if (std::fabs(x - east) < 7 && std::fabs(y - north) < 4) roof.push_back(errors.back());
        }
        EXPECT_GT(errors.size(), 2300u) << "of some 2550 cells on land";
        EXPECT_LT(onWater, 20u) << "of 330, apart from the shore";
        // Ends the whole test when it fails, so the medians below have enough values, but later
        // cases don't run.
        ASSERT_GT(roof.size(), 200u) << "of 228";
        // A pixel of disparity is 1.4 m of height.
        EXPECT_LT(upperMedian(errors), 0.1);
        // That 1.4 m is the square of the camera's height over base times focal length, in the
        // first case 100 × 100 / (26 × 280), so 0.1 m is about a fourteenth of a pixel.
        EXPECT_LT(upperMedian(roof), 0.1);
    }
}

TEST(GenerateDSM, MatchesInStripsAndOnlyWhereThereIsData) {
    const Photo left = Camera{{east - 12, north, 400}, 0, 0, 0}.photo();
    Photo right = Camera{{east + 12, north, 400}, 0, 0, 0}.photo();
    // With one pixel at once, matchPair() falls back to its lowest strips, 4 × 32 = 128 rows. A
    // strip has a range of offsets of its own, so a few cells may differ.
    const auto whole = match(left, right), strips = match(left, right, 1);
    EXPECT_NEAR(static_cast<double>(strips.size()), static_cast<double>(whole.size()), 20);
    size_t differing = 0;
    // A cell that only the strips have counts as differing, and is tested first because at()
    // throws without it.
    for (const auto& [cell, place] : strips)
        differing += !whole.contains(cell) || std::fabs(whole.at(cell)[2] - place[2]) > 0.2;
    EXPECT_LT(differing, 40u);

    // 255 marks pixels with data and 0 those without. A point needs both photos, so a mask on one
    // is enough. The middle row looks straight down at the camera's own north, and 1 m is left for
    // errors at the edge.
    right.mask = cv::Mat1b(right.pixels.size(), uint8_t{255});
    right.mask.rowRange(0, 100) = 0;  // the north
    for (const auto& [cell, place] : match(left, right)) EXPECT_LT(place[1], north + 1);
}

TEST(GenerateDSM, TakesLargerPhotosThanOpenCV) {
    // Two photos of level ground, whose longer sides lie across the flight.
    constexpr int columns = 33000, rows = 300, shift = 120;
    // A pixel is 100 / 20000 = 0.005 m on the ground. The photos share 180 of their 300 rows,
    // which over 10 m gives 2000 × 180 = 360,000 cells.
    constexpr double focalLength = 20000, height = 100;
    cv::Mat1b ground(rows + shift, columns, uint8_t{0});
    // Coarse spots outlast the shrinking for the first pass, and fine ones fix the place in the
    // last. Each layer adds less than 80, so the sum stays below 240 and isn't cut off at 255.
    for (const int step : {2, 8, 30}) {
        cv::Mat1b coarse(ground.rows / step, ground.cols / step), spots;
        cv::randu(coarse, 0, 80);
        cv::resize(coarse, spots, ground.size());
        ground += spots;
    }
    const auto photo = [&](int top) {
        // Lower rows lie further south, so the picture that starts 120 rows down belongs to a
        // camera 0.6 m to the south.
        const Camera camera{
            {east, north - top * height / focalLength, 300 + height}, 0, 0, 0, columns, rows, focalLength};
        return Photo{PhotoRays(camera.model(), columns, rows), ground.rowRange(top, top + rows), {}};
    };
    std::vector<double> errors;
    matchPair(photo(shift), photo(0),
              {.cell = height / focalLength, .area = {east - 5, north - 2, east + 5, north + 2}},
              [&](const MatchedPoint& point) { errors.push_back(std::fabs(point.place[2] - 300)); });
    ASSERT_GT(errors.size(), 200'000u) << "of 360,000";
    // The base is 120 pixels long at a height of 100 m, so one pixel of disparity is 100 / 120 =
    // 0.83 m of height.
    EXPECT_LT(upperMedian(errors), 0.1) << "an eighth of a pixel";
}

using MatchedCloudTest = TestFolder;

TEST_F(MatchedCloudTest, MapsInFeetAndWithADistantSiteGetAsManyPoints) {
    check(LoadServer(RASTER_LIBRARY));
    // The photos' models are in metres, by the EPSG code of UTM zone 33 north, and the map has the
    // same projection in feet. Only the factor 0.3048 lies between them.
    constexpr int metres = 32633;
    constexpr auto feet = "+proj=utm +zone=33 +datum=WGS84 +units=ft +type=crs";
    // The area begins 30 million feet west of the photos, so anything sized by it, instead of by
    // what the photos show, would be far too large. A cell is still 0.7 m, so as many points are
    // due as in the first test.
    constexpr double foot = 0.3048, cell = 0.7 / foot, toOtherSite = 3e7;
    Json task{{"method", "SGM"},
              {"path", path("pair.las")},
              {"demGSD", cell},
              {"minx", (east - 25) / foot - toOtherSite},
              {"miny", (north - 16) / foot},
              {"maxx", (east + 25) / foot},
              {"maxy", (north + 16) / foot},
              {"pcs", {{"prj", feet}}}};
    const auto addPhoto = [&](const std::string& role, const Camera& camera) {
        // Keeps the pixels after the photo itself is gone, as matrices share them and count their
        // users.
        const cv::Mat pixels = camera.photo().pixels;
        // PPM wants its rows without gaps. The matrix was made in one piece, so its bytes can be
        // written as they are.
        replaceFile(path(role + ".ppm"), "P6 " + std::to_string(pixels.cols) + " " + std::to_string(pixels.rows) +
                                             " 255\n" + std::string(pixels.datastart, pixels.dataend));
        Json model = camera.model();
        model["srs"] = {{"code", metres}};
        task[role] = {{"name", path(role + ".ppm")}, {"XF", model}};
    };
    addPhoto("limage", {{east - 12, north, 400}, 0, 0, 0});
    addPhoto("rimage", {{east + 12, north, 400}, 0, 0, 0});
    replaceFile(path("task.json"), task.dump());
    matchPhotos(Task(path("task.json")));

    std::vector<double> errors;
    LasFile(path("pair.las")).readPoints([&](const LasPoint& point) {
        const auto [x, y, z] = point.place;
        // Turns all three coordinates back into metres, in which heightAt() reckons.
        errors.push_back(std::fabs(z * foot - heightAt(x * foot, y * foot)));
    });
    ASSERT_GT(errors.size(), 2300u) << "of some 2550 cells on land";
    EXPECT_LT(upperMedian(errors), 0.3);
}

}  // namespace
}  // namespace vexa

#include "dense/generate/ground_cells.h"
#include "dense/generate/match_pair.h"
#include "library/registration/base/test_block.h"
#include "platform/core/median.h"
#include "platform/geometry/vector3.h"

#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

namespace vexa {
namespace {

constexpr double east = TestBlock::east, north = TestBlock::north;

// A slope with a house on it.
bool isHouse(double x, double y) { return std::fabs(x - east) < 9 && std::fabs(y - north) < 6; }
double heightAt(double x, double y) { return 300 + 0.15 * (x - east) + (isHouse(x, y) ? 8 : 0); }

// A camera that looks down, a little askew, as the option file describes it.
struct Camera {
    Vector3 centre;
    double omega, phi, kappa;
    int columns = 300, rows = 200;
    double focalLength = 280;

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
        const Vector3 right{cp * ck, co * sk + so * sp * ck, so * sk - co * sp * ck},
            up{-cp * sk, co * ck - so * sp * sk, so * ck + co * sp * sk}, back{sp, -so * cp, co * cp};
        Photo photo{PhotoRays(model(), columns, rows), cv::Mat(rows, columns, CV_8UC3), {}};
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
                double way = 0;
                for (double step = 0.002; step > 1e-7; step /= 2)
                    while (isAbove(way + step)) way += step;
                for (int band = 0; band < 3; ++band)
                    photo.pixels.ptr(row, column)[band] =
                        static_cast<uint8_t>(TestBlock::colourAt(at(way), band) * 255);
            }
        return photo;
    }
};

struct Errors {
    double median, onRoof;
    size_t count;
};
Errors errorsOf(const Photo& left, const Photo& right, const MatchTerms& terms) {
    std::vector<double> errors, roof;
    GroundCells cells(terms.cell);
    matchPair(left, right, terms, [&](const MatchedPoint& point) { cells.add(point); });
    cells.forEach([&](const MatchedPoint& point) {
        const auto& [x, y, z] = point.place;
        errors.push_back(std::fabs(z - heightAt(x, y)));
        if (std::fabs(x - east) < 7 && std::fabs(y - north) < 4) roof.push_back(errors.back());
    });
    const size_t count = errors.size();
    return {upperMedian(errors), upperMedian(roof), count};
}

TEST(GenerateDSM, FindsTheGroundAndAHouse) {
    const Photo left = Camera{{east - 12, north + 1, 400}, 1, -2, 5}.photo(),
                right = Camera{{east + 14, north - 3, 398}, -2, 1, 95}.photo();
    const Errors errors = errorsOf(left, right, {.cell = 0.7, .area = {east - 30, north - 20, east + 30, north + 20}});
    // A pixel of disparity is 1.4 m of height here.
    EXPECT_LT(errors.median, 0.3);
    EXPECT_LT(errors.onRoof, 0.5);
    EXPECT_GT(errors.count, 4000);
}

}  // namespace
}  // namespace vexa

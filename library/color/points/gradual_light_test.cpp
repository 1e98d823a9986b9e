#include "color/points/gradual_light.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <random>

namespace vexa {
namespace {

// Haze may grow steeply up to the edge of an image. It has to stay as it is there, without the crowns within it.
TEST(GradualLight, FollowsSlopesUpToTheEdgesWithoutCrowns) {
    constexpr int32_t columns = 9, rows = 7;
    std::vector<double> differences, light;
    for (int32_t row = 0; row < rows; ++row)
        for (int32_t column = 0; column < columns; ++column) {
            const bool isCrown = row == 3 && (column == 4 || column == 5 || column == 8);
            const bool isKnown = column > 0;
            light.push_back(isKnown ? 10 * column - 3 * row : 0);
            differences.push_back(!isKnown ? NAN : isCrown ? -90 : light.back());
        }
    EXPECT_EQ(gradualLight(differences, columns), light);
}

// Roofs are so wide that they pass for gradual light. Streets beside them have to keep their colours, while haze has to go.
TEST(GradualLight, ReachesFartherThanRoofs) {
    constexpr int32_t columns = 40, rows = 30, roof = 5, block = 8;
    std::minstd_rand random;
    const auto shareLeft = [&](double roofs, double haze) {
        std::vector<std::vector<double>> differences(20, std::vector<double>(columns * rows));
        std::vector<ImageDifferences> images;
        double before = 0, after = 0;
        for (std::vector<double>& nodes : differences) {
            std::array<double, columns / block + 1> roofsOfRow{};
            for (int32_t row = 0; row < rows; ++row) {
                if (row % block == 0)
                    for (double& one : roofsOfRow) one = random() % 2 ? roofs : -roofs;
                for (int32_t column = 0; column < columns; ++column) {
                    const bool isRoof = row % block < roof && column % block < roof;
                    double& node = nodes[static_cast<size_t>(row * columns + column)];
                    node = haze * std::sin(column / 12.0) + isRoof * roofsOfRow[static_cast<size_t>(column / block)];
                    before += std::fabs(node);
                }
            }
            images.push_back({columns, nodes, std::vector<double>(nodes.size(), 1)});
        }
        keepLight(images);
        for (const std::vector<double>& nodes : differences)
            for (const double node : nodes) after += std::fabs(node);
        return after / before;
    };
    EXPECT_LT(shareLeft(50, 0), 0.4);
    EXPECT_GT(shareLeft(0, 10), 0.9);
}

}  // namespace
}  // namespace vexa

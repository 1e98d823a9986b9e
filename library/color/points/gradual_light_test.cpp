#include "color/points/gradual_light.h"

#include <gtest/gtest.h>

#include <algorithm>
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

// Roofs are so wide that they pass for gradual light. Streets beside them have to keep their colours, while haze has to go, and
// so does the shadow of a cloud over half an image.
TEST(GradualLight, ReachesFartherThanRoofs) {
    constexpr int32_t columns = 40, rows = 30, roof = 5, block = 8;
    std::minstd_rand random;
    const auto shareLeft = [&](double roofs, double haze, double shadow) {
        std::vector<std::vector<double>> differences(20, std::vector<double>(columns * rows));
        std::vector<ImageDifferences> images;
        for (std::vector<double>& nodes : differences) {
            std::array<double, columns / block + 1> roofsOfRow{};
            for (int32_t row = 0; row < rows; ++row) {
                if (row % block == 0)
                    for (double& one : roofsOfRow) one = random() % 2 ? roofs : -roofs;
                for (int32_t column = 0; column < columns; ++column) {
                    const bool isRoof = row % block < roof && column % block < roof;
                    nodes[static_cast<size_t>(row * columns + column)] =
                        haze * std::sin(column / 12.0) + isRoof * roofsOfRow[static_cast<size_t>(column / block)];
                }
            }
            images.push_back({columns, nodes, std::vector<double>(nodes.size(), roofs * roofs + haze * haze)});
        }
        if (shadow > 0) std::fill_n(differences[0].begin(), columns * rows / 2, shadow);
        const auto sumOfFirst = [&] {
            double sum = 0;
            for (const double node : differences[0]) sum += std::fabs(node);
            return sum;
        };
        const double before = sumOfFirst();
        keepLight(images);
        return sumOfFirst() / before;
    };
    EXPECT_LT(shareLeft(50, 0, 0), 0.4);
    EXPECT_GT(shareLeft(0, 10, 0), 0.9);
    EXPECT_GT(shareLeft(50, 0, 50), 0.85);
}

}  // namespace
}  // namespace vexa

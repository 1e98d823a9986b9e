#include "color/points/gradual_light.h"

#include <gtest/gtest.h>

#include <cmath>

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

}  // namespace
}  // namespace vexa

#include "color/points/side_light.h"

#include <gtest/gtest.h>

#include <cmath>

namespace vexa {

// Light from a side makes each image brighter there, beside exposures of two days. Nothing tells where the second one began that
// ended within the middle one of three strips. Exposures that differ anyhow are of one day, and so is the edge of a dark wood.
TEST(SecondDay, MakesNoSlope) {
    const struct {
        int32_t rows;
        double exposures;
        bool (*isLater)(int32_t column, int32_t row);
        bool isTold;
        double wood = 1;  // how bright the western half is beside the other
    } cases[]{{5, 0.005, [](int32_t, int32_t row) { return row > 1; }, true},
              {4, 0.005, [](int32_t column, int32_t) { return column > 3; }, true},
              {5, 0.005, [](int32_t column, int32_t) { return column / 2 == 1; }, true},
              {3, 0.005, [](int32_t column, int32_t row) { return 6 * row + column > 8; }, false},
              {4, 0.1, [](int32_t, int32_t) { return false; }, false},
              {5, 0.002, [](int32_t, int32_t) { return false; }, false, 0.4}};
    for (const auto& one : cases) {
        SCOPED_TRACE(&one - cases);
        constexpr int32_t columns = 6;
        std::vector<Eigen::Vector2d> middles;
        for (int32_t image = 0; image < columns * one.rows; ++image)
            middles.emplace_back(0.7 * (image % columns), 0.7 * (image / columns));
        const auto seen = [&](int32_t image, double x, double y) {
            const double ground = x + middles[static_cast<size_t>(image)].x() < 1.75 ? one.wood : 1;
            return ColorSight{image, x, y,
                              ground * (0.5 + 0.06 * x + one.exposures * std::sin(7 * image) -
                                        (one.isLater(image % columns, image / columns) ? 0.12 : 0))};
        };
        std::vector<SharedPlace> points;
        for (double y = -0.9; y < middles.back().y() + 1; y += 0.2)
            for (double x = -0.9; x < middles.back().x() + 1; x += 0.2) {
                SharedPlace& point = points.emplace_back();
                for (int32_t image = 0; image < columns * one.rows; ++image)
                    if (const Eigen::Vector2d at = Eigen::Vector2d(x, y) - middles[static_cast<size_t>(image)];
                        at.cwiseAbs().maxCoeff() < 1)
                        point.push_back(seen(image, at.x(), at.y()));
            }
        const std::vector<bool> isFixed(middles.size());
        const SideLight light = findLight(points, isFixed, {middles}, true, [] {});
        EXPECT_EQ(!light.days.empty(), one.isTold);
        if (!one.isTold) continue;
        const auto colors = adjustColors(points, isFixed, 3, light);
        double least = 1, most = 0, whole = 0;
        for (int32_t image = 0; image < columns * one.rows; ++image) {
            const double shown = correctedValue(seen(image, 0, 0), colors);
            least = std::min(least, shown), most = std::max(most, shown);
            whole += (shown - seen(image, 0, 0).value) / static_cast<double>(middles.size());
        }
        EXPECT_LT(most - least, 0.03);
        EXPECT_NEAR(whole, 0, 0.01);
    }
}

}  // namespace vexa

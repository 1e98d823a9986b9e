#include "color/points/point_adjustment.h"

#include <gtest/gtest.h>

namespace vexa {

TEST(PointAdjustment, TwoImagesMeetInTheMiddleUnlessOneIsTheReference) {
    std::vector<SharedPlace> points;
    for (int i = 0; i < 100; ++i) {
        const double x = i % 10 / 5.0 - 0.9, y = i / 10 / 5.0 - 0.9;
        points.push_back({{0, x, y, 100 / 255.0}, {1, x, y, 140 / 255.0}});
    }
    for (int terms = 1; terms <= 11; ++terms)
        for (const auto& [reference, wished] : {std::pair(-1, 120.0), {0, 100.0}, {1, 140.0}}) {
            const std::vector<bool> isFixed{reference == 0, reference == 1};
            const auto colors = adjustColors(points, isFixed, terms);
            for (const SharedPlace& point : points) {
                EXPECT_NEAR(targetOf(point, colors, isFixed) * 255, wished, 0.01);
                for (const ColorSight& sight : point)
                    EXPECT_NEAR(correctedValue(sight, colors) * 255, wished, 0.01) << terms;
            }
        }
}

// Cameras see more or less of the same differences, about black or about any temperature.
TEST(PointAdjustment, ContrastGrowsAboutTheLevelWhereImagesAgree) {
    const std::vector<double> gains{1.25, 0.8, 1};
    for (const double level : {0.0, 0.9, -0.4}) {
        std::vector<SharedPlace> points;
        for (int i = 0; i < 50; ++i) {
            const double shown = 0.5 + i % 7 * 0.02;
            SharedPlace& point = points.emplace_back();
            for (int32_t image = i % 2; image < 3; ++image)
                point.push_back({image, 0, 0, level + (shown - level) / gains[static_cast<size_t>(image)]});
        }
        EXPECT_NEAR(levelOfContrast(points, gains), level, 1e-9);
        EXPECT_EQ(levelOfContrast(points, {1, 1, 1}), 0);
    }
}

}  // namespace vexa

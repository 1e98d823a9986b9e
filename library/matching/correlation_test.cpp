/*
 * Checks the scores, the chip searches and the least squares match against places known in
 * advance. Pieces cut from a test frame give the truth in whole pixels, drawings shifted by
 * fractions of a pixel give it exactly, and TestBlock's cameras and ground give it between two
 * photos.
 */
#include "matching/least_squares_match.h"
#include "matching/test_frames.h"

#include <gtest/gtest.h>

namespace vexa {
namespace {

// A smooth pattern that can be drawn with any offset, also between pixels.
float drawn(double x, double y) {
    return static_cast<float>(100 + 30 * std::sin(x * 0.41 + std::cos(y * 0.23)) + 25 * std::cos(y * 0.37 - x * 0.11) +
                              20 * std::sin(x * 0.093 * (1 + y * 0.004)) * std::cos(y * 0.87));
}
// Pixel x shows the pattern at x + left, so what lies at x in the unshifted drawing is found at x
// - left here.
GrayImage drawing(int32_t columns, int32_t rows, double left, double top, float gain = 1, float offset = 0) {
    GrayImage image(columns, rows);
    for (int32_t y = 0; y < rows; ++y)
        for (int32_t x = 0; x < columns; ++x) image.row(y)[x] = drawn(x + left, y + top) * gain + offset;
    return image;
}

TEST(Correlation, KnowsNeitherBrightnessNorHolesNorFlatPlaces) {
    const GrayImage image = drawing(40, 30, 0, 0);
    GrayImage negative = drawing(40, 30, 0, 0, -2, 7), holed = drawing(40, 30, 0, 0, 3, 60000);
    EXPECT_NEAR(correlation(image, image), 1, 1e-12);
    EXPECT_NEAR(correlation(image, negative), -1, 1e-6);
    // 15 of 1200 pixels go missing. Both orders are tried below because holes take different ways:
    // the pattern's are skipped by a NaN test, the image's by the mask.
    for (int y = 0; y < 15; ++y) holed.row(y)[20] = GrayImage::hole;
    EXPECT_NEAR(correlation(image, holed), 1, 1e-6);
    EXPECT_NEAR(correlation(holed, image), 1, 1e-6);
    EXPECT_EQ(correlation(image, GrayImage(40, 30, 0.1f)), 0);
    EXPECT_EQ(correlation(GrayImage(40, 30, 0.1f), GrayImage(40, 30, 0.1f)), 0);
    EXPECT_EQ(correlation(image, GrayImage(40, 30)), 0);

    // The piece covers column 20 in rows 8 to 20, so at its true place 7 of its 195 pixels meet
    // holes.
    const Spot best = findPattern(image.part({9, 8, 15, 13}), holed);
    EXPECT_EQ(best.column, 9);
    EXPECT_EQ(best.row, 8);
    EXPECT_EQ(findPattern(image, image.part({0, 0, 39, 30})).correlation, -1);
}

TEST(Correlation, ChipsAreFoundInSmallAndLargeImages) {
    // The heights are 87, 245 and 500, and search goes by the shorter side. 87 is searched
    // directly; 245 and 500 are above 125 but not above 500, so they use one overview.
    for (const int32_t side : {90, 300, 640}) {
        const GrayImage image = testFrame(9).part({0, 0, side, side * 3 / 4 + 20}), chip = image.part({17, 12, 60, 60});
        const auto all = SearchChipGlobal(chip, image);
        ASSERT_FALSE(all.empty()) << side;
        // The chip's middle is its pixel 30, hence 17 + 30 = 47 and 12 + 30 = 42.
        EXPECT_EQ(std::pair(all[0].column, all[0].row), std::pair(47.0, 42.0)) << side;
        EXPECT_NEAR(all[0].correlation, 1, 1e-6);

        // The line leads 20 pixels to the right and up, and passes the place by a few pixels.
        const double root = std::sqrt(0.5);
        const auto along = SearchAlongDirection(chip, image, {28, 62}, {root, root});
        ASSERT_FALSE(along.empty()) << side;
        EXPECT_EQ(std::pair(along[0].column, along[0].row), std::pair(47.0, 42.0)) << side;
        // The place is 10 pixels right and 11 up from here, so about 14.8 along the line and 0.7
        // across, within the default limits of 17 and 3.
        const auto near = SearchAlongDirectionLocal(chip, image, {37, 53}, {root, root});
        ASSERT_FALSE(near.empty()) << side;
        EXPECT_EQ(std::pair(near[0].column, near[0].row), std::pair(47.0, 42.0)) << side;
    }
    EXPECT_TRUE(SearchChipGlobal(testFrame(9).part({0, 0, 60, 60}), GrayImage(5, 5, 1)).empty());
    // A flat chip scores 0 at each position, so no spot passes.
    EXPECT_TRUE(SearchChipGlobal(GrayImage(60, 60, 1), testFrame(9)).empty());
}

// A cross of white paint, whose middle shows nothing but the noise of the camera.
TEST(Correlation, LargePaintedCrossesAreFoundByTheirArms) {
    const auto photo = [](int32_t x, int32_t y) {
        GrayImage image = testFrame(9).part({0, 0, 640, 500});
        for (int32_t row = -50; row <= 50; ++row)
            for (int32_t column = -50; column <= 50; ++column)
                if (std::min(std::abs(row), std::abs(column)) <= 8)
                    image.row(y + row)[x + column] = static_cast<float>(250 + (x + 7 * column + 3 * row) % 5);
        return image;
    };
    // The chip's middle, 159 / 2 = 79, is the middle of the cross. The arms are 17 pixels wide, so
    // at full resolution the 11 pixels of the pattern see just paint; in the overview they span
    // about 22 and reach past the arms.
    const auto found = SearchChipGlobal(photo(90, 90).part({90 - 79, 90 - 79, 159, 159}), photo(400, 230));
    ASSERT_FALSE(found.empty());
    // A plain pattern keeps the overview's position, which moves in steps of 2 pixels, hence the
    // wide tolerance.
    EXPECT_LT(std::hypot(found[0].column - 400, found[0].row - 230), 4);
}

TEST(LeastSquaresMatch, FindsPartsOfPixels) {
    const GrayImage from = drawing(80, 80, 0, 0);
    double worst = 0;
    for (int i = 0; i < 40; ++i) {
        // A good part of the piece lies outside the image there.
        constexpr Coord edges[]{{5, 40}, {74, 40}, {40, 5}, {40, 74}};
        const double dx = std::sin(i * 1.7) * 1.6, dy = std::cos(i * 2.3) * 1.6;
        const auto [x, y] = i % 2 ? edges[i / 2 % 4] : Coord{30 + i * 0.37, 45 - i * 0.29};
        const auto spot = LeastSquaresMatch(from, {x, y}, drawing(80, 80, dx, dy, 0.5f, 40), {x, y});
        ASSERT_TRUE(spot) << i;
        // The true place is x - dx and y - dy, so adding the offsets back leaves the error.
        worst = std::max(worst, std::hypot(spot->column - x + dx, spot->row - y + dy));
        EXPECT_GT(spot->correlation, 0.999);
    }
    EXPECT_LT(worst, 0.02);
    // A start that is too far off for a single attempt; a place at the edge, with little of the piece left; water.
    const GrayImage moved = drawing(80, 80, 6.3, -5.2);
    // The true place is 40 - 6.3 = 33.7 and 40 + 5.2 = 45.2, about 8 pixels from the start.
    const auto far = LeastSquaresMatch(from, {40, 40}, moved, {40, 40}, {.rings = 3});
    ASSERT_TRUE(far);
    EXPECT_LT(std::hypot(far->column - 33.7, far->row - 45.2), 0.02);
    EXPECT_FALSE(LeastSquaresMatch(from, {0, 0}, from, {0, 0}));
    EXPECT_FALSE(LeastSquaresMatch(GrayImage(80, 80, 3), {40, 40}, from, {40, 40}));

    // Two photos of hills: true places to a tenth of a pixel, in the middle.
    std::vector<double> misses;
    for (double row = 80; row < 400; row += 40)
        for (double column = 80; column < 560; column += 40) {
            const auto there =
                TestBlock::pixelOf(TestBlock::cameraOf(10), TestBlock::groundAt(TestBlock::cameraOf(9), column, row));
            if (const auto spot =
                    LeastSquaresMatch(testFrame(9), {column, row}, testFrame(10), {there.column + 1, there.row - 1}))
                if (spot->correlation > 0.9) misses.push_back(missOf(9, column, row, 10, spot->column, spot->row));
        }
    ASSERT_GT(misses.size(), 40u);
    // Puts the 21st smallest miss at index 20, so at least 21 places must come closer than 0.1
    // pixels. The assertion above ensures that this index exists.
    std::nth_element(misses.begin(), misses.begin() + 20, misses.end());
    EXPECT_LT(misses[20], 0.1);
}

}  // namespace
}  // namespace vexa

#include "color/points/odd_sights.h"
#include "color/points/side_light.h"
#include "color/points/steady_drift.h"

#include <gtest/gtest.h>

namespace vexa {
namespace {

// The steps of a match at places: light from one side is removed before the images are adjusted.
class Match {
public:
    Match(std::vector<SharedPlace> points, const std::vector<ImageCapture>& images, bool hasContrast = false)
        : light_(findLight(points, std::vector<bool>(images.size()), images, [] {})) {
        const std::vector<bool> isFixed(images.size());
        const std::vector<int32_t> groups = connectedImages(points, images.size());
        removeLight(points, light_);
        std::vector<Eigen::Vector2d> middles;
        for (const ImageCapture& image : images) middles.push_back(image.middle);
        colors_ = hasContrast
                      ? adjustWithContrast(points, adjustContrast(points, middles, isFixed, groups), isFixed, groups)
                      : adjustColors(points, isFixed, 3, groups);
    }
    double valueOf(const ColorSight& sight) const {
        std::vector<SharedPlace> point{{sight}};
        removeLight(point, light_);
        return correctedValue(point[0][0], colors_);
    }

private:
    std::vector<Eigen::Vector2d> light_;
    std::vector<PointColors> colors_;
};

}  // namespace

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

// A strip of images in which neighbours share only their ends. Along a strip, rising exposures can't be told from light
// on one side, unless the photos' exposure data help: such a rise may remain, but nothing beyond it.
TEST(PointAdjustment, StripsComeNearToWhatTheyShow) {
    constexpr double shown = 0.5;
    const struct {
        int32_t images;
        // `later`: offset of the second half of the images, taken on a brighter day.
        double corners, exposures, side, most, later = 0;
        double tone = -1;      // relation of brightness to recorded exposure; below 0: nothing is recorded
        double laterSide = 1;  // light in the second half, as a multiple of `side`
        double hour = 10, laterHour = hour;
    } cases[]{{6, 0.3, 0, 0, 0.03},
              {6, 0, 0.1, 0, 0.03},
              {20, 0, 0.1, 0, 0.02},
              {20, 0, 0, 0.2, 0.01},
              {8, 0, 0.03, 0.05, 0.02},
              {5, 0, 0.1, 0.05, 0.11},
              {12, 0, 0, 0, 0.06, 0.12},
              {12, 0, 0, 0, 0.02, 0, 0.4},
              {20, 0, 0, 0.2, 0.01, 0, 0},
              {20, 0, 0, 0.2, 0.03, 0.12, -1, -1, 10, 15},
              {20, 0, 0, 0.2, 0.01, 0, -1, 1, 10, 15},
              {8, 0, 0, 0.2, 0.01, 0, -1, 1, 23.5, 0.5},
              {5, 0, 0, 0.2, 0.02, 0, -1, 1, 10, 15},
              {20, 0, 0, 0.2, 0.03, 0.05, -1, -0.4, 10, 11}};
    for (const auto& one : cases) {
        SCOPED_TRACE(&one - cases);
        std::vector<double> told;
        for (int32_t image = 0; one.tone >= 0 && image < one.images; ++image)
            told.push_back((2 * image < one.images ? -0.3 : 0.3) + 0.1 * (image % 3 - 1));
        const auto seen = [&](int32_t image, double x, double y) {
            const double side = 2 * image < one.images ? one.side : one.side * one.laterSide;
            const double climb = told.empty() ? 0 : one.tone * told[static_cast<size_t>(image)];
            return ColorSight{image, x, y,
                              shown * (1 - one.corners * (x * x + y * y) / 2 + side * x / 2 + climb) +
                                  (image * 5 % 7 - 2.5) / 3 * one.exposures + (2 * image < one.images ? 0 : one.later)};
        };
        std::vector<SharedPlace> points;
        std::vector<ImageCapture> captures;
        for (int32_t image = 0; image < one.images; ++image) {
            captures.push_back({{1.5 * image, 0},
                                told.empty() ? 0 : told[static_cast<size_t>(image)],
                                (2 * image < one.images ? one.hour : one.laterHour) / 24});
            for (int i = 0; image > 0 && i < 100; ++i) {
                const double x = 0.5 + i % 10 / 20.0, y = i / 10 / 5.0 - 0.9;
                points.push_back({seen(image - 1, x, y), seen(image, x - 1.5, y)});
            }
        }
        const Match match(points, captures);
        double least = 1, greatest = 0;
        for (int32_t image = 0; image < one.images; ++image)
            for (const double x : {-0.9, 0.0, 0.9}) {
                const ColorSight sight = seen(image, x, 0);
                const double dark = shown * one.corners * x * x / 2;
                least = std::min(least, match.valueOf(sight) + dark);
                greatest = std::max(greatest, match.valueOf(sight) + dark);
            }
        EXPECT_LT(greatest - least, one.most);
    }
}

// Mosaics may contain flights far from each other, each lit from another side.
TEST(PointAdjustment, FlightsFarApartHaveTheirOwnSun) {
    constexpr int32_t images = 8;
    std::vector<ImageCapture> captures;
    std::vector<SharedPlace> points;
    const auto seen = [](int32_t image, double x, double y) {
        return ColorSight{image, x, y, 0.5 + (image < images ? 0.05 : -0.05) * x};
    };
    for (int32_t image = 0; image < 2 * images; ++image) {
        captures.push_back({{1.5 * image + (image < images ? 0 : 1000), 0}});
        for (int i = 0; image % images > 0 && i < 100; ++i)
            points.push_back({seen(image - 1, 0.5 + i % 10 / 20.0, i / 10 / 5.0 - 0.9),
                              seen(image, i % 10 / 20.0 - 1, i / 10 / 5.0 - 0.9)});
    }
    const Match match(points, captures);
    for (int32_t image = 0; image < 2 * images; ++image)
        EXPECT_NEAR(match.valueOf(seen(image, 0, 0)), 0.5, 0.01) << image;
}

// A strip has no width across its direction, and two images tell no light along it.
TEST(PointAdjustment, StripsMayRunInAnyDirection) {
    for (int turn = 0; turn < 50; ++turn) {
        const Eigen::Vector2d step(std::cos(turn), std::sin(turn));
        std::vector<SharedPlace> points;
        for (int i = 0; i < 20; ++i) points.push_back({{0, i / 20.0, 0, 0.6}, {1, i / 20.0 - 1, 0, 0.5}});
        const Match match(points, {{step}, {2.3 * step}});
        EXPECT_NEAR(match.valueOf({0, 0, 0, 0.6}), match.valueOf({1, 0, 0, 0.5}), 0.01) << turn;
    }
}

// With two images, or rows of them, exposures always lie on a slope or near one. That must not be taken for light from
// one side.
TEST(PointAdjustment, ExposuresOfFewImagesAreNoSun) {
    const std::vector<double> cases[]{{0, 0.1, 0, 0.1}, {0, 0.1, 0.05, 0.16}, {0, 0.1, 0, 0.1, 0, 0.1, 0, 0.1}};
    for (const std::vector<double>& exposures : cases) {
        SCOPED_TRACE(&exposures - cases);
        const auto images = static_cast<int32_t>(exposures.size());
        std::vector<SharedPlace> points;
        for (double y = -0.95; y < 1.5 * images / 2; y += 0.1)
            for (double x = -0.95; x < 2.5; x += 0.1) {
                SharedPlace point;
                for (int32_t image = 0; image < images; ++image)
                    if (const double across = x - image % 2 * 1.5, down = y - image / 2 * 1.5;
                        std::max(std::fabs(across), std::fabs(down)) < 1)
                        point.push_back({image, across, down, 0.5 + exposures[static_cast<size_t>(image)]});
                if (point.size() > 1) points.push_back(point);
            }
        std::vector<ImageCapture> captures;
        for (int32_t image = 0; image < images; ++image) captures.push_back({{image % 2 * 1.5, image / 2 * 1.5}});
        const Match match(points, captures);
        for (int32_t image = 0; image < images; ++image)
            EXPECT_NEAR(match.valueOf({image, 0, 0, 0.5 + exposures[static_cast<size_t>(image)]}),
                        match.valueOf({0, 0, 0, 0.5}), 0.01);
    }
}

// Cameras scale differences by different factors, about black or about any temperature.
TEST(PointAdjustment, ContrastMayDifferAboutAnyLevel) {
    const std::vector<double> gains{1.25, 0.8, 1};
    for (const double level : {0.0, 0.9, -0.4}) {
        std::vector<SharedPlace> points;
        for (int i = 0; i < 50; ++i) {
            const double shown = 0.5 + i % 7 * 0.02;
            SharedPlace& point = points.emplace_back();
            for (int32_t image = i % 2; image < 3; ++image)
                point.push_back({image, 0, 0, level + (shown - level) / gains[static_cast<size_t>(image)]});
        }
        const std::vector<bool> isFixed(3);
        const std::vector<double> found =
            adjustContrast(points, std::vector(3, Eigen::Vector2d(0, 0)), isFixed, {0, 0, 0});
        const auto colors = adjustWithContrast(points, found, isFixed);
        for (const SharedPlace& point : points)
            for (const ColorSight& sight : point)
                EXPECT_NEAR(correctedValue(sight, colors), correctedValue(point[0], colors), 0.002) << level;
    }
}

// Light from one side makes an image's bright end rich in contrast, too. Equal contrasts must not make the next image
// as bright as that end, and so on from image to image.
TEST(PointAdjustment, ContrastBringsNoLightBack) {
    for (const auto& [images, most] : {std::pair(5, 0.25), {12, 0.06}}) {
        SCOPED_TRACE(images);
        std::vector<ImageCapture> captures;
        for (int32_t image = 0; image < images; ++image) captures.push_back({{0.7 * image, 0}});
        const double end = captures.back().middle.x();
        const auto seen = [&](size_t image, double x, double y) {
            const double east = x - captures[image].middle.x(), ground = 0.4 + 0.08 * std::sin(9 * x) * std::cos(7 * y);
            return ColorSight{static_cast<int32_t>(image), east, y, ground * (1 + 0.2 * east)};
        };
        std::vector<SharedPlace> points;
        for (double x = -0.95; x < end + 1; x += 0.1)
            for (double y = -0.95; y < 1; y += 0.1) {
                SharedPlace point;
                for (size_t image = 0; image < captures.size(); ++image)
                    if (std::fabs(x - captures[image].middle.x()) < 1) point.push_back(seen(image, x, y));
                if (point.size() > 1) points.push_back(point);
            }
        const Match match(points, captures, true);
        double west = 0, east = 0;
        for (double x = 0.05; x < 0.5; x += 0.1)
            for (double y = -0.95; y < 1; y += 0.1) {
                west += match.valueOf(seen(0, x - 1, y));
                east += match.valueOf(seen(captures.size() - 1, end + 1 - x, y));
            }
        EXPECT_NEAR(east / west, 1, most);
    }
}

// Strips of a flight may differ in exposure, or lie below clouds, and half of a map may be of another year. That must not
// be taken for light from one side, which would make one end of the map much brighter than the other.
void expectNoSun(const std::function<double(int32_t column, int32_t row)>& exposureOf) {
    constexpr int32_t columns = 10, rows = 6;
    constexpr double step = 0.7;
    const auto groundAt = [](double x, double y) { return 0.4 + 0.15 * std::sin(2 * x) * std::cos(1.6 * y); };
    const auto seen = [&](int32_t image, double x, double y) {
        const double exposure = exposureOf(image % columns, image / columns) * (1 + 0.02 * std::sin(image));
        return ColorSight{image, x - step * (image % columns), y - step * (image / columns), groundAt(x, y) * exposure};
    };
    std::vector<ImageCapture> captures;
    for (int32_t image = 0; image < columns * rows; ++image)
        captures.push_back({{step * (image % columns), step * (image / columns)}});
    std::vector<SharedPlace> points;
    for (double x = -0.9; x < step * columns; x += 0.2)
        for (double y = -0.9; y < step * rows; y += 0.2) {
            SharedPlace point;
            for (int32_t image = 0; image < columns * rows; ++image)
                if (const ColorSight sight = seen(image, x, y); std::max(std::fabs(sight.x), std::fabs(sight.y)) < 1)
                    point.push_back(sight);
            points.push_back(point);
        }
    const Match match(points, captures);
    const auto shown = [&](int32_t image) {
        const double x = step * (image % columns), y = step * (image / columns);
        return match.valueOf(seen(image, x, y)) / groundAt(x, y);
    };
    EXPECT_NEAR(shown(columns * rows - 1) / shown(0), 1, 0.1);
}
TEST(PointAdjustment, StripsBelowCloudsAreNoSun) {
    const std::vector<double> exposures{0.85, 1.1, 0.9, 1, 1.2, 1.15};
    expectNoSun([&](int32_t, int32_t row) { return exposures[static_cast<size_t>(row)]; });
}
TEST(PointAdjustment, AnotherYearIsNoSun) {
    expectNoSun([](int32_t column, int32_t) { return column < 5 ? 1 : 1.25; });
}

// Differences on water or snow are light and noise, and trees look other from each side. Haze is to be found all the same.
TEST(PointAdjustment, OnlyWhatBothImagesShowTellsContrast) {
    const struct {
        double common, own;  // patterns that both images show, or each by itself
        double contrast;     // of the second image
        double least, most;  // of the factor that evens it out
    } cases[]{
        {0.05, 0.005, 0.8, 1.2, 1.25}, {0, 0.01, 0.4, 1, 1}, {0.05, 0.03, 0.8, 1, 1.05}, {0.05, 0.01, 0.5, 1.5, 1.7}};
    for (const auto& one : cases) {
        SCOPED_TRACE(&one - cases);
        std::vector<SharedPlace> points;
        for (int i = 0; i < 100; ++i) {
            const double common = one.common * std::sin(i);
            points.push_back({{0, 0, 0, 0.5 + common + one.own * std::sin(7 * i + 1)},
                              {1, 0, 0, 0.5 + one.contrast * (common + one.own * std::cos(5 * i))}});
        }
        const std::vector<double> gains =
            adjustContrast(points, std::vector(2, Eigen::Vector2d(0, 0)), {false, false}, {0, 0});
        EXPECT_GT(gains[1] / gains[0], one.least - 0.02);
        EXPECT_LT(gains[1] / gains[0], one.most + 0.02);
    }
}

// Two photos of woods may share nothing but a strip of pale road, which they show from opposite sides.
TEST(PointAdjustment, StripOfRoadTellsNoContrastOfWoods) {
    constexpr int32_t photos = 6;
    std::vector<SharedPlace> points;
    const auto share = [&](int32_t one, int32_t other, double trees, double contrast) {
        for (int i = 0; i < 20; ++i)
            points.push_back({{one, 0, 0, 0.5 + 0.05 * std::sin(i) + trees * std::sin(7 * i + 1)},
                              {other, 0, 0, 0.5 + contrast * 0.05 * std::sin(i) + trees * std::cos(5 * i)}});
    };
    for (int32_t one = 0; one < photos; ++one)
        for (int32_t other = one + 1; other < photos; ++other)
            if (other < photos - 1 || one > 0) share(one, other, 0.05, 1);
    share(0, photos - 1, 0, 0.5);
    const std::vector<double> gains = adjustContrast(points, std::vector(photos, Eigen::Vector2d(0, 0)),
                                                     std::vector<bool>(photos), std::vector<int32_t>(photos));
    EXPECT_NEAR(gains[photos - 1] / gains[0], 1, 0.3);
}

// What grows steadily over the map is removed. A step between two days stays, and so do differences by chance, and whatever
// is connected to images that are corrected already.
TEST(SteadyDrift, IsNeitherStepNorChance) {
    const struct {
        size_t images;
        double growth, step, chance;
        bool hasFixed;
        double least, most;  // of the last value, as a multiple of what it was
    } cases[]{{12, 0.1, 0, 0, false, 0, 0.01}, {12, 0.1, 0, 0.1, false, -0.2, 0.2}, {12, 0, 0.1, 0, false, 0.8, 1},
              {12, 0, 0, 0.1, false, 1, 1},    {12, 0.1, 0, 0, true, 1, 1},         {5, 0.1, 0, 0, false, 0, 0.01},
              {6, 0, 0.1, 0, false, 1, 1}};
    for (const auto& one : cases) {
        SCOPED_TRACE(&one - cases);
        std::vector<double> values;
        std::vector<Eigen::Vector2d> middles;
        for (size_t image = 0; image < one.images; ++image) {
            const double place = static_cast<double>(image) - static_cast<double>(one.images - 1) / 2;
            middles.emplace_back(0.7 * place, -0.2 * place);
            values.push_back(one.growth * place + (place > 0 ? one.step : -one.step) +
                             one.chance * (static_cast<double>(image * 5 % 7) - 3) / 3);
        }
        std::vector<bool> isFixed(one.images);
        isFixed[0] = one.hasFixed;
        const double last = values.back();
        removeDrift(values, middles, std::vector<int32_t>(one.images), isFixed);
        EXPECT_GE(values.back() / last, one.least - 1e-9);
        EXPECT_LE(values.back() / last, one.most + 1e-9);
    }
}

// Two strips differ steadily across a flight, and four strips of two days nearly so. These may be real differences, unlike
// what grows along all strips.
TEST(SteadyDrift, IsNoDifferenceOfStrips) {
    for (const auto& [strips, growth] : {std::pair(2, 0.05), {4, 0.0}}) {
        std::vector<double> values;
        std::vector<Eigen::Vector2d> middles;
        for (int strip = 0; strip < strips; ++strip)
            for (int image = 0; image < 6; ++image) {
                middles.emplace_back(0.7 * image, strip);
                values.push_back(growth * image + (2 * strip < strips ? 0 : 0.2));
            }
        removeDrift(values, middles, std::vector<int32_t>(values.size()), std::vector<bool>(values.size()));
        for (size_t image = 0; image < values.size(); ++image)
            EXPECT_NEAR(values[image] - values[0], 2 * image < values.size() ? 0 : 0.2, 0.02) << strips;
    }
}

// Clouds must be found. Images agree very well on calm water and less on land, but land isn't odd. Where several images see
// the ground below a cloud, only the cloudy one is odd.
TEST(OddSights, AreThoseOfClouds) {
    std::vector<SharedPlace> points;
    std::vector<bool> isCloudy;
    for (int i = 0; i < 400; ++i) {
        const double ground = i < 250 ? 0.1 : 0.4 + 0.1 * std::sin(i), apart = i < 250 ? 0.001 : 0.04;
        const bool hasCloud = i % 20 < 5;
        SharedPlace& point = points.emplace_back();
        for (int32_t image = 0; image < 2 + i % 3; ++image)
            point.push_back({image, 0, 0, image == 1 && hasCloud ? 0.9 : ground + apart * std::cos(5 * i + image)});
        for (const ColorSight& sight : point) isCloudy.push_back(hasCloud && (sight.image == 1 || point.size() == 2));
    }
    std::vector<bool> isOdd(isCloudy.size());
    addOddSights(points, std::vector<PointColors>(4, PointColors::Zero(3)), isOdd);
    EXPECT_EQ(isOdd, isCloudy);
}

}  // namespace vexa

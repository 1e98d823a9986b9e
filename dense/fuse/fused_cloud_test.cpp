/*
 * Fuses made-up clouds, whose right heights are known from a formula, and checks which cells get a
 * point, at what height and in what color. Each test gives writeCloud() a box and a function that
 * tells one pair's height at a place, or not-a-number where the pair finds nothing. run() then
 * calls fuseClouds() on these files for one tile and returns the points. Wrong patches, random
 * heights and gaps show how the pairs' agreement decides.
 */
#include "dense/fuse/fused_cloud.h"

#include "dense/test_clouds.h"

#include <map>
#include <random>

namespace vexa {
namespace {

using FusedCloudTest = CloudTest;

// A slope with a house, and a lake. The lake and the rims of the flight are where one pair alone has heights.
constexpr Box2 all{0, 0, 150, 60};
bool isLake(double x, double y) { return std::hypot(x - 70, y - 30) < 15; }
bool isHouse(double x, double y) { return std::fabs(x - 40) < 5 && std::fabs(y - 20) < 5; }
double groundAt(double x) { return 300 + 0.2 * x; }
double heightAt(double x, double y) { return groundAt(x) + (isHouse(x, y) ? 8 : 0); }

// Gives the heights of one pair. The number seeds the random values, so a pair is the same in each
// run, while different pairs have different gaps. Each call moves the generator on, so a height
// depends on the calls before it.
class Pair {
public:
    explicit Pair(int number) : number_(number), random_(static_cast<unsigned>(number)) {}
    double operator()(double x, double y) {
        // One place in three has a height here, up to 9.99 above the ground, so that pairs seldom
        // agree.
        if (isLake(x, y)) return random_() % 3 == 0 ? groundAt(x) + random_() % 1000 * 0.01 : NAN;
        if (random_() % 10 == 0) return NAN;
        // One pair took a part of the ground for something else.
        if (number_ == 2 && std::hypot(x - 60, y - 50) < 4) return groundAt(x) + 3;
        // Pairs 1 to 3 lie 0.02, 0.04 and 0.06 too high, within the 0.07 that the test allows.
        return heightAt(x, y) + 0.02 * number_;
    }

private:
    const int number_;
    std::mt19937 random_;
};

TEST_F(FusedCloudTest, PairsAgreeOnTheSurface) {
    constexpr uint16_t colors[]{1000, 50000, 2000};
    std::vector<std::string> clouds;
    for (int i = 1; i <= 3; ++i)
        clouds.push_back(writeCloud(std::to_string(i) + ".las", {20, 0, 110, 60}, Pair(i), {colors[i - 1], 0, 0}));
    clouds.push_back(writeCloud("rim.las", {100, 0, 150, 60}, Pair(1)));
    clouds.push_back(writeCloud("none.las", {0, 0, 10, 10}, [](double, double) { return NAN; }));

    const std::vector<LasPoint> points = run(&fuseClouds, clouds, all);
    double lakeCount = 0, rimCount = 0, houseCount = 0;
    for (const auto& [place, kind, echo, echoCount, color] : points) {
        // Heights on the lake aren't compared, as random ones can agree by chance; only their
        // number is limited.
        if (isLake(place.x, place.y)) {
            ++lakeCount;
            continue;
        }
        EXPECT_NEAR(place.z, heightAt(place.x, place.y), 0.07) << place.x << " " << place.y;
        // Past 110 only rim.las has heights, and it lacks one in ten, hence the lower share of
        // 0.85 below.
        rimCount += place.x > 110;
        houseCount += isHouse(place.x, place.y);
        // The second pair's red of 50000 mustn't show where that pair is 3 too high, while the
        // 1000 and 2000 of the others may. The circle is half a unit smaller than the wrong patch,
        // to spare the cells at its edge.
        const bool isFalseInSecond = std::hypot(place.x - 60, place.y - 50) < 3.5;
        EXPECT_LE(color[0], isFalseInSecond ? 2000 : 50000);
    }
    constexpr double cells = 1 / (cell * cell);
    EXPECT_LT(lakeCount, 0.02 * 15 * 15 * 3.14 * cells);
    EXPECT_GT(rimCount, 0.85 * 40 * 60 * cells);
    EXPECT_GT(houseCount, 0.95 * 10 * 10 * cells);
    EXPECT_GT(points.size(), 0.9 * (130 * 60 - 15 * 15 * 3.14) * cells);

    // Tiles have the same points, each of them once.
    std::map<std::pair<double, double>, double> whole, tiled;
    // Places are keys and are compared exactly, so a tile has to give the very same numbers as the
    // whole.
    for (const LasPoint& point : points) whole[{point.place.x, point.place.y}] = point.place.z;
    // The edges at 62.5 and 31 cut the lake, and the first also the wrong patch, where a result
    // that depends on the tile would show.
    for (const Box2& tile : {Box2{0, 0, 62.5, 60}, Box2{62.5, 0, 150, 31}, Box2{62.5, 31, 150, 60}})
        for (const LasPoint& point : run(&fuseClouds, clouds, tile))
            EXPECT_TRUE(tiled.try_emplace({point.place.x, point.place.y}, point.place.z).second);
    EXPECT_EQ(whole, tiled);

    // A single pair gives a surface, too, and no pair an empty one.
    EXPECT_GT(run(&fuseClouds, {clouds[0]}, all).size(), 0.85 * (90 * 60 - 15 * 15 * 3.14) * cells);
    EXPECT_TRUE(run(&fuseClouds, {clouds.back()}, all).empty());
}

// About three of the fifteen pairs have a height in a water cell, spread over 2 units. On land all
// lie within 0.1, and each cell of the 30 by 30 units has to get its point.
TEST_F(FusedCloudTest, ManyPairsDontAgreeOnWaterByChance) {
    const auto isWater = [](double x) { return x > 15 && x < 45; };
    std::vector<std::string> clouds;
    for (unsigned pair = 0; pair < 15; ++pair) {
        std::mt19937 random(pair);
        const auto height = [&](double x, double) {
            if (isWater(x)) return random() % 5 == 0 ? 300 + random() % 200 * 0.01 : NAN;
            return 300 + random() % 100 * 0.001;
        };
        clouds.push_back(writeCloud(std::to_string(pair) + ".las", {0, 0, 60, 30}, height));
    }
    int onWater = 0, onLand = 0;
    for (const LasPoint& point : run(&fuseClouds, clouds, {0, 0, 60, 30}))
        ++(isWater(point.place.x) ? onWater : onLand);
    EXPECT_LT(onWater, 100) << "of 3600 cells";
    EXPECT_EQ(onLand, 3600);
}

// Thirteen pairs find nothing on the roof, and the two that agree on 304 have to be enough. It is
// 8 by 30 units, which makes 960 cells.
TEST_F(FusedCloudTest, TwoPairsAreEnoughForARoof) {
    const auto isRoof = [](double x) { return x > 24 && x < 32; };
    std::vector<std::string> clouds;
    for (int pair = 0; pair < 15; ++pair)
        clouds.push_back(writeCloud(std::to_string(pair) + ".las", {0, 0, 60, 30}, [&](double x, double) {
            return !isRoof(x) ? 300 : pair < 2 ? 304 : NAN;
        }));
    int onRoof = 0;
    for (const LasPoint& point : run(&fuseClouds, clouds, {0, 0, 60, 30})) onRoof += isRoof(point.place.x);
    EXPECT_EQ(onRoof, 960);
}

TEST_F(FusedCloudTest, OnePairIsEnoughForARoofWhereNoOtherLooks) {
    struct Case {
        const char* name;
        double stripWidth, othersEnd;  // the pair finds strips of the metal, and others nothing
        bool isKept;
    };
    // The first pair alone finds metal: with a width of 4, in strips from 70 to 74, 80 to 84 and
    // 90 to 94. Others that end at 50 haven't looked there, while those that reach 120 have, and
    // their gaps count against the strips.
    const auto isMetal = [](double x, double y) { return x > 60 && x < 110 && y > 10 && y < 50; };
    for (const Case& test : {Case{"a roof at the rim", 4, 50, true}, Case{"specks at the rim", 1.5, 50, false},
                             Case{"others look there, too", 4, 120, false}}) {
        std::vector<std::string> clouds;
        int all = 0, kept = 0;
        for (int pair = 0; pair < 3; ++pair)
            clouds.push_back(writeCloud(
                std::to_string(pair) + ".las", {0, 0, pair == 0 ? 120 : test.othersEnd, 60}, [&](double x, double y) {
                    if (!isMetal(x, y)) return 300.0;
                    const bool isStrip = x > 70 && x < 100 && std::fmod(x, 10) < test.stripWidth;
                    if (pair > 0 || !isStrip) return double(NAN);
                    // Only the first pair gets here, so this counts the points of its strips.
                    ++all;
                    return 304.0;
                }));
        for (const LasPoint& point : run(&fuseClouds, clouds, {0, 0, 120, 60})) kept += point.place.z > 302;
        EXPECT_EQ(kept, test.isKept ? all : 0) << test.name;
    }
}

}  // namespace
}  // namespace vexa

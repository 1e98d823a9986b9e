/*
 * Runs the classification on made-up clouds and checks the points that it writes. The first test
 * compares their classes with the formulas that shaped the surface, so the right answer is known
 * at every place. The second looks at count, place and height after a change of the map.
 */
#include "dense/filter/ground_points.h"

#include "dense/test_clouds.h"
#include "platform/geometry/projection.h"

namespace vexa {
namespace {

using GroundPointsTest = CloudTest;

TEST_F(GroundPointsTest, GroundLiesBelowHousesAndGoesOnOverTerraces) {
    // A slope of 1 in 4 with a step of 2.5 every 30: at x = 30 the ground jumps from 7.5 to 10.
    const auto groundAt = [](double x) { return 0.25 * x + 2.5 * std::floor(x / 30); };
    const auto objectAt = [](double x, double y) {
        // 24 wide and 40 long, so its narrow side stays below the objectSize of 30.
        const bool isHall = std::fabs(x - 45) < 12 && std::fabs(y - 60) < 20;
        const double toTree = std::hypot(x - 80, y - 30);
        return isHall ? 7 : toTree < 4 ? 3 + std::sqrt(16 - toTree * toTree) : 0;
    };
    const auto heightAt = [&](double x, double y) { return groundAt(x) + objectAt(x, y) + 0.05 * std::sin(9 * x * y); };
    // The second cloud lies beyond the extent, so its points must not add to the number expected
    // below.
    const std::vector<std::string> clouds{writeCloud("tile.las", {0, 0, 100, 100}, heightAt),
                                          writeCloud("next.las", {100, 0, 130, 100}, heightAt)};
    double groundCount = 0, lostCount = 0;
    const std::vector<LasPoint> points = run(&classifyGround, clouds, {0, 0, 100, 100}, {{"objectSize", 30}});
    EXPECT_EQ(points.size(), 200u * 200);
    for (const LasPoint& point : points) {
        const bool isGround = point.kind == LasPoint::ground;
        if (objectAt(point.place.x, point.place.y) > 0) {
            EXPECT_FALSE(isGround) << point.place.x << " " << point.place.y;
            continue;
        }
        ++groundCount;
        lostCount += !isGround;
    }
    EXPECT_LT(lostCount, 0.05 * groundCount);
}

TEST_F(GroundPointsTest, PointsComeOntoTheMapThatWasAskedFor) {
    // 300 metres are 300 / 0.3048 = 984.25 feet.
    constexpr int longIsland = 2263, manyFeetHigh = 984;
    const auto level = [](double, double) { return 300; };
    const SpatialReference wanted = SpatialReference::fromCode(longIsland);
    const std::vector<std::string> clouds{writeCloud("a.las", {0, 0, 20, 20}, level)};
    const auto points = run(&classifyGround, clouds, {0, 0, 20, 20}, {{"srs", {{"code", longIsland}}}});
    ASSERT_EQ(points.size(), 40u * 40);
    const LasFile file(path("made.las"));
    EXPECT_TRUE(file.reference().sameAs(wanted));
    EXPECT_NEAR(points[0].place.z, manyFeetHigh, 1);
    const Box2 back = projected(file.extent(), Projection(wanted, SpatialReference::fromCode(32633)));
    EXPECT_TRUE(back.grown(1, 1).contains({east + 10, north + 10}));
}

}  // namespace
}  // namespace vexa

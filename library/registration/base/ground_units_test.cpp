/*
 * Checks the scale of maps in metres, feet and degrees against known lengths, and the choice of a
 * map to measure in. A second test puts one camera into several maps and expects the same pose
 * from each.
 */
#include "registration/base/ground_units.h"

#include "platform/com/attach.h"
#include "registration/base/sensor_view.h"
#include "registration/base/test_photos.h"

#include <gtest/gtest.h>

#include <numbers>

namespace vexa {
namespace {

const Attached attached;

TEST(GroundUnits, MeasureOnTheGroundInAnyMap) {
    const SpatialReference degrees = SpatialReference::fromCode(4326);
    const Coord europe{13.84, 46.95}, texas{-97.5, 33}, equator{10, 1};
    struct Case {
        int code;
        Coord place, unit;  // in degrees
        // Code of the map that `measuringMap` must return for the case.
        int measuredIn;
    };
    for (const auto& [code, place, unit, measuredIn] : {Case{32633, europe, {1, 1}, 32633},
                                                        {3857, europe, {0.6842, 0.6815}, 32633},
                                                        {3857, equator, {1, 1}, 3857},
                                                        {4326, europe, {76136, 111170}, 32633},
                                                        {2276, texas, {1, 1}, 2276}}) {  // in feet
        SCOPED_TRACE(code);
        const SpatialReference map = SpatialReference::fromCode(code);
        const Coord at = Projection(degrees, map).apply(place), found = groundUnits(map, at);
        EXPECT_NEAR(found.x / unit.x, 1, 1e-3);
        // Ratios are compared, so that one tolerance serves units near 1 as well as those near
        // 111170.
        EXPECT_NEAR(found.y / unit.y, 1, 1e-3);
        EXPECT_EQ(measuringMap({map}, at).code(), measuredIn);
        // The place counts in the last map of the list, hence `at` above, where the case's map is
        // last, and the place in degrees here.
        EXPECT_EQ(measuringMap({map, degrees}, place).code(), measuredIn);
        // With degrees first, heights are in metres and the map in feet is passed over. At
        // longitude -97.5 the UTM zone is 14, thus 32614.
        const int inMetres = map.isProjected() && map.unitFactor() != 1 ? 32614 : measuredIn;
        EXPECT_EQ(measuringMap({degrees, map}, at).code(), inMetres) << "heights beside degrees are metres";
    }
    EXPECT_EQ(measuringMap({SpatialReference::fromCode(3857), testMap()}, {412000, 5200000}).code(), 32633);
    // Without a known map or place nothing can be tested, and the first map comes back as it is.
    EXPECT_FALSE(measuringMap({SpatialReference()}, {NAN, NAN}).isKnown());
}

// A camera looks the same way whatever map its place is in. North differs by less than a degree.
TEST(GroundUnits, CamerasStandInAnyMap) {
    const TestBlock::Camera truth = TestBlock::cameraOf(2);
    for (const int code : {32633, 3857, 4326}) {
        SCOPED_TRACE(code);
        const SpatialReference map = SpatialReference::fromCode(code);
        const auto camera = testCamera(2);
        const Coord at = Projection(testMap(), map).apply(Coord{truth.centre[0], truth.centre[1]});
        // Only the place goes into the other map. The height and the rotation of the camera stay,
        // and the view must bring the place back into the test map.
        check(camera->putref_SensorPosition(newPoint(at, truth.centre[2]).get()));
        check(camera->putref_SpatialReference(newReference(map).get()));
        const auto pose = SensorView(camera.get(), testMap()).pose();
        ASSERT_TRUE(pose);
        for (size_t k = 0; k < 3; ++k) EXPECT_NEAR(pose->centre[k], truth.centre[k], 0.01);
        // The last element of the rotation is the cosine of the angle between the viewing axis and
        // the vertical.
        EXPECT_NEAR(pose->tilt(), std::acos(truth.rotation[8]) * 180 / std::numbers::pi, 0.01);
        EXPECT_NEAR(pose->angles().kappa, truth.kappa, 1);
    }
}

}  // namespace
}  // namespace vexa

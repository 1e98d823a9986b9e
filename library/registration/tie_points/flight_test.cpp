/*
 * Checks the methods and the radius that classifyFlight() chooses for a made-up flight of 72
 * photos. flightAt() builds a flight that leaves the defaults alone, and the tests then change
 * tilts, cameras or centres to lead into another case. The expected masks are sums of the bits in
 * PairMethods. Each test passes the same PairMethods on to its second call, so those results build
 * on the first ones.
 */
#include "registration/tie_points/flight.h"

#include <gtest/gtest.h>

#include <numbers>

namespace vexa {
namespace {

// Strips that are flown to and fro. The camera turns with the plane.
std::vector<PlannedImage> flightAt(double degrees, double wobble = 0) {
    const double heading = degrees * std::numbers::pi / 180, c = std::cos(heading), s = std::sin(heading);
    std::vector<PlannedImage> images;
    for (int strip = 0; strip < 6; ++strip)
        for (int frame = 0; frame < 12; ++frame) {
            // Odd strips run backwards: their first frame lies at 11 * 40 = 440, where the strip
            // before ended. A wobble of 200 moves photos farther than the 90 between strips, so
            // the lines break up.
            const double along = (strip % 2 ? 11 - frame : frame) * 40.0,
                         across = strip * 90.0 + wobble * std::sin(frame * 2.1 + strip);
            const auto id = static_cast<int32_t>(images.size() + 1);
            // Dates rise with the ids and are all different, and a tilt of 3 is below both limits.
            images.push_back({.id = id,
                              .name = "img" + std::to_string(id),
                              .date = id / 1000.0,
                              .isFrame = true,
                              .centre = Vector3{along * c - across * s, along * s + across * c, 500},
                              .tilt = 3,
                              .camera = "A"});
        }
    return images;
}

TEST(Flight, IsClassedAlikeWhateverItsHeading) {
    for (int heading = 0; heading < 360; heading += 10) {
        SCOPED_TRACE(heading);
        for (const double wobble : {0.0, 200.0}) {
            std::vector<PlannedImage> images = flightAt(heading, wobble);
            std::vector<const PlannedImage*> stations;
            for (const PlannedImage& image : images) stations.push_back(&image);
            EXPECT_EQ(isUnstructuredFlight(stations), wobble > 0);
            EXPECT_FALSE(isMultiHeadCamera(stations));

            PairMethods methods;
            classifyFlight(images, false, methods);
            EXPECT_EQ(methods.chosenMethods, 15u);
            EXPECT_EQ(methods.radius, 3);
            for (PlannedImage& image : images) image.tilt = 70;  // their footprints can't be trusted
            // The oblique case takes coverage away and adds similarity: 15 - 2 + 16 = 29.
            classifyFlight(images, false, methods);
            EXPECT_EQ(methods.chosenMethods, 29u);
            EXPECT_EQ(methods.radius, wobble > 0 ? 12 : 6);
        }
    }
}

TEST(Flight, KnowsSeveralCamerasInOnePlane) {
    std::vector<PlannedImage> images = flightAt(30);
    // The count is taken beforehand because the vector grows in the loop. The copies keep place
    // and date, which makes them a second camera in the same plane.
    for (size_t i = 0, count = images.size(); i < count; ++i) {
        images.push_back(images[i]);
        images.back().id += 1000;
        images.back().camera = "B";
    }
    for (PlannedImage& image : images) {
        image.tilt = 45;
        image.knowsHeight = false;
    }
    PairMethods methods;
    // Without this the first result would be 29 instead of 13.
    methods.callersChoice[PairMethods::similarity] = 0;
    classifyFlight(images, false, methods);
    EXPECT_EQ(methods.chosenMethods, 13u);
    // Five times the larger of 3 and 6, as several cameras are found.
    EXPECT_EQ(methods.radius, 30);
    // Without places, distance goes as well: 13 - 4 = 9.
    for (PlannedImage& image : images) image.centre.reset();
    classifyFlight(images, false, methods);
    EXPECT_EQ(methods.chosenMethods, 9u);
}

}  // namespace
}  // namespace vexa

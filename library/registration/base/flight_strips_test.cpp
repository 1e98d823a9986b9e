/*
 * Puts a place from within a turn and a repeated place among the camera centres of TestBlock, and
 * checks which strips and headings flightStrips finds there. Unmoved cameras, too few places and
 * the two angle helpers follow.
 */
#include "registration/base/flight_strips.h"

#include "platform/com/error.h"
#include "registration/base/test_block.h"

#include <gtest/gtest.h>

namespace vexa {
namespace {

TEST(FlightStrips, EndWhereAFlightTurns) {
    std::vector<Coord> places;
    for (int i = 0; i < TestBlock::images; ++i) {
        const auto centre = TestBlock::cameraOf(i).centre;
        places.push_back({centre[0], centre[1]});
    }
    places.insert(places.begin() + 8, {places[7].x + 300, places[7].y + 300});  // taken during the turn
    // Inserted after the turn but in front of it, so the turn moves from index 8 to 9 and strip 1
    // grows from 8 places to 9.
    places.insert(places.begin() + 3, places[3]);                               // taken twice
    const std::vector<StripPlace> found = flightStrips(places);
    std::vector<int32_t> strips;
    for (const StripPlace& place : found) strips.push_back(place.strip);
    std::vector<int32_t> expected(9, 1);
    expected.push_back(0);
    expected.insert(expected.end(), 8, 2);
    expected.insert(expected.end(), 8, 3);
    EXPECT_EQ(strips, expected);
    EXPECT_NEAR(found[3].heading, std::numbers::pi / 2, 0.15);
    EXPECT_NEAR(found[12].heading, -std::numbers::pi / 2, 0.15);

    const std::vector<Coord> still(3);
    EXPECT_TRUE(std::isnan(flightStrips(still)[2].heading));
    EXPECT_THROW(flightStrips(std::span(still).first(1)), Failure);
    EXPECT_NEAR(angleBetween(0.1, 2 * std::numbers::pi - 0.1), 0.2, 1e-12);
    EXPECT_EQ(angleBetween(NAN, 1), std::numbers::pi);
    // -270 degrees is the same direction as 90.
    EXPECT_NEAR(degreesOf(-1.5 * std::numbers::pi), 90, 1e-12);
}

}  // namespace
}  // namespace vexa

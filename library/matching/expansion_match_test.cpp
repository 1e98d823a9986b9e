/*
 * Checks that a few rough matches between two frames grow into many exact ones, and that the
 * fullest bin of angles is picked. TestBlock's cameras and ground supply the true places.
 */
#include "matching/expansion_match.h"

#include "matching/corners.h"
#include "matching/test_frames.h"

#include <gtest/gtest.h>

#include <numbers>

namespace vexa {
namespace {

TEST(ExpansionMatch, FewMatchesLeadToMany) {
    const GrayImage& from = testFrame(6);
    std::vector<Feature> corners;
    // The corners come strongest first, so the limit keeps the 300 strongest.
    for (const Corner& corner : findCorners(cornerResponse(from), 1e-9))
        if (corners.size() < 300) corners.push_back({.column = double(corner.column), .row = double(corner.row)});
    for (const int other : {7, 9}) {  // the next frame of the strip, and one of the strip that is flown back
        const auto a = TestBlock::cameraOf(6), b = TestBlock::cameraOf(other);
        std::vector<FeatureMatch> known;
        for (int x = 40; x < from.columns; x += 80)
            for (int y = 40; y < from.rows; y += 80) {
                const auto there = TestBlock::pixelOf(b, TestBlock::groundAt(a, x, y));
                if (there.column < 0 || there.row < 0 || there.column >= from.columns || there.row >= from.rows)
                    continue;
                // The known matches are about 1.4 pixels off, so the accuracy asserted below has
                // to come from the images.
                Feature seen{.column = there.column + 1, .row = there.row - 1};
                seen.orientation = static_cast<float>((b.kappa - a.kappa) * std::numbers::pi / 180);
                known.push_back({{.column = double(x), .row = double(y)}, seen, 0});
            }
        ASSERT_GT(known.size(), 3u) << other;
        const auto found = expandMatches(known, corners, from, testFrame(other));
        size_t exact = 0;
        for (const auto& [here, there, distance] : found)
            exact += missOf(6, here.column, here.row, other, there.column, there.row) < 0.5;
        EXPECT_GT(exact, 50u) << other;
        // More than 95 percent must be exact: of 100 matches, 96 pass (1920 > 1900) and 95 don't.
        EXPECT_GT(exact * 20, found.size() * 19) << other << ": " << exact << " of " << found.size();

        const std::span few(known.data(), 2);  // too few to tell the rotation
        EXPECT_EQ(expandMatches(few, corners, from, testFrame(other)).size(), 2u);
    }
}

TEST(ExpansionMatch, MostAnglesTellTheTurn) {
    // The bins have fixed borders every 15 degrees, so 359.9 falls into the last one and the
    // others into the first.
    EXPECT_EQ(FindDominantRotation(std::vector{359.9, 0.1, 14.9}), (std::vector{false, true, true}));
    // Three bins hold one angle each. The lowest wins the tie, and 360 counts as 0.
    EXPECT_EQ(FindDominantRotation(std::vector{100.0, 20.0, 360.0}), (std::vector{false, false, true}));
}

}  // namespace
}  // namespace vexa

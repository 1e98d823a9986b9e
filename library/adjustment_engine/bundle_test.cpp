/*
 * Builds blocks whose true cameras, points and errors are known, spoils some of the input, and
 * checks that the errors are found and the truth comes back. The adjusting tests spoil sights
 * while the cameras are still true, then disturb the cameras, place the points anew and call
 * `adjustAndJudge`. The last test leaves the cameras exact and calls `judgeSights` alone, so that
 * nothing but the judgement can fail.
 */
#include "adjustment_engine/blunders.h"
#include "adjustment_engine/test_views.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace vexa {
namespace {

// The trace of the rotation that leads from a to b is 1 + 2 cos(angle). Equal rotations give 3,
// hence acos(1), or 0 degrees.
double degreesBetween(const Rotation& a, const Rotation& b) {
    double trace = 0;
    for (size_t i = 0; i < 9; ++i) trace += a[i] * b[i];
    // Rounding can push the cosine just past 1, where acos would return NaN.
    return std::acos(std::clamp((trace - 1) / 2, -1.0, 1.0)) * 180 / 3.14159265358979;
}

TEST(Bundle, BringsCamerasBackAndFindsWrongPoints) {
    TestViews views(0.3, 4);
    // A copy, taken before anything is spoiled; `block` below is a reference and follows each
    // change.
    const Block truth = views.block;
    Block& block = views.block;
    std::vector<bool> wrong(block.points.size());
    const Grouping ofPoint(block.sights, block.points.size(), [](const Sight& sight) { return sight.point; });
    size_t wrongs = 0;
    // With two sights a contradiction would not show which one is wrong, so such points are left
    // alone.
    for (size_t p = 0; p < wrong.size(); p += 12)
        if (const auto sights = ofPoint.of(p); sights.size() > 2) {
            Coord& pixel = block.sights[static_cast<size_t>(sights[views.random() % sights.size()])].pixel;
            // 5 to 44 pixels in any direction, at least 16 times the noise.
            const double angle = views.random() / 4294967296.0 * 6.2831853, size = 5 + views.random() % 40;
            pixel.x += size * std::cos(angle);
            pixel.y += size * std::sin(angle);
            wrong[p] = true;
            ++wrongs;
        }
    views.disturb(5, 1);
    BundleOptions options = views.knownAs(block, 5, 1);
    for (size_t p = 20; p < truth.points.size(); p += truth.points.size() / 9)
        options.points.push_back({static_cast<int32_t>(p), truth.points[p], {0.02, 0.02, 0.02}});
    // The check of the centres below divides by these.
    options.accuracies = true;
    placePoints(block);
    const CleanFit fit = adjustAndJudge(block, options);
    EXPECT_NEAR(fit.deviation, 0.3, 0.02);
    double worst = 0, turned = 0;
    for (size_t i = 0; i < block.images.size(); ++i) {
        // Each error counts in its own computed deviation, which tests the accuracies too: 0.08
        // off at a deviation of 0.02 is 4, and fails.
        for (size_t k = 0; k < 3; ++k)
            worst = std::max(
                worst, std::fabs(block.images[i].centre[k] - truth.images[i].centre[k]) / fit.images[i].centre[k]);
        turned = std::max(turned, degreesBetween(block.images[i].rotation, truth.images[i].rotation));
    }
    EXPECT_LT(worst, 3.5);
    EXPECT_LT(turned, 0.2);  // 0.1 to 0.14, depending on the noise and on how the machine rounds
    size_t found = 0, lost = 0;
    for (size_t p = 0; p < wrong.size(); ++p) {
        found += wrong[p] && fit.judgement.points[p];
        lost += !wrong[p] && fit.judgement.points[p];
    }
    // Of 50 wrong points, 48 must be found.
    EXPECT_GE(found, 0.95 * wrongs);
    EXPECT_LE(lost, 0.01 * (wrong.size() - wrongs));
}

TEST(Bundle, TrustsTheGroundMoreThanSightsThatAgree) {
    TestViews views(0.3);
    Block& block = views.block;
    const Grouping ofPoint(block.sights, block.points.size(), [](const Sight& sight) { return sight.point; });
    std::vector<size_t> known;
    for (size_t p = 0; p < block.points.size(); p += 5)
        if (ofPoint.of(p).size() > 2) known.push_back(p);
    // Two of them are spoiled below, which leaves at least five good ones to hold the block.
    ASSERT_GT(known.size(), 6u);
    const auto away = [&](size_t point) {
        const auto [x, y, z] = block.points[point];
        return Vector3{x + 20, y, z};
    };
    // All images but one show the first point at a wrong place. The second point was measured wrongly.
    const size_t deceived = known[0], misplaced = known[1];
    const auto first = ofPoint.of(deceived), second = ofPoint.of(misplaced);
    // The first sight stays right, so the sights that agree are the wrong ones, and only the known
    // place speaks against them.
    for (const int32_t i : first.subspan(1)) {
        Sight& sight = block.sights[static_cast<size_t>(i)];
        // Adding the miss makes the sight fit the false place exactly. This needs the true
        // cameras, hence comes before `disturb`.
        const Coord by = block.missedBy(sight, away(deceived)).value();
        sight.pixel.x += by.x;
        sight.pixel.y += by.y;
    }
    const double truth = block.points[misplaced][0];
    std::vector<KnownPlace> places;
    for (const size_t p : known)
        places.push_back({static_cast<int32_t>(p), p == misplaced ? away(p) : block.points[p], {0.02, 0.02, 0.02}});
    views.disturb(5, 1);
    for (BlockImage& image : block.images) image.centre[2] += 40;  // heights from another datum
    BundleOptions options = views.knownAs(block, 5, 1);
    options.points = places;
    placePoints(block);
    adjustAndJudge(block, options);
    // Even the one right sight of the first point has to go.
    for (const auto& sights : {first, second})
        for (const int32_t i : sights) EXPECT_FALSE(block.sights[static_cast<size_t>(i)].isUsed);
    // The point was said to be 20 units away, within 0.02, yet must end near the truth.
    EXPECT_NEAR(block.points[misplaced][0], truth, 0.5);
}

// Most cameras stand side by side, and hardly tell how far away a point is. A single wrong sight from elsewhere therefore
// moves the point to where it fits well itself, and the others miss it.
TEST(Judgement, FindsTheWrongSightsAmongMany) {
    TestViews views(0.3);
    Block block;
    block.cameras = views.block.cameras;
    for (const double x : {-55, -5, -4, -3, -2, -1, 0, 1, 2, 3, 4, 5, 60})
        block.images.push_back({0, {x, 0, 140}, {1, 0, 0, 0, -1, 0, 0, 0, -1}});
    std::vector<bool> isWrong;
    const auto between = [&](double least, double most) {
        return least + (most - least) * views.random() / 4294967296.0;
    };
    for (int32_t point = 0; point < 400; ++point) {
        block.points.push_back({between(-20, 20), between(-30, 30), between(-10, 10)});
        const size_t first = isWrong.size();
        // Runs parallel to `block.sights`: point 2 in image 3 has index 2 * 13 + 3 = 29.
        isWrong.resize(first + block.images.size());
        // Up to three wrong sights a point, fewer where the same image is drawn twice.
        for (int32_t k = 0; k < point % 4; ++k) isWrong[first + views.random() % block.images.size()] = true;
        for (int32_t image = 0; image < static_cast<int32_t>(block.images.size()); ++image) {
            Sight sight{image, point};
            // The pixel is still zero, so the miss is the projection itself.
            sight.pixel = block.missedBy(sight).value();
            const double error = isWrong[block.sights.size()] ? between(10, 40) : 0, angle = between(0, 6.2831853);
            sight.pixel.x += 0.3 * views.normal() + error * std::cos(angle);
            sight.pixel.y += 0.3 * views.normal() + error * std::sin(angle);
            block.sights.push_back(sight);
        }
    }
    judgeSights(block);
    size_t mistakes = 0;
    // Counts both kinds of mistake: wrong sights still used and right ones dropped.
    for (size_t i = 0; i < isWrong.size(); ++i) mistakes += block.sights[i].isUsed == isWrong[i];
    EXPECT_LE(mistakes, 3u);  // of 5200 sights
}

}  // namespace
}  // namespace vexa

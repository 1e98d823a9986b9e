/*
 * Checks that findPlaces brings a synthetic block back to its true places, however its recorded
 * values mislead. Each test keeps a copy of the true block, disturbs the images and then takes the
 * options from the result, so that the errors put in count as recorded values. Afterwards it
 * compares the reported contradictions with those errors, and the images with the copy. The copy
 * must therefore come before disturb, and knownAs after the last error.
 */
#include "adjustment_engine/first_places.h"
#include "adjustment_engine/lean.h"
#include "adjustment_engine/test_views.h"

#include <gtest/gtest.h>

#include <numbers>

namespace vexa {
namespace {

TEST(FirstPlaces, AreFoundWhateverWasToldOfHeadings) {
    const struct {
        const char* what;
        double turned;  // degrees by which the heading of every `each`th image is wrong
        size_t each;    // 0: all headings are right
        bool headings;  // whether any are recorded
        bool apart;     // two flights that share no points
        size_t contradicting;
        double astray;  // metres by which the places of some images are wrong
        double drift;   // metres by which heights drift during the flight
        std::vector<size_t> strays{3, 17};
    } cases[]{
        {"all is well", 0, 0, true, false, 0},
        {"some receivers are astray", 0, 0, true, false, 0, 60},
        {"or on another continent", 0, 0, true, false, 0, 5e6},
        {"or find their satellites late", 0, 0, true, false, 0, 500, 0, {0, 1, 2}},
        {"some fly backwards", 180, 11, true, false, 3},
        {"cameras are mounted across", 90, 1, true, false, 24},
        {"or the other way round", 180, 1, true, false, 24},
        {"nobody tells of headings", 137, 1, false, false, 0},
        {"nor in flights apart from each other", 137, 1, false, true, 0},
        {"heights drift", 0, 0, true, false, 0, 0, 100},
        {"and nobody tells of headings", 137, 1, false, false, 0, 0, 100},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.what);
        TestViews views(0.3);
        const Block truth = views.block;
        Block& block = views.block;
        if (one.apart)
            std::erase_if(block.sights, [](const Sight& sight) {
                // The first half of the images keeps the even points and the second half the odd
                // ones, so no point ties the two together.
                return (sight.image < TestBlock::images / 2) != (sight.point % 2 == 0);
            });
        views.disturb(2, 1);
        // With an each of 0 the loop must end at once, as i would never grow. With 24 images and
        // an each of 11, images 0, 11 and 22 are turned, hence three contradictions.
        for (size_t i = 0; i < block.images.size() && one.each; i += one.each) {
            Rotation& m = block.images[i].rotation;
            // Recorded headings are all wrong by the same angle, unrecorded ones by a multiple of
            // it: image 1 by 137 degrees, image 2 by 274.
            const double turn = one.turned * (one.headings ? 1 : static_cast<double>(i)) * std::numbers::pi / 180,
                         c = std::cos(turn), s = std::sin(turn);
            // Rotations take world directions to the camera. Mixing the first two columns turns
            // the image about the vertical, and the untouched third column keeps its tilt.
            for (size_t r = 0; r < 9; r += 3) {
                const double x = m[r], y = m[r + 1];
                m[r] = c * x + s * y;
                m[r + 1] = c * y - s * x;
            }
        }
        for (const size_t i : one.strays) block.images[i].centre[0] += one.astray;
        // Heights go from half the drift too low to half too high: with a drift of 100, from -50
        // metres at the first image to 50 at the last.
        for (size_t i = 0; i < block.images.size(); ++i)
            block.images[i].centre[2] += one.drift * (static_cast<double>(i) / (TestBlock::images - 1) - 0.5);
        BundleOptions options = views.knownAs(block, 3, 5);
        for (KnownTurn& known : options.turns)
            if (!one.headings) known.deviations[2] = INFINITY;
        const Contradictions found = findPlaces(block, options);
        EXPECT_EQ(found.turns.size(), one.contradicting);
        EXPECT_EQ(found.places.size(), one.astray > 0 ? one.strays.size() : 0);
        EXPECT_EQ(found.heights.size(), one.drift > 0 ? truth.images.size() : 0u);
        for (size_t i = 0; i < truth.images.size(); ++i) {
            const Vector3 &at = block.images[i].centre, &to = truth.images[i].centre;
            EXPECT_LT(std::hypot(at[0] - to[0], at[1] - to[1], at[2] - to[2]), 4) << i;
            double trace = 0;
            // This sum is the trace of the rotation between both orientations, which is 1 + 2 cos
            // of its angle. Above about 2.9988 the angle is below two degrees.
            for (size_t k = 0; k < 9; ++k) trace += block.images[i].rotation[k] * truth.images[i].rotation[k];
            EXPECT_GT(trace, 1 + 2 * std::cos(2 * std::numbers::pi / 180)) << i;
        }
    }
}

// A strip could turn about its own length, and its places don't tell by how much.
TEST(FirstPlaces, StripsLookWhereTheyToldAlsoWhenAPlaceIsWrong) {
    for (const double aside : {0.5, -0.3}) {
        SCOPED_TRACE(aside);
        TestViews views(0.3, 6, 0, TestBlock::frames);
        Block& block = views.block;
        const Vector3 &first = block.images[0].centre, &last = block.images.back().centre;
        const Eigen::Vector3d along(last[0] - first[0], last[1] - first[1], 0);
        // The whole strip, points included, turns about its line of flight before the copy is
        // taken, so looking aside is the truth here and not an error.
        setUpright(block, aside * along.normalized());
        const Block truth = block;
        views.disturb(2, 1);
        block.images[3].centre[0] += 60;
        block.images[3].centre[2] += 40;
        BundleOptions options = views.knownAs(block, 3, 5);
        for (KnownTurn& known : options.turns) known.deviations[2] = INFINITY;  // so that a network is needed
        const Contradictions found = findPlaces(block, options);
        EXPECT_EQ(found.places, std::vector<int32_t>{3});
        EXPECT_TRUE(found.turns.empty());
        for (size_t i = 0; i < truth.images.size(); ++i)
            for (size_t k = 6; k < 9; ++k)
                EXPECT_NEAR(block.images[i].rotation[k], truth.images[i].rotation[k], 0.04) << i;
    }
}

// A camera that is mounted obliquely without anybody knowing it, over a hillside. On level ground it would see the
// same: only the heights tell the difference.
TEST(FirstPlaces, BelieveHeightsThatAgreeWithOneAnother) {
    TestViews views(0.3);
    Block& block = views.block;
    constexpr double slope = 0.26;
    setUpright(block, {slope, 0, 0});
    // Negating two rows turns a camera half around its viewing axis. That is still a rotation,
    // which negating all three wouldn't be.
    for (int i = TestBlock::frames; i < 2 * TestBlock::frames; ++i)  // the strip that was flown back
        for (size_t k = 0; k < 6; ++k) block.images[static_cast<size_t>(i)].rotation[k] *= -1;
    // The pixels must turn with their cameras, or the sights would contradict the true rotations:
    // column 0 becomes the last one.
    for (Sight& sight : block.sights)
        if (sight.image / TestBlock::frames == 1)
            sight.pixel = {TestBlock::columns - 1 - sight.pixel.x, TestBlock::rows - 1 - sight.pixel.y};
    const Block truth = block;
    views.disturb(2, 1);
    for (BlockImage& image : block.images) image.rotation = {1, 0, 0, 0, 1, 0, 0, 0, 1};
    BundleOptions options = views.knownAs(block, 3, 5);
    for (KnownTurn& known : options.turns) known.deviations[2] = INFINITY;
    const Contradictions found = findPlaces(block, options);
    EXPECT_TRUE(found.isTiltOpen);
    EXPECT_TRUE(found.heights.empty());
    // A vertical axis turned by 0.26 changes by sin 0.26, about 0.257, in one component, while
    // about 0.087 is allowed. Keeping the upright angles told above would thus fail.
    for (size_t i = 0; i < truth.images.size(); ++i)
        for (size_t k = 6; k < 9; ++k)
            EXPECT_NEAR(block.images[i].rotation[k], truth.images[i].rotation[k], slope / 3) << i;
}

}  // namespace
}  // namespace vexa

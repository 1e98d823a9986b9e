/*
 * Runs the robust fits, the match filters and the feature stream on data whose right answers are
 * known. `matchesOf` projects ground points into two simulated frames and spoils those at index 4,
 * 9, 14 and so on, and `expectFit` counts on this pattern to tell right from wrong. The filter
 * tests use such matches too, or small sets whose scales and cells can be worked out by hand. The
 * stream test writes features to bytes, reads them back and then damages the bytes. Random numbers
 * have fixed seeds, so a failure comes again in the next run.
 */
#include "matching/match_filters.h"

#include "matching/feature_stream.h"
#include "matching/robust_fit.h"
#include "matching/test_frames.h"
#include "platform/com/error.h"

#include <gtest/gtest.h>

#include <random>

namespace vexa {
namespace {

// Matches between two frames of the simulated flight, every fifth of them wrong.
std::vector<FeatureMatch> matchesOf(int from, int to, bool flat = false) {
    std::vector<FeatureMatch> matches;
    const auto a = TestBlock::cameraOf(from), b = TestBlock::cameraOf(to);
    std::mt19937 random(5);
    for (int row = 30; row < TestBlock::rows; row += 40)
        for (int column = 30; column < TestBlock::columns; column += 40) {
            auto ground = TestBlock::groundAt(a, column, row);
            if (flat) ground[2] = TestBlock::level;
            // A point moved to the flat level no longer shows at the pixel it came from, so it is
            // projected into the first frame as well instead of taking `column` and `row`.
            const auto here = TestBlock::pixelOf(a, ground), there = TestBlock::pixelOf(b, ground);
            FeatureMatch match{{1, here.column, here.row}, {1, there.column, there.row}};
            if (matches.size() % 5 == 4) {
                match.to.column = random() % 640;
                match.to.row = random() % 480;
            }
            matches.push_back(match);
        }
    return matches;
}

template<class Model> void expectFit(bool flat, double tolerance) {
    const std::vector<PlacePair> pairs = placesOf(matchesOf(9, 10, flat));
    const auto fit = robustFit<Model>(pairs, tolerance);
    ASSERT_TRUE(fit);
    size_t wrong = 0;
    for (size_t i = 0; i < pairs.size(); ++i) {
        if (i % 5 != 4) EXPECT_TRUE(fit->fits[i]) << i;
        else wrong += fit->fits[i];
    }
    // A random place can lie near its epipolar line by chance, so one pair in fifty may fit
    // although it is wrong, a tenth of the wrong ones.
    EXPECT_LE(wrong, pairs.size() / 50);
}

TEST(RobustFit, FindsWhatMostObey) {
    expectFit<PerspectiveModel>(true, 0.01);
    expectFit<EpipolarModel>(false, 0.5);
    // Twenty copies of one pair: a sample has four different indices but a single place, which
    // settles no homography, so no round yields a model.
    const std::vector<PlacePair> line(20, {{1, 1}, {2, 2}});
    EXPECT_FALSE(robustFit<PerspectiveModel>(line, 1));
}

TEST(MatchFilters, RemoveWrongMatchesOverHillsAndPlains) {
    for (const bool flat : {false, true}) {
        auto matches = matchesOf(9, 10, flat);
        const size_t all = matches.size();
        EXPECT_TRUE(RemoveEpipolarOutliers(matches, 0));
        EXPECT_EQ(matches.size(), all);
        EXPECT_TRUE(RemoveEpipolarOutliers(matches, 6));
        size_t right = 0;
        for (const FeatureMatch& m : matches)
            right += missOf(9, m.from.column, m.from.row, 10, m.to.column, m.to.row) < (flat ? 30 : 0.1);
        EXPECT_GT(right, all / 2) << flat;
        EXPECT_LT(matches.size() - right, all / 20) << flat;
    }
    std::vector<FeatureMatch> few = matchesOf(9, 10);
    few.resize(15);
    EXPECT_TRUE(RemoveEpipolarOutliers(few, 1));
    EXPECT_EQ(few.size(), 15u);
    few.resize(3);
    // Too few matches give false even when the factor switches the filter off.
    EXPECT_FALSE(RemoveEpipolarOutliers(few, 0));
}

TEST(MatchFilters, ScalesAndBuckets) {
    // Maps (column, row) to (-row * y, column * x), a quarter turn that scales the first axis by x
    // and the second by y.
    const auto stretched = [](double x, double y) {
        std::vector<FeatureMatch> matches;
        for (const auto& [column, row] : {Coord{0.0, 0.0}, {90.0, 0.0}, {0.0, 60.0}, {90.0, 60.0}, {40.0, 35.0}})
            matches.push_back({{1, column, row}, {1, -row * y, column * x}});  // turned as well
        return matches;
    };
    EXPECT_TRUE(CheckAffineScale(stretched(1, 1), 1.5, 1.2));
    // Both axes grow by 1.25, so their ratio is 1 and it is the scale limit of 1.2 that refuses
    // them.
    EXPECT_FALSE(CheckAffineScale(stretched(1.25, 1.25), 1.5, 1.2));
    EXPECT_TRUE(CheckAffineScaleRatio(stretched(1.25, 1.25), 1.5));
    EXPECT_FALSE(CheckAffineScaleRatio(stretched(2, 1), 1.5));
    EXPECT_TRUE(CheckAffineScale(stretched(2, 1), 0, 1.2));

    const auto buckets = BucketMatchPoints(stretched(1, 1), {0, 0, 90, 60}, 3, 3);
    EXPECT_EQ(buckets.cellWidth, 30);
    EXPECT_EQ(buckets.matches[0], std::vector<size_t>{0});
    // (90, 60) lies on the far edge, where 90 / 30 = 3 would be a column too many. It counts to
    // the last cell, 2 * 3 + 2 = 8.
    EXPECT_EQ(buckets.matches[8], std::vector<size_t>{3});
    EXPECT_EQ(buckets.matches[4], std::vector<size_t>{4});
}

TEST(MatchFilters, FeaturesMoveToOtherGridsOrStay) {
    const SpatialReference utm = SpatialReference::fromCode(32633);
    FeatureSet set{siftCorrelator, {{1, 9, 4}}, 0, {}};
    const GridGeometry fine = GridGeometry::divided({412000, 5200000, 413000, 5201000}, 1000, 1000),
                       coarse = GridGeometry::divided({412000, 5200000, 413000, 5201000}, 500, 500);
    TransferFeaturePoints(set, fine, utm, coarse, utm);
    // Places count from pixel centres: column 9 is 9.5 m from the edge, which is 4.75 coarse
    // pixels, or column 4.25 after taking off the half.
    EXPECT_DOUBLE_EQ(set.features[0].column, 4.25);
    EXPECT_DOUBLE_EQ(set.features[0].row, 1.75);

    const GridGeometry world = GridGeometry::divided({0, 0, 100, 100}, 100, 100);
    set.features = {{1, 15, 50}, {2, 15, 1}};  // the second lies beyond the pole
    EXPECT_THROW(TransferFeaturePoints(set, world, SpatialReference::fromCode(4326), coarse, utm), Failure);
    // The first feature has a place in the target, so it would have moved if places were written
    // before the last one is known.
    EXPECT_EQ(set.features[0].column, 15);
}

TEST(FeatureStream, HoldsWhatIsToldAgainstWhatIsThere) {
    FeatureSet set{siftCorrelator, {{7, 1.5, 2.5, 0.25f, 3}, {9, 4, 5, 1, 2}, {12, 6, 7, 2, 1}}, 4, {}};
    for (uint8_t i = 0; i < 12; ++i) set.descriptors.push_back(i);
    const std::vector<uint8_t> bytes = WriteFeaturePoints(set);
    EXPECT_EQ(bytes.size(), 142u + 3 * 36);
    const FeatureSet two = ReadFeaturePoints(bytes, 2);
    EXPECT_EQ(WriteFeaturePoints(ReadFeaturePoints(bytes)), bytes);
    ASSERT_EQ(two.features.size(), 2u);
    EXPECT_EQ(two.features[1].row, 5);
    EXPECT_EQ(two.descriptor(1)[3], 7);
    const auto none = WriteFeaturePoints({siftCorrelator});
    EXPECT_EQ(none.size(), 138u);
    EXPECT_TRUE(ReadFeaturePoints(none).features.empty());

    for (size_t length = 0; length < bytes.size(); ++length)
        EXPECT_THROW(ReadFeaturePoints(std::span(bytes).first(length)), Failure) << length;
    std::mt19937 random(3);
    for (const size_t place : {134, 138, 142 + 28})  // counts and lengths
        for (int i = 0; i < 2000; ++i) {
            auto damaged = bytes;
            // The random shift makes small numbers as frequent as huge ones, so that both slightly
            // wrong and absurd counts are tried.
            const uint32_t told = random() >> random() % 32;
            std::memcpy(&damaged[place], &told, 4);
            try {
                EXPECT_LE(ReadFeaturePoints(damaged).features.size(), 3u);
            } catch (const Failure&) {}
        }
    auto harris = bytes;
    const char16_t name[] = u"RyZMch";
    std::memcpy(&harris[70], name, sizeof name);
    EXPECT_THROW(ReadFeaturePoints(harris), Failure);
}

}  // namespace
}  // namespace vexa

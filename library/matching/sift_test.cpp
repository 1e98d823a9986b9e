/*
 * Runs the extraction and matching of features on drawn frames whose true geometry is known, so
 * that a match is judged by where its ground really shows and not by stored results. The search
 * for nearest descriptors is checked apart from images, against a plain comparison of all pairs in
 * made-up sets. Tiling, thinning, holes and reduction are judged by comparing their features with
 * those of an unrestricted run on the same pixels. Most limits are shares of a count, so they hold
 * when the number of features shifts a little.
 */
#include "matching/sift.h"

#include "matching/match_features.h"
#include "matching/robust_fit.h"
#include "matching/test_frames.h"
#include "platform/com/error.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <random>

namespace vexa {
namespace {

// Counts the matches that end less than one pixel from the true place. The numbers of the frames
// must be given in the order in which their sets were matched, because the place in `from` is the
// one that is projected to the ground.
size_t rightOf(const std::vector<FeatureMatch>& matches, int from, int to) {
    return static_cast<size_t>(std::count_if(matches.begin(), matches.end(), [&](const FeatureMatch& m) {
        return missOf(from, m.from.column, m.from.row, to, m.to.column, m.to.row) < 1;
    }));
}

TEST(Sift, FeaturesAreFoundAgainInOtherImages) {
    const FeatureSet here = extractSift(testFrame(9)), next = extractSift(testFrame(10)),
                     back = extractSift(testFrame(6));
    EXPECT_GT(here.features.size(), 5000u);
    // Larger scales come first. Equal ones may stand in any order, since the comparison is strict.
    EXPECT_TRUE(std::is_sorted(here.features.begin(), here.features.end(),
                               [](const Feature& a, const Feature& b) { return a.scale > b.scale; }));

    // The next frame of the strip, and one that was flown the other way, so that everything is rotated by 180 degrees.
    for (const auto& [other, frame, least] : {std::tuple{&next, 10, 2000u}, std::tuple{&back, 6, 100u}})
        for (const bool bothWays : {false, true}) {
            auto matches = matchFeatures(here, *other, {.bothWays = bothWays});
            ASSERT_TRUE(keepObeying<PerspectiveModel>(matches, placesOf(matches), 20));
            EXPECT_GT(matches.size(), least);
            // The division drops the remainder: of 2001 matches, 2001 * 98 / 100 = 1960 must be
            // exceeded, so at least 1961 have to be right.
            EXPECT_GT(rightOf(matches, 9, frame), matches.size() * 98 / 100);
        }
}

// Descriptors in groups, which are the same for all seeds. Their members are close to each other or less so, and thus
// have nearest ones that are clear, nearly clear and not clear.
FeatureSet groupedDescriptors(uint32_t seed) {
    FeatureSet set{siftCorrelator, {}, 128, {}};
    std::mt19937 random(seed);
    for (int32_t i = 0; i < 1200; ++i) {
        // The generator restarts from the number of the group, so descriptors 5, 305, 605 and 905
        // share their base values, and so do those of a set with another seed.
        std::mt19937 group(static_cast<uint32_t>(i % 300));
        // A spread of 1 adds nothing to the base values, one of 100 adds up to 99. The largest sum
        // is 99 + 99 = 198, which still fits into a byte.
        const uint32_t spread = 1 + random() % 100;
        // The id is also the index of the descriptor; nearestTo and the test below look things up
        // by it.
        set.features.push_back({.id = i});
        for (size_t n = 0; n < set.descriptorLength; ++n)
            set.descriptors.push_back(static_cast<uint8_t>(group() % 100 + random() % spread));
    }
    return set;
}

struct Nearest {
    int32_t id = -1;
    // The start value exceeds any real distance, which is at most 128 * 255 * 255 = 8323200.
    double distance = 1e9, nextDistance = 1e9;  // squared
};

Nearest nearestTo(std::span<const uint8_t> descriptor, const FeatureSet& set) {
    Nearest nearest;
    for (const Feature& feature : set.features) {
        const auto other = set.descriptor(static_cast<size_t>(feature.id));
        const double distance = std::transform_reduce(descriptor.begin(), descriptor.end(), other.begin(), 0,
                                                      std::plus(), [](int a, int b) { return (a - b) * (a - b); });
        // The former nearest becomes the second. Distances of 9, 4 and 6 in turn leave 4 and 9
        // after the second step, and 4 and 6 after the third. Of equal distances, the first id
        // stays and the other counts as the second.
        if (distance < nearest.distance) nearest = {feature.id, distance, nearest.distance};
        else nearest.nextDistance = std::min(nearest.nextDistance, distance);
    }
    return nearest;
}

TEST(Sift, TheNearestIsTheNearest) {
    const FeatureSet here = groupedDescriptors(1000), there = groupedDescriptors(1001);
    std::vector<Nearest> ofHere, ofThere;
    for (size_t i = 0; i < here.features.size(); ++i) {
        ofHere.push_back(nearestTo(here.descriptor(i), there));
        ofThere.push_back(nearestTo(there.descriptor(i), here));
    }
    for (const double ratio : {0.5, 0.6, 0.9, 1.0})
        for (const bool bothWays : {false, true}) {
            // The ratio applies to squared distances: 0.5 here means about 0.71 of the plain
            // distance. With 1.0 even a tie is clear.
            const auto isClear = [&](const Nearest& one) { return one.distance <= ratio * one.nextDistance; };
            std::vector<std::pair<int32_t, int32_t>> expected, found;
            for (const Feature& feature : here.features) {
                const Nearest& nearest = ofHere[static_cast<size_t>(feature.id)];
                const Nearest& back = ofThere[static_cast<size_t>(nearest.id)];
                // Both ways, two features must be nearest to each other, but it is enough if one
                // of the directions is clear. One way, the direction from `here` decides alone.
                if (bothWays ? back.id == feature.id && (isClear(nearest) || isClear(back)) : isClear(nearest))
                    expected.emplace_back(feature.id, nearest.id);
            }
            for (const auto& [from, to, distance] :
                 matchFeatures(here, there, {.distanceRatio = ratio, .bothWays = bothWays})) {
                found.emplace_back(from.id, to.id);
                EXPECT_EQ(distance, std::sqrt(ofHere[static_cast<size_t>(from.id)].distance));
            }
            // Without this, two empty lists would pass as equal. The comparison after it also
            // demands the order of the features in `here`.
            EXPECT_GT(expected.size(), 50u);
            EXPECT_TRUE(found == expected)
                << ratio << (bothWays ? " both ways: " : ": ") << found.size() << " for " << expected.size();
        }
}

TEST(Sift, TilesAndHolesShowNoFeaturesOfTheirOwn) {
    GrayImage image = testFrame(9);
    const FeatureSet whole = extractSift(image);
    // A feature is known if the plain run has one within half a pixel; scale and orientation
    // aren't compared.
    const auto known = [&](const Feature& feature) {
        return std::any_of(whole.features.begin(), whole.features.end(), [&](const Feature& one) {
            return std::hypot(one.column - feature.column, one.row - feature.row) < 0.5;
        });
    };

    const FeatureSet tiled = extractSift(image, {.tileSide = 300});
    EXPECT_GT(tiled.features.size(), whole.features.size() * 85 / 100);
    EXPECT_GT(std::count_if(tiled.features.begin(), tiled.features.end(), known), tiled.features.size() * 95 / 100);

    // Once without the smallest features, once with one of each crowd.
    const FeatureSet larger = extractSift(image, {.skipLevels = 2}), thin = extractSift(image, {.thinRadius = 8});
    EXPECT_GT(larger.features.size(), whole.features.size() / 10);
    EXPECT_GT(std::count_if(larger.features.begin(), larger.features.end(), known), larger.features.size() * 80 / 100);
    EXPECT_LT(thin.features.size(), whole.features.size() / 2);
    EXPECT_TRUE(std::all_of(thin.features.begin(), thin.features.end(), known));

    // Row 5 loses its columns 0 to 4, so the hole is the triangle below the diagonal. The frame
    // must not be taller than wide, or the fill would run past the end of a row.
    for (int y = 0; y < image.rows; ++y) std::fill_n(image.row(y), y, GrayImage::hole);
    const FeatureSet holed = extractSift(image);
    EXPECT_GT(holed.features.size(), whole.features.size() / 3);
    EXPECT_GT(std::count_if(holed.features.begin(), holed.features.end(), known), holed.features.size() * 95 / 100);
    for (const Feature& feature : holed.features) ASSERT_GT(feature.column, feature.row);
}

TEST(Sift, ReductionKeepsWhatItSays) {
    const GrayImage image = testFrame(9).part({0, 0, 384, 256});
    const auto reduced = [&](const char* method, const char* limits) {
        SiftOptions options;
        options.reduceTo(method, limits);
        return extractSift(image, options);
    };
    const FeatureSet whole = reduced("Peak", "");
    const size_t all = whole.features.size();
    ASSERT_GT(all, 1000u);
    EXPECT_EQ(reduced("none", "100").features.size(), all);
    EXPECT_EQ(reduced("Peak", "100/50").features.size(), all);

    // The part of 384 x 256 pixels divides into six squares of 128 pixels, and 120 / 6 = 20
    // features are expected in the first of them.
    const FeatureSet strong = reduced("peak", "120");  // 3 x 2 parts
    EXPECT_EQ(strong.features.size(), 120u);
    EXPECT_EQ(std::count_if(strong.features.begin(), strong.features.end(),
                            [](const Feature& f) { return f.column < 128 && f.row < 128; }),
              20);

    // A reduced set must carry each descriptor along with its feature. Places are compared
    // exactly, because both runs compute them from the same pixels.
    for (size_t i = 0; i < strong.features.size(); ++i) {
        const auto same = std::find_if(whole.features.begin(), whole.features.end(), [&](const Feature& f) {
            const Feature& kept = strong.features[i];
            return f.column == kept.column && f.row == kept.row && f.orientation == kept.orientation;
        });
        ASSERT_NE(same, whole.features.end());
        ASSERT_TRUE(std::ranges::equal(strong.descriptor(i),
                                       whole.descriptor(static_cast<size_t>(same - whole.features.begin()))));
    }

    const FeatureSet large = reduced("Scale", "100"), both = reduced("ScalePeak", "100/60");
    EXPECT_GE(large.features.size(), 100u);
    EXPECT_LT(large.features.size(), all / 2);
    // The second number adds 60 features to those that the scale alone keeps, and the latter still
    // come first, as the id at index 50 shows.
    EXPECT_EQ(both.features.size(), large.features.size() + 60);
    EXPECT_EQ(both.features[50].id, large.features[50].id);
    EXPECT_THROW(reduced("Peak", "many"), Failure);
}

}  // namespace
}  // namespace vexa

/*
 * Checks the union-find against a slow but plain reference on random matches. The reference
 * spreads the smallest number through each component until it settles; then the rows from forEach
 * must show the same grouping, ray counts and statuses.
 */
#include "registration/tie_points/tracks.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>
#include <set>

namespace vexa {
namespace {

// v1 encodes image and id, so image 3 with id 12 gives 3012 and a row with mixed-up data shows.
PointRow feature(int32_t image, int32_t id) {
    return {.image = image, .v1 = image * 1000.0 + id, .v2 = 0, .score = 1, .scale = 1, .feature = id, .tag = {}};
}

// Compares with the simplest way to find connected features: each takes its neighbour's number until nothing changes.
TEST(Tracks, AreWhatHangsTogether) {
    // The fixed seed gives the same matches in every run.
    std::mt19937 random(7);
    std::vector<std::pair<PointRow, PointRow>> matches;
    for (int i = 0; i < 4000; ++i) {
        const int32_t image = 1 + static_cast<int32_t>(random() % 20), id = static_cast<int32_t>(random() % 300);
        // The second image is one to three further on. About one match in 40 shifts the id by one,
        // which links chains of different ids and lets an image appear twice in a component.
        matches.emplace_back(feature(image, id),
                             feature(image + 1 + static_cast<int32_t>(random() % 3), id + (random() % 40 == 0)));
    }
    std::map<std::pair<int32_t, int32_t>, int> number;
    for (const auto& [a, b] : matches)
        for (const PointRow* row : {&a, &b}) number.try_emplace({row->image, *row->feature}, number.size());
    for (bool changes = true; changes;) {
        changes = false;
        for (const auto& [a, b] : matches) {
            int &x = number[{a.image, *a.feature}], &y = number[{b.image, *b.feature}];
            // Must compare before the next line makes both equal.
            changes = changes || x != y;
            x = y = std::min(x, y);
        }
    }
    // A multiset keeps an image that occurs twice, which the ray count and the status need.
    std::map<int, std::multiset<int32_t>> images;  // of each component
    for (const auto& [key, component] : number) images[component].insert(key.first);

    Tracks tracks;
    for (int round = 0; round < 2; ++round) {  // a cleared object begins anew
        for (const auto& [a, b] : matches) tracks.add(a, b);
        EXPECT_EQ(tracks.size(), number.size());
        // Component numbers and point ids differ, so the test asks for a one-to-one mapping: one
        // id for each component, and none shared.
        std::map<int, int32_t> ids;  // one for each component
        std::set<int32_t> known;
        tracks.forEach([&](const PointRow& row) {
            const int component = number.at({row.image, *row.feature});
            const auto& seenBy = images.at(component);
            if (const auto [place, isNew] = ids.try_emplace(component, row.point); isNew)
                EXPECT_TRUE(known.insert(row.point).second);
            else EXPECT_EQ(place->second, row.point);
            EXPECT_EQ(row.rays, static_cast<int32_t>(seenBy.size()));
            // The multiset is sorted, so a repeated image shows as equal neighbours.
            EXPECT_EQ(row.status == 0, std::ranges::adjacent_find(seenBy) != seenBy.end());
            EXPECT_EQ(row.v1, row.image * 1000.0 + *row.feature);
        });
        EXPECT_EQ(ids.size(), images.size());
        // Makes sure that the random matches don't merge into a few large components, which would
        // test little.
        EXPECT_GT(ids.size(), 200u);
        tracks.clear();
    }
}

}  // namespace
}  // namespace vexa

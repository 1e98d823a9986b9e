#include "adjustment_engine/flights.h"
#include "adjustment_engine/lean.h"
#include "adjustment_engine/test_views.h"

#include <gtest/gtest.h>

namespace vexa {
namespace {

TEST(Flights, HaveOneLevelAfterwards) {
    constexpr double jump = 10;
    const struct {
        const char* what;
        size_t first,
            each;      // the images whose heights are recorded 10 m higher: which is the first, and how many follow
        double exact;  // deviation of the other heights
        double level;  // of all heights afterwards, above the true ones; NaN: they stay as they were
        size_t placed = TestBlock::images;  // the others belong to another site
    } cases[]{
        {"a single flight", 24, 1, 3, NAN},
        {"its last image was recorded elsewhere", 23, 1, 3, NAN},
        {"two flights", 12, 1, 3, jump / 2},
        {"the first flight knows its height", 12, 1, 0.05, 0},
        {"two flights, and another site", 12, 1, 3, 0.4 * jump, 20},
        {"two drones fly at the same time", 1, 2, 3, NAN},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.what);
        TestViews views(0.3);
        BundleOptions options = views.knownAs(views.block, 3, 5);
        for (size_t i = 0; i < options.centres.size(); ++i) {
            const bool isHigher = i >= one.first && (i - one.first) % one.each == 0;
            options.centres[i].place[2] += isHigher * jump + 0.3 * views.normal();
            if (!isHigher) options.centres[i].deviations[2] = one.exact;
        }
        const std::vector<KnownPlace> before = options.centres;
        Block tilted = views.block;
        setUpright(tilted, {0.05, -0.08, 0});
        for (size_t i = one.placed; i < before.size(); ++i) tilted.images[i].isPlaced = false;
        EXPECT_EQ(alignFlights(options.centres, options.turns, tilted), !std::isnan(one.level));
        for (size_t i = 0; i < before.size(); ++i)
            if (std::isnan(one.level) || i >= one.placed) EXPECT_EQ(options.centres[i].place, before[i].place);
            else EXPECT_NEAR(options.centres[i].place[2], views.block.images[i].centre[2] + one.level, 1.5) << i;
    }
}

}  // namespace
}  // namespace vexa

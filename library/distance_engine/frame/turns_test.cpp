/*
 * Checks that sources with different capacities and multipliers don't cut each other off when they
 * spread in one run. The first test does this for network distance, with the cheapest result of
 * separate runs as the expectation for random rasters. The second one uses fast marching on a
 * single row, where all values can be followed by hand.
 */
#include "distance_engine/frame/turns.h"

#include "distance_engine/frame/memory_run.h"

#include <gtest/gtest.h>

#include <random>

namespace vexa::fmm {
namespace {

TEST(Turns, EveryCellHasTheCheapestOfAllSourcesThatReachIt) {
    // The fixed seed repeats the same 60 cases in every run.
    std::mt19937 random(7);
    const auto upTo = [&](int most) { return static_cast<double>(random() % static_cast<unsigned>(most + 1)); };
    for (int round = 0; round < 60; ++round) {
        SCOPED_TRACE(round);
        DistanceCase request;
        DistanceSettings& settings = request.settings;
        // In every third case, the raster is a single row, where a front can't go around another
        // one.
        settings.raster = {0, 0, 17, round % 3 == 0 ? 1 : 9};
        settings.networkDistance = true;
        // The distance is computed as well, since its flag is true by default.
        settings.outputs = {.backlink = true};
        const auto cells = static_cast<std::size_t>(settings.raster.cells());
        MemoryRaster cost{std::vector<double>(cells), std::vector<std::uint8_t>(cells)};
        for (std::size_t i = 0; i < cells; ++i) {
            cost.values[i] = 1 + upTo(3);
            // About one cell in ten is invalid.
            cost.validity[i] = upTo(9) > 0;
        }
        request.bind(Input::cost, cost);
        MemoryRaster sources{std::vector<double>(cells), std::vector<std::uint8_t>(cells)};
        for (int source = 1; source <= 5; ++source) {
            const std::size_t at = random() % cells;
            // A later source may hit the cell of an earlier one and replace it. The earlier one
            // then has no valid cell in its separate run, and adds nothing to the minimum.
            sources.values[at] = source;
            sources.validity[at] = 1;
            settings.sourceCharacteristics[source] = {
                .costMultiplier = 1 + upTo(2), .startCost = upTo(4), .capacity = 4 + upTo(40)};
        }
        std::vector<double> least(cells, DistanceResults::noData);
        for (int source = 1; source <= 5; ++source) {
            MemoryRaster alone = sources;
            // Keeps only the cells of this source valid.
            for (std::size_t i = 0; i < cells; ++i) alone.validity[i] &= sources.values[i] == source;
            request.bind(Input::source, alone);
            const std::vector<double> found = runDistance(request).distance();
            for (std::size_t i = 0; i < cells; ++i)
                if (found[i] != DistanceResults::noData && (least[i] == DistanceResults::noData || found[i] < least[i]))
                    least[i] = found[i];
        }
        request.bind(Input::source, sources);
        // There is no tolerance: the joint run must arrive at the same doubles as the separate
        // ones.
        EXPECT_EQ(runDistance(request).distance(), least);
    }
}

TEST(Turns, FrontsPassSourcesThatEndSooner) {
    for (const bool surface : {false, true}) {
        DistanceCase request;
        request.settings.raster = {0, 0, 9, 1};
        request.bind(Input::source, {{1, 0, 0, 2, 0, 0, 0, 0, 0}, {1, 0, 0, 1, 0, 0, 0, 0, 0}});
        // All heights are 0, so the surface must not change any result.
        if (surface) request.bind(Input::surface, {std::vector<double>(9), {}});
        // Only the capacities differ, so source 1 outdoes source 2: both belong to one round, and
        // source 1 starts first.
        request.settings.sourceCharacteristics = {{1, {.capacity = 7}}, {2, {.capacity = 2}}};
        request.settings.outputs = {.allocation = true, .sourceLocationAsBand = true};
        DistanceResults results = runDistance(request);
        const double none = DistanceResults::noData;
        // Source 2 wins columns 2 to 5 but ends at cost 2. Column 6 would cost it 3, so source 1
        // gets it for 6. Column 8 would cost source 1 more than its capacity of 7.
        EXPECT_EQ(results.distance(), (std::vector<double>{0, 1, 1, 0, 1, 2, 6, 7, none}));
        EXPECT_EQ(results.bands[Output::allocation][0], (std::vector<double>{1, 1, 2, 2, 2, 2, 1, 1, none}));
        // The third band contains the column of the source, 3 for source 2.
        EXPECT_EQ(results.bands[Output::allocation][2], (std::vector<double>{0, 0, 3, 3, 3, 3, 0, 0, none}));
    }
}

}  // namespace
}  // namespace vexa::fmm

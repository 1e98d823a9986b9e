/*
 * Compares scanStatistics with a plain loop over the same pixels. sourceOf fills a two-band raster
 * in memory with a repeating pattern and a mask. The test scans it for several pixel types and
 * options, collects the expected values itself, and sorts them so that extremes and percentiles
 * can be read off by position.
 */
#include "statistics/scan_statistics.h"

#include "platform/raster_core/memory_source.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numeric>

namespace vexa {
namespace {

constexpr int32_t columns = 4200, rows = 30;  // the raster is read in two tiles

std::shared_ptr<MemorySource> sourceOf(rstPixelType type) {
    const GridGeometry grid{0, rows, 1, 1, columns, rows};
    const auto source = std::make_shared<MemorySource>(SourceShape{grid, {}, {{type}, {type}}});
    for (const int32_t band : {1, 2})
        visitPlane(source->plane(band), [&](auto view) {
            for (size_t i = 0; i < view.size(); ++i) {
                // Values stay within 0 to 119, so they fit PT_S8 too. For i = 130 in band 2: 130 /
                // 64 = 2, plus 130 % 7 * 2 = 8, gives 10. Floating-point types store an eighth of
                // it, 1.25, which has no rounding error.
                const auto value = static_cast<double>((i / 64 + i % 7 * static_cast<size_t>(band)) % 120);
                view.pixels[i] = static_cast<typename decltype(view)::Value>(type >= PT_F32 ? value / 8 : value);
                // One pixel in 11 is NoData, at different places in the two bands, so mixing up
                // their masks would change the results.
                view.mask.put(i, i % 11 != static_cast<size_t>(band));
            }
        });
    return source;
}

TEST(ScanStatistics, FindWhatALoopFinds) {
    struct {
        const char* name;
        ScanOptions options;
    } const cases[] = {
        {"all", {}},
        {"without some values", {.ignoredValues = {0, 5}}},
        {"a sample", {.stepX = 3, .stepY = 5}},
    };
    for (const rstPixelType type : {PT_U8, PT_S8, PT_U16, PT_S16, PT_U32, PT_S32, PT_F32, PT_F64}) {
        const auto source = sourceOf(type);
        for (const auto& [name, options] : cases) {
            SCOPED_TRACE(std::to_string(type) + ", " + name);
            const std::vector<BandStatistics> found = scanStatistics({source, 1, 2}, options);
            std::vector<double> values[2];
            for (int32_t y = 0; y < rows; y += options.stepY)
                for (int32_t x = 0; x < columns; x += options.stepX)
                    for (const size_t band : {0, 1}) {
                        // Samples are in the middle of a step.
                        visitPlane(source->plane(static_cast<int32_t>(band) + 1), [&](auto view) {
                            // With steps of 3 and 5, the first sample is at column 1, row 2. Both
                            // steps divide the raster's size, so the last one, at column 4198, row
                            // 27, is still inside.
                            const auto i = static_cast<size_t>(y + options.stepY / 2) * columns +
                                           static_cast<size_t>(x + options.stepX / 2);
                            const auto value = static_cast<double>(view.pixels[i]);
                            if (view.mask.isValid(i) && std::ranges::count(options.ignoredValues, value) == 0)
                                values[band].push_back(value);
                        });
                    }
            const auto meanOf = [](const std::vector<double>& all) {
                return std::accumulate(all.begin(), all.end(), 0.0) / static_cast<double>(all.size());
            };
            for (const size_t band : {0, 1}) {
                std::vector<double>& all = values[band];
                std::ranges::sort(all);
                EXPECT_EQ(found[band].sampleCount, all.size());
                EXPECT_EQ(found[band].running.minimum, all.front());
                EXPECT_EQ(found[band].running.maximum, all.back());
                // The two means may add in a different order, so rounding can differ.
                EXPECT_NEAR(found[band].mean, meanOf(all), 1e-9);
                for (const int percent : {2, 50, 98}) {
                    // The number of values up to the percentile: 2 percent of 114545 is 2290.9, so
                    // 2290, and the value is at index 2289. A histogram only knows the bin, hence
                    // the tolerance of one resolution.
                    const auto place = static_cast<size_t>(std::floor(static_cast<double>(all.size()) * percent / 100));
                    EXPECT_NEAR(found[band].percentile(percent).value_or(-1), all[place - 1], found[band].resolution);
                }
            }
        }
    }
}

}  // namespace
}  // namespace vexa

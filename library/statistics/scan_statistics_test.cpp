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
                const auto value = static_cast<double>((i / 64 + i % 7 * static_cast<size_t>(band)) % 120);
                view.pixels[i] = static_cast<typename decltype(view)::Value>(type >= PT_F32 ? value / 8 : value);
                view.valid.put(i, i % 11 != static_cast<size_t>(band));
            }
        });
    return source;
}

TEST(ScanStatistics, FindWhatALoopFinds) {
    struct {
        const char* name;
        ScanOptions options;
    } const cases[] = {
        {"all", {.covariances = true}},
        {"without some values", {.ignored = {0, 5}}},
        {"a part", {.area = CellArea{4000, 10, 150, 15}}},
        {"a sample", {.stepX = 3, .stepY = 5}},
    };
    for (const rstPixelType type : {PT_U8, PT_S8, PT_U16, PT_S16, PT_U32, PT_S32, PT_F32, PT_F64}) {
        const auto source = sourceOf(type);
        for (const auto& [name, options] : cases) {
            SCOPED_TRACE(std::to_string(type) + ", " + name);
            const std::vector<BandStatistics> found = scanStatistics({source, 1, 2}, options);
            const CellArea area = options.area.value_or(CellArea{0, 0, columns, rows});
            std::vector<double> values[2], pairs[2];
            for (auto y = static_cast<int32_t>(area.row); y < area.row + area.rows; y += options.stepY)
                for (auto x = static_cast<int32_t>(area.column); x < area.column + area.columns; x += options.stepX) {
                    bool valid[2];
                    double value[2];
                    for (const size_t band : {0, 1}) {
                        // Samples are in the middle of a step.
                        visitPlane(source->plane(static_cast<int32_t>(band) + 1), [&](auto view) {
                            const auto i = static_cast<size_t>(y + options.stepY / 2) * columns +
                                           static_cast<size_t>(x + options.stepX / 2);
                            value[band] = static_cast<double>(view.pixels[i]);
                            valid[band] = view.valid.isValid(i);
                        });
                        if (std::ranges::count(options.ignored, value[band])) valid[band] = false;
                        if (valid[band]) values[band].push_back(value[band]);
                    }
                    if (valid[0] && valid[1]) {
                        pairs[0].push_back(value[0]);
                        pairs[1].push_back(value[1]);
                    }
                }
            const auto meanOf = [](const std::vector<double>& all) {
                return std::accumulate(all.begin(), all.end(), 0.0) / static_cast<double>(all.size());
            };
            const auto covariance = [&](const std::vector<double>& a, const std::vector<double>& b) {
                const double meanA = meanOf(a), meanB = meanOf(b);
                double sum = 0;
                for (size_t i = 0; i < a.size(); ++i) sum += (a[i] - meanA) * (b[i] - meanB);
                return sum / static_cast<double>(a.size() - 1);
            };
            for (const size_t band : {0, 1}) {
                std::vector<double>& all = values[band];
                std::ranges::sort(all);
                EXPECT_EQ(found[band].sampleCount, all.size());
                EXPECT_EQ(found[band].running.minimum, all.front());
                EXPECT_EQ(found[band].running.maximum, all.back());
                EXPECT_NEAR(found[band].mean, meanOf(all), 1e-9);
                for (const int percent : {2, 50, 98}) {
                    const auto place = static_cast<size_t>(std::floor(static_cast<double>(all.size()) * percent / 100));
                    EXPECT_NEAR(found[band].percentile(percent).value_or(-1), all[place - 1], found[band].resolution);
                }
            }
            if (!options.covariances || type != PT_F32) continue;
            EXPECT_NEAR(found[0].covariances[0].value, covariance(values[0], values[0]), 1e-6);
            EXPECT_NEAR(found[0].covariances[1].value, covariance(pairs[0], pairs[1]), 1e-6);
            EXPECT_EQ(found[1].covariances[0].value, found[0].covariances[1].value);
        }
    }
}

}  // namespace
}  // namespace vexa

// Statistics of rasters in files, and statistics that a filter gathers while pixels are read.
#include <vexa/dataset_edit.h>
#include <vexa/pixel_filters.h>
#include <vexa/statistics.h>

#include "dataset/test_ramps.h"
#include "filter/test_block.h"
#include "filter/test_kernel.h"
#include "platform/core/containers.h"
#include "platform/raster_store/raster_source.h"
#include "statistics/stats_histogram.h"

#include <cmath>
#include <functional>
#include <map>
#include <numeric>

namespace vexa {
namespace {

using Statistics = RampFolder;

// Results are in the order of the targets, so for a whole raster the index is that of the band.
std::vector<BandStatistics> foundIn(const Ref<IArray>& targets) {
    std::vector<BandStatistics> found;
    for (const auto& object : objectsOf<IUnknown>(targets.get()))
        found.push_back(statisticsOf(object.get()).finished());
    return found;
}
// One target is needed for each band; the filter refuses blocks with another number of bands.
Ref<IArray> newTargets(int count) {
    const Ref<IArray> targets = newArray();
    for (int i = 0; i < count; ++i) check(targets->Add(create<IStatsHistogram>(classes::StatsHistogram).get()));
    return targets;
}

// All bands are stored in one change: band by band, a raster of 300 bands would take minutes.
TEST_F(Statistics, OfAllBandsAreStoredAtOnce) {
    constexpr int32_t bands = 20;
    make("many.tif", bands, PT_S32);
    for (const int32_t highest : {7000000, 8000000}) {  // the second run replaces the results of the first
        const Ref<IRasterDataset> dataset = open("many.tif");
        const Ref<IPixelBlock> corner = newPixelBlock({bands, 1, 1, PT_S32});
        // One cell in each band gets a value above the rest of the ramp, so the maximum tells
        // which run the stored statistics are from.
        for (const Plane& plane : planesOf(corner.get())) plane.as<int32_t>().at(0, 0) = highest;
        check(full(dataset).query<IRasterEdit>()->Write(newPnt(9, 9).get(), corner.get()));
        ASSERT_EQ(dataset.query<IRasterDatasetEdit>()->ComputeStatistics(0), S_OK);
        // Read from the file through a new source, so results that only the open dataset knows
        // would not pass.
        const auto info = RasterSource::open(path("many.tif"))->info();
        for (int32_t band = 0; band < bands; ++band) {
            const auto& stored = info->bands[static_cast<size_t>(band)].statistics;
            ASSERT_TRUE(stored) << band;
            EXPECT_EQ(stored->minimum, valueAt(0, 0, band)) << band;
            EXPECT_EQ(stored->maximum, highest) << band;
            EXPECT_TRUE(info->bands[static_cast<size_t>(band)].hasHistogram) << band;
        }
    }
}

TEST_F(Statistics, LookAtAsManyPixelsAsTheyAreToldTo) {
    const Ref<IRasterDataset> dataset = make("a.tif");
    // Level 2 takes every fourth column and row, a sixteenth of the cells, and level 0 takes all.
    // The argument 33 must sample like level 1, a quarter of the cells. In this order each result
    // differs from the one it replaces.
    for (const int32_t level : {2, 0, 1}) {
        ASSERT_EQ(dataset.query<IRasterDatasetEdit>()->ComputeStatistics(level == 1 ? 33 : level), S_OK);
        const auto stored = RasterSource::open(path("a.tif"))->info()->bands[0].statistics;
        EXPECT_EQ(stored->skipX, 1 << level);
        // The shift comes last: the number of cells is divided by 4 for each level. The tolerance
        // of 1 covers the NoData cell.
        EXPECT_NEAR(stored->count, columns * rows >> 2 * level, 1);
    }
}

TEST_F(Statistics, AreThoseOfTheBandsThatADatasetHas) {
    const Ref<IRasterDataset> dataset = make("a.tif", 3);
    const auto bands = dataset.query<IRasterBandCollection>();
    Ref<IRasterBand> other;
    check(make("b.tif").query<IRasterBandCollection>()->Item(0, other.out()));
    // The dataset now has bands 0 and 2 of a.tif and the band of b.tif. Statistics belong in those
    // files, while the removed band gets none.
    check(bands->Remove(1));
    check(bands->AppendBand(other.get()));
    check(dataset.query<IRasterDatasetEdit>()->ComputeStatistics(0));
    const auto hasThem = [&](const char* name, size_t band) {
        return RasterSource::open(path(name))->info()->bands[band].statistics.has_value();
    };
    EXPECT_EQ((std::vector{hasThem("a.tif", 0), hasThem("a.tif", 1), hasThem("a.tif", 2), hasThem("b.tif", 0)}),
              (std::vector{true, false, true, true}));
}

TEST_F(Statistics, AreGatheredWhileARasterIsRead) {
    for (const rstPixelType type : {PT_S32, PT_F32}) {
        SCOPED_TRACE(type);
        const Ref<IRaster> raster = full(make(("t" + std::to_string(type) + ".tif").c_str(), 2, type));
        const auto filter = create<IStatsHistogramFilter>(classes::StatsHistogramFilter);
        const Ref<IArray> gathered = newTargets(2);
        const auto values = create<IUniqueValues2>(classes::UniqueValues);
        check(filter->putref_StatsHistograms(gathered.get()));
        check(filter->putref_UniqueValues(values.get()));
        // Another filter has a window, so it reads pixels of neighbouring blocks. These must not be counted twice.
        const auto same = create<IRasterConvolutionFilter>(classes::RasterConvolutionFilter);
        // Only the centre of the window counts, so the values stay as they are.
        put(same, {0, 0, 0, 0, 1, 0, 0, 0, 0});
        const auto chain = create<IPixelFilterCollection>(classes::PixelFilterCollection);
        check(chain->Add(same.query<IPixelFilter>().get()));
        check(chain->Add(filter.query<IPixelFilter>().get()));
        check(raster.query<IPixelOperation>()->putref_PixelFilter(chain.query<IPixelFilter>().get()));

        std::map<double, double> counts;
        double sum = 0, squares = 0, pixels = 0;
        // The tiles cover each cell once, so these sums are what the filter has to find.
        forEachTile(columns, rows, 17, 13, [&](int32_t x, int32_t y, int32_t width, int32_t height) {
            const Ref<IPixelBlock> block = read(raster, x, y, width, height);
            visitPlane(planeOf(block.get(), 0), [&](auto view) {
                view.forEachValid([&](auto value) {
                    const auto number = static_cast<double>(value);
                    ++pixels;
                    ++counts[number];
                    sum += number;
                    squares += number * number;
                });
            });
        });
        const BandStatistics found = foundIn(gathered)[0];
        EXPECT_EQ(pixels, columns * rows - 1);
        EXPECT_EQ(found.sampleCount, pixels);
        EXPECT_EQ(found.running.minimum, valueAt(0, 0));
        EXPECT_EQ(found.running.maximum, valueAt(columns - 1, rows - 1));
        EXPECT_NEAR(found.mean, sum / pixels, 1e-9 * found.mean);
        // The deviation is that of a sample, divided by the number of pixels less one.
        EXPECT_NEAR(found.deviation, std::sqrt((squares - sum * sum / pixels) / (pixels - 1)), 1e-9 * found.deviation);
        EXPECT_TRUE(found.hasHistogram());
        EXPECT_NEAR(std::accumulate(found.bins.begin(), found.bins.end(), 0.0), 1, 1e-9);

        int32_t count = 0;
        check(values->get_UniqueCount(&count));
        // The raster has two bands, but the unique values are those of the first.
        EXPECT_EQ(static_cast<size_t>(count), counts.size());
        for (int32_t i = 0; i < count; ++i) {
            Variant value;
            double times = 0;
            check(values->get_UniqueValue(i, value.out()));
            check(values->get_ValueCountDouble(i, &times));
            // A value that was never read gets a count of 0 from the map, so the comparison fails.
            EXPECT_EQ(times, counts[value.as<double>()]) << value.text();
        }
    }
}

// Many threads read, and the filter counts one tile after the other.
TEST_F(Statistics, AreThoseOfWhatIsSavedMeanwhile) {
    const Ref<IRaster> raster = full(make("a.tif", 1, PT_S32));
    const auto filter = create<IStatsHistogramFilter>(classes::StatsHistogramFilter);
    const Ref<IArray> gathered = newTargets(1), saved = newTargets(1);
    check(filter->putref_StatsHistograms(gathered.get()));
    check(raster.query<IPixelOperation>()->putref_PixelFilter(filter.query<IPixelFilter>().get()));
    // The raster is enlarged 55 times each way, so its one NoData cell becomes 55 by 55 cells.
    check(raster.query<IRasterProps>()->put_Width(3300));
    check(raster.query<IRasterProps>()->put_Height(2200));
    Ref<IRasterDataset> made;
    check(raster.query<ISaveAs2>()->SaveAsRasterDataset(Bstr("b.tif"), place.get(), Bstr("TIFF"), nullptr, made.out()));
    // Counts the saved file independently of the filter.
    check(create<IRasterCalcStatsHistogram3>(classes::RasterCalcStatsHistogram)
              ->ComputeAllFromRaster(full(made).get(), saved.get()));
    const BandStatistics counted = foundIn(gathered)[0], there = foundIn(saved)[0];
    EXPECT_EQ(counted.sampleCount, 3300 * 2200 - 55 * 55);
    EXPECT_EQ(counted.sampleCount, there.sampleCount);
    EXPECT_NEAR(counted.mean, there.mean, 1e-9 * there.mean);
}

TEST_F(Statistics, OfManyBandsAreFoundOneByOne) {
    const Ref<IRaster> raster = full(make("many.tif", 51, PT_S32));
    const auto calculator = create<IRasterCalcStatsHistogram3>(classes::RasterCalcStatsHistogram);
    const Ref<IArray> all = newTargets(51), one = newTargets(1);
    check(calculator->ComputeAllFromRaster(raster.get(), all.get()));
    const std::vector<BandStatistics> found = foundIn(all);
    for (int32_t band = 0; band < 51; ++band) {
        const BandStatistics& here = found[static_cast<size_t>(band)];
        EXPECT_EQ(here.running.minimum, valueAt(0, 0, band));
        EXPECT_EQ(here.sampleCount, columns * rows - 1);
        // Each band has only its own variance; there are no covariances with the other 50.
        EXPECT_EQ(here.covariances.size(), 1u);
    }
    // Bands are counted from 0, so this is the band of found[7].
    check(calculator->ComputeFromRaster(raster.get(), 7, objectsOf<IUnknown>(one.get())[0].get()));
    EXPECT_EQ(foundIn(one)[0].mean, found[7].mean);
}

TEST_F(Statistics, PixelsWithoutDataAreOfNoValue) {
    const Ref<IRaster> raster = full(make("seven.tif", 2, PT_S32));
    const auto calculator = create<IRasterCalcStatsHistogramImpl>(classes::RasterCalcStatsHistogram);
    // Fills both bands with 7 where a cell is valid and 8 where it isn't, then asks whether all
    // cells are 7, are 8 or have no data. The eights lie under the mask and must not count.
    const auto answers = [&](const std::function<bool(size_t)>& valid) {
        const Ref<IPixelBlock> block = newPixelBlock({2, columns, rows, PT_S32});
        for (const Plane& plane : planesOf(block.get()))
            for (size_t i = 0; i < plane.size(); ++i) {
                static_cast<int32_t*>(plane.pixels)[i] = valid(i) ? 7 : 8;
                plane.mask.put(i, valid(i));
            }
        check(raster.query<IRasterEdit>()->Write(newPnt(0, 0).get(), block.get()));
        VARIANT seven = Variant(7).detach(), eight = Variant(8).detach();
        VARIANT_BOOL isSeven, isEight, isNothing;
        check(calculator->IsAllValue(raster.get(), &seven, &isSeven));
        check(calculator->IsAllValue(raster.get(), &eight, &isEight));
        check(calculator->IsAllNoData(raster.get(), &isNothing));
        return std::tuple(isSeven != 0, isEight != 0, isNothing != 0);
    };
    EXPECT_EQ(answers([](size_t i) { return i % 3 == 0; }), std::tuple(true, false, false));
    // Without any valid cell, every value holds for all of them.
    EXPECT_EQ(answers([](size_t) { return false; }), std::tuple(true, true, true));
}

// The filter passes blocks on unchanged, whatever it counts.
TEST(StatsHistogramFilter, MeasuresPhasesWhereTheyAreWanted) {
    // The magnitudes 2 and 5 have the mean 3.5; the phases, a quarter turn and 0, have half a
    // quarter turn. The middle cell is invalid and would change both means.
    const Pixels row = {complex(0, 2), complex(-1, 0, false), complex(5, 0)};
    const double quarter = std::atan(1.0) * 2;
    const struct {
        Variant wanted;
        rstPixelType type;
        Pixels row;
        double mean;
    } cases[] = {{Variant(), PT_CF64, row, 3.5},
                 {Variant("perhaps"), PT_CF64, row, 3.5},
                 {Variant(true), PT_CF32, row, quarter / 2},
                 {Variant(true), PT_U8, {1, no(2), 3}, 2}};
    for (const auto& [wanted, type, pixels, mean] : cases) {
        const auto filter = create<IStatsHistogramFilter>(classes::StatsHistogramFilter);
        // Without any targets the filter has nothing to fill and still has to work.
        EXPECT_EQ(filtered(filter, type, pixels), pixels);
        const Ref<IPropertySet> options = newPropertySet();
        const Ref<IArray> gathered = newTargets(1);
        if (!wanted.empty()) setProperty(options.get(), "ComplexToPhase", wanted);
        check(filter->putref_Properties(options.get()));
        check(filter->putref_StatsHistograms(gathered.get()));
        EXPECT_EQ(filtered(filter, type, pixels), pixels);
        EXPECT_NEAR(foundIn(gathered)[0].mean, mean, 1e-12);
        // Two targets don't fit a block of one band.
        check(filter->putref_StatsHistograms(newTargets(2).get()));
        EXPECT_EQ(filtered(filter, type, pixels, E_INVALIDARG), pixels);
    }
}

}  // namespace
}  // namespace vexa

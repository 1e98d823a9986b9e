/*
 * Checks the binning and percent clipping of histograms, how histogram objects take new counts or
 * a failed setup, and what they keep when they pass through a record, XML and JSON. Plain
 * HistogramBins values serve for the arithmetic. The objects come from histogramOf, are read back
 * through countsOf, and are queried for the implementation class where a test needs its extra
 * methods. The last tests cover the collections and the stock distributions.
 */
#include "statistics/raster_histogram.h"

#include "platform/core/test_persisted.h"

namespace vexa {
namespace {

using Pair = std::pair<double, double>;

// Initialize gets `breaks` as a bare pointer and can't see its length. The caller that passes
// breaks gives three for three counts, 0, 1 and 5, while the last edge, 10, comes in as the
// maximum.
Ref<IRasterHistogram> histogramOf(double minimum, double maximum, std::vector<double> counts,
                                  const double* breaks = nullptr) {
    const auto made = create<IRasterHistogramImpl>(classes::RasterHistogram);
    check(made->Initialize(static_cast<int32_t>(counts.size()), minimum, maximum, breaks, counts.data()));
    return made.query<IRasterHistogram>();
}
std::vector<double> countsOf(const Ref<IRasterHistogram>& histogram) {
    Variant counts;
    check(histogram->get_Counts(counts.out()));
    return counts.list<double>();
}

TEST(HistogramBins, TellTheBinOfAValueAndItsEdges) {
    const HistogramBins even{4, 0, 8, 2, {}, {}}, uneven{3, 0, 10, 1, {}, {0, 1, 5, 10}}, narrow{2, 7, 7, 0, {}, {}};
    const double nan = std::numeric_limits<double>::quiet_NaN();
    // 1e300 over a width of 2 doesn't fit an int32_t, and C++ leaves such a conversion undefined,
    // so the value has to be limited while it is still a double. NaN is pinned to bin 0. In
    // `uneven`, 10 is the last edge, where no bin begins, so it counts to bin 2.
    const struct {
        const HistogramBins& bins;
        double value;
        int32_t bin;
    } cases[] = {{even, -1, 0},    {even, 2.0, 1},   {even, 7.9, 3}, {even, 100, 3},   {even, nan, 0},
                 {even, 1e300, 3}, {uneven, -1, 0},  {uneven, 1, 1}, {uneven, 4.9, 1}, {uneven, 10, 2},
                 {uneven, 11, 2},  {uneven, nan, 0}, {narrow, 7, 0}, {narrow, 8, 1}};
    for (const auto& one : cases) EXPECT_EQ(one.bins.binOf(one.value), one.bin) << one.value;
    EXPECT_EQ(even.edgesOf(1), Pair(2, 4));
    EXPECT_EQ(uneven.edgesOf(2), Pair(5, 10));
    EXPECT_THROW(even.edgesOf(4), Failure);
}

TEST(HistogramBins, ClipPercentsWithoutTheSpikesAtTheEnds) {
    const auto clip = [](std::vector<double> counts, double low, double high, int32_t leading, int32_t trailing) {
        const auto bins = static_cast<int32_t>(counts.size());
        return HistogramBins{bins, 0, static_cast<double>(bins), 1, std::move(counts), {}}.percentClip(
            low, high, leading, trailing);
    };
    // The counts fall from 100 over 5 to 3 and rise again at 7, so skipping ends at bin 2, whose
    // lower edge is 2.
    EXPECT_EQ(clip({100, 5, 3, 7, 9}, 0, 0, 10, 0), Pair(2, 5));
    EXPECT_EQ(clip({100, 5, 3, 7, 9}, 0, 0, 1, 0), Pair(1, 5));
    // A bin that makes up exactly the percentage is cut off.
    EXPECT_EQ(clip({10, 10, 10, 10, 10}, 20, 20, 10, 0), Pair(1, 4));
    // The first bin holds 20 percent, so a cut of 19 leaves it in. Cutting 100 percent from above
    // still leaves one bin.
    EXPECT_EQ(clip({10, 10, 10, 10, 10}, 19, 100, 10, 0), Pair(0, 1));
    // `trailing` is a bin number, not a number of bins. From above, the counts fall from 90 over 7
    // to 3 in bin 2, whose upper edge is 3. With 4, the top bin itself, nothing is skipped.
    EXPECT_EQ(clip({1, 5, 3, 7, 90}, 0, 0, 10, 2), Pair(0, 3));
    EXPECT_EQ(clip({1, 5, 3, 7, 90}, 0, 0, 10, 4), Pair(0, 5));

    const auto empty = create<IRasterHistogramImpl>(classes::RasterHistogram);
    double low = 0, high = 0;
    // An object that was never filled reports E_PENDING, one whose counts add up to 0 reports
    // E_FAIL.
    EXPECT_EQ(empty->ComputePercentClip(0, 0, &low, &high), E_PENDING);
    EXPECT_EQ(histogramOf(0, 1, {0, 0}).query<IRasterHistogramImpl>()->ComputePercentClip(0, 0, &low, &high), E_FAIL);
}

TEST(RasterHistogram, IsFilledWholeOrNotAtAll) {
    const auto histogram = histogramOf(0, 8, {1, 2, 3, 4});
    const auto bins = histogram.query<IRasterHistogramImpl>();
    Ref<IBinFunction> function;
    check(histogram->get_BinFunction(function.out()));
    double upper = 0, lower = 0;
    check(function->GetBinRange(1, &upper, &lower));
    EXPECT_EQ(Pair(lower, upper), Pair(2, 4));

    // A single number is no list of counts. The refused call must leave the old counts in place.
    VARIANT wrong = Variant(5.0).get();
    EXPECT_EQ(histogram->put_Counts(&wrong), E_INVALIDARG);
    EXPECT_EQ(countsOf(histogram), (std::vector<double>{1, 2, 3, 4}));
    VARIANT whole = Variant(std::vector<int32_t>{7, 8}).detach();
    EXPECT_EQ(histogram->put_Counts(&whole), S_OK);
    VariantClear(&whole);
    EXPECT_EQ(countsOf(histogram), (std::vector<double>{7, 8}));

    // The minimum of 2 lies above the maximum of 1. Unlike a refused put_Counts, a refused
    // Initialize leaves the histogram empty, not with its former bins.
    const double counts[] = {1};
    VARIANT_BOOL has = VARIANT_TRUE;
    EXPECT_EQ(bins->Initialize(1, 2, 1, nullptr, counts), E_INVALIDARG);
    check(bins->get_HasBins(&has));
    EXPECT_EQ(has, VARIANT_FALSE);
    EXPECT_TRUE(countsOf(histogram).empty());
}

TEST(RasterHistogram, KeepsItsBinsInEveryForm) {
    const double breaks[] = {0, 1, 5};
    const auto even = histogramOf(0, 8, {1, 2, 3, 4}), uneven = histogramOf(0, 10, {1, 2, 3}, breaks);
    for (const auto& histogram : {create<IRasterHistogram>(classes::RasterHistogram), even, uneven}) {
        checkPersisted(histogram);
        const Ref<IUnknown> forms[] = {fromRecord(recordOf(histogram.get())), fromXml(toXml(histogram.get())),
                                       fromJson(toJson(histogram.get()))};
        for (const Ref<IUnknown>& loaded : forms) EXPECT_EQ(recordOf(loaded.get()), recordOf(histogram.get()));
    }
    // A size without counts defines the bins. The range can't be clipped then.
    const Ref<IUnknown> sized = fromJson(R"({"type": "RasterHistogram", "size": 4, "min": 0, "max": 8})");
    int32_t bin = 0;
    double low = 0, high = 0;
    // The width follows as 8 / 4 = 2, and 5 / 2 = 2.5 falls into bin 2.
    check(sized.query<IBinFunction>()->GetBinIndex(5, &bin));
    EXPECT_EQ(bin, 2);
    EXPECT_EQ(sized.query<IRasterHistogramImpl>()->ComputePercentClip(0, 0, &low, &high), E_FAIL);
    EXPECT_THROW(fromJson(R"({"type": "RasterHistogram", "size": 4, "counts": [1, 2]})"), Failure);
}

TEST(StatisticsCollections, KeepWhatTheyHold) {
    const auto statistics = create<IRasterStatisticsArray>(classes::RasterStatisticsArray);
    const auto histograms = create<IRasterHistograms>(classes::RasterHistograms);
    const auto array = create<IRasterHistogramArray>(classes::RasterHistogramArray);
    check(statistics->Add(create<IRasterStatistics>(classes::RasterStatistics).get()));
    check(histograms->Add(histogramOf(0, 2, {1, 2}).get()));
    check(array->Add(histogramOf(0, 2, {1, 2}).get()));
    checkPersisted(statistics);
    checkPersisted(histograms);
    checkPersisted(array, false);  // both collections have the same name in texts
}

TEST(StockDistributions, AreSharesOfOne) {
    const auto stock = create<IStockFrequencyDistributionHistogram>(classes::StockFrequencyDistributionHistogram);
    Ref<IRasterHistogram> histogram;
    ASSERT_EQ(stock->GetGaussianHistogram(5, 2, 1, histogram.out()), S_OK);
    const std::vector<double> counts = countsOf(histogram);
    ASSERT_EQ(counts.size(), 5u);
    // These are values of the normal density at distances 2, 1 and 0 from the mean. They aren't
    // scaled to add up to 1: their sum is about 0.991.
    const double wished[] = {0.05399, 0.24197, 0.39894, 0.24197, 0.05399};
    for (size_t i = 0; i < 5; ++i) EXPECT_NEAR(counts[i], wished[i], 1e-5);
    ASSERT_EQ(stock->GetUniformHistogram(4, histogram.out()), S_OK);
    EXPECT_EQ(countsOf(histogram), (std::vector<double>{0.25, 0.25, 0.25, 0.25}));
    // The bins end at 4, so a mean of 5 is outside. A deviation as large as the number of bins is
    // refused, and so is 0.
    for (const Pair& wrong : {Pair(5, 1), Pair(2, 5), Pair(2, 0)})
        EXPECT_EQ(stock->GetGaussianHistogram(5, wrong.first, wrong.second, histogram.out()), E_INVALIDARG);
    EXPECT_EQ(stock->GetUniformHistogram(0, histogram.out()), E_INVALIDARG);
}

}  // namespace
}  // namespace vexa

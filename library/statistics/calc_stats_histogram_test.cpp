// Statistics of rasters and blocks, compared with direct computations.
#include "platform/com/activation.h"
#include "platform/core/containers.h"
#include "pixel/test_raster.h"
#include "filter/test_block.h"
#include "statistics/stats_histogram.h"

#include <vexa/events.h>

namespace vexa {
namespace {

// A histogram as the tests expect it, in the order of the arguments of SetHistogramDefinition.
struct Definition {
    int32_t bins;
    double width, low, high;
};

Ref<IRasterCalcStatsHistogramImpl> newCalculator() {
    return create<IRasterCalcStatsHistogramImpl>(classes::RasterCalcStatsHistogram);
}
Ref<IArray> newTargets(int count) {
    const Ref<IArray> targets = newArray();
    for (int i = 0; i < count; ++i) check(targets->Add(create<IStatsHistogram>(classes::StatsHistogram).get()));
    return targets;
}
// Returns copies, so a test can finish them while the targets keep their sums for the next block.
std::vector<BandStatistics> foundIn(const Ref<IArray>& targets) {
    std::vector<BandStatistics> found;
    for (const auto& object : objectsOf<IUnknown>(targets.get())) found.push_back(statisticsOf(object.get()));
    return found;
}

// Takes `expected` as unfinished sums and finishes its own copy, while `found` must be finished
// already. Mean and deviation may differ by rounding, since they depend on the order of addition,
// but limits and bins must agree exactly.
void expectSame(const BandStatistics& found, BandStatistics expected) {
    expected.finish();
    EXPECT_EQ(found.running.minimum, expected.running.minimum);
    EXPECT_EQ(found.running.maximum, expected.running.maximum);
    EXPECT_EQ(found.sampleCount, expected.sampleCount);
    EXPECT_NEAR(found.mean, expected.mean, 1e-12 * std::abs(expected.mean));
    EXPECT_NEAR(found.deviation, expected.deviation, 1e-9 * expected.deviation);
    EXPECT_EQ(found.hasHistogram(), expected.hasHistogram());
    EXPECT_EQ(found.limitMin, expected.limitMin);
    EXPECT_EQ(found.limitMax, expected.limitMax);
    EXPECT_EQ(found.bins, expected.bins);
}

TEST(RasterCalcStatsHistogram, ReadsARasterOnceWhateverItsRange) {
    // A histogram that has to be widened gets 256 bins of the smallest power of two that holds the
    // maximum. For 4096 that is 32, because with 16 it would fall into bin 256, one too far. For
    // 19299 it is 128: 19299 / 128 is about 150, while 64 would need 302 bins. The values x + 1000
    // * y give the maxima: 300 by 20 pixels end at 299 + 19000.
    const struct {
        rstPixelType type;
        int32_t width, height, bands;
        int reads;
        Definition definition;  // the histogram of the first band before `finish`
    } cases[] = {
        {PT_U8, 200, 1, 1, 1, {256, 1, 0, 255}},           {PT_U16, 4096, 1, 1, 1, {4096, 1, 0, 65535}},
        {PT_U16, 4097, 1, 1, 2, {256, 32, 0, 4096}},  // two tiles
        {PT_S16, 300, 20, 1, 1, {256, 128, 0, 19299}},     {PT_U32, 300, 4, 1, 1, {4096, 1, 0, 4294967295}},
        {PT_S32, 5000, 300, 2, 4, {256, 2048, 0, 303999}},  // four tiles
        {PT_F64, 60, 40, 3, 1, {256, 256, 0, 39059}},      {PT_F32, 1, 1, 2, 1, {256, 1, 0, 256}},
        {PT_F64, 60, 40, 120, 3, {256, 256, 0, 39059}},  // groups of 50 bands
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(std::to_string(one.type) + ", " + std::to_string(one.width));
        const Ref<TestRaster> raster = TestRaster::of(one.width, one.height, one.bands, one.type);
        Ref<IArray> result;
        ASSERT_EQ(newCalculator()->ComputeStatsHistograms(raster.query<IUnknown>().get(), VARIANT_TRUE, result.out()),
                  S_OK);
        // One read for each tile and group shows that no extra pass looks for the range first.
        EXPECT_EQ(raster->reads, one.reads);
        const std::vector<BandStatistics> found = foundIn(result);
        ASSERT_EQ(found.size(), static_cast<size_t>(one.bands));
        BandStatistics expected;
        const auto& [bins, width, low, high] = one.definition;
        // The expected histogram has its final bins before the first value, while the other one
        // was widened on the way. Equal bins mean that widening lost no count.
        expected.defineHistogram(bins, width, low, high);
        for (int32_t y = 0; y < one.height; ++y)
            for (int32_t x = 0; x < one.width; ++x) expected.add(x + 1000 * y);
        expectSame(found[0], expected);
        // Each band lies 1e6 above the one before it, so the last mean also shows that the bands
        // kept their order across groups.
        EXPECT_NEAR(found.back().mean, found[0].mean + 1e6 * (one.bands - 1), 1e-3);
        // The bands differ by a constant, so that all covariances equal the variance.
        for (const BandStatistics& band : found) {
            // Above 50 bands each has a covariance only with itself.
            ASSERT_EQ(band.covariances.size(), found.size() > 50 ? 1 : found.size());
            for (const Covariance& covariance : band.covariances)
                EXPECT_NEAR(covariance.value, found[0].deviation * found[0].deviation, 1e-6 * covariance.value);
        }
    }
}

TEST(RasterCalcStatsHistogram, KeepsTheRangeThatItIsGivenForWideTypes) {
    const auto calculator = newCalculator();
    // In the first case the missing width becomes 1 and the end 10 + 255 = 265. The reversed range
    // from 5 to 4 is kept with its negative width. The last case stays in force for the raster
    // below.
    const struct {
        Definition given, kept;
    } cases[] = {{{256, 0, 10, 10}, {256, 1, 10, 265}},
                 {{10, 2, 0, 100}, {10, 2, 0, 100}},
                 {{7, -1, 5, 4}, {7, -1, 5, 4}},
                 {{50, 10, 0, 499}, {50, 10, 0, 499}}};
    for (const auto& [given, kept] : cases) {
        Definition now;
        EXPECT_EQ(calculator->SetHistogramDefinition(given.bins, given.width, given.low, given.high), S_OK);
        EXPECT_EQ(calculator->GetHistogramDefinition(&now.bins, &now.width, &now.low, &now.high), S_OK);
        EXPECT_EQ(std::tie(now.bins, now.width, now.low, now.high),
                  std::tie(kept.bins, kept.width, kept.low, kept.high));
    }
    // PT_F32 is a wide type, so the calculator uses the definition it was given. The pixels are 0
    // to 399.
    const Ref<TestRaster> raster = TestRaster::of(400, 1, 1, PT_F32);
    Ref<IArray> result;
    check(calculator->ComputeStatsHistograms(raster.query<IUnknown>().get(), VARIANT_TRUE, result.out()));
    EXPECT_EQ(raster->reads, 1);
    const BandStatistics found = foundIn(result)[0];
    EXPECT_EQ(found.limitMax, 499);
    // Bin 39 holds the ten values from 390 to 399. The empty bins after it stay, because the given
    // range reaches to 499.
    EXPECT_EQ(found.bins[39], 10 / 400.0);
    EXPECT_EQ(found.bins[40], 0);
}

// Accepts the start but refuses the first step, which cancels the computation.
class Listener final : public Object<Listener, IRasterStatusEvent> {
public:
    HRESULT Start(int32_t, int32_t) override { return S_OK; }
    HRESULT Step(int32_t) override { return E_ABORT; }
    HRESULT Stop() override { return S_OK; }
};

TEST(RasterCalcStatsHistogram, TellsWhyItStopped) {
    const auto all = newCalculator().query<IRasterCalcStatsHistogram3>();
    const Ref<IArray> targets = newTargets(1);
    const Ref<TestRaster> raster = TestRaster::of(10, 10), empty = TestRaster::of(0, 10);
    EXPECT_EQ(all->ComputeAllFromRaster(nullptr, targets.get()), E_FAIL);
    EXPECT_EQ(all->ComputeAllFromRaster(raster.get(), nullptr), E_FAIL);
    EXPECT_EQ(all->ComputeAllFromRaster(empty.get(), targets.get()), E_FAIL);
    // The raster has one band, which fits neither two bands nor the elements of its pixels.
    EXPECT_EQ(all->ComputeAllFromRaster(raster.get(), newTargets(2).get()), E_INVALIDARG);
    // The next read answers with this error, which must reach the caller unchanged. It is used up
    // by that read, as the success at the end shows.
    raster->answers = {E_OUTOFMEMORY};
    EXPECT_EQ(all->ComputeAllFromRaster(raster.get(), targets.get()), E_OUTOFMEMORY);

    const auto status = create<IConnectionPointContainer>(classes::RasterStatus);
    Ref<IConnectionPoint> steps;
    uint32_t cookie = 0;
    check(status->FindConnectionPoint(IRasterStatusEvent::iid, steps.out()));
    check(steps->Advise(make<Listener>().query<IRasterStatusEvent>().get(), &cookie));
    // Cancelling has to take effect before any tile is read.
    const int before = raster->reads;
    EXPECT_EQ(all->ComputeAllFromRaster(raster.get(), targets.get()), E_CANCELLED);
    EXPECT_EQ(raster->reads, before);
    // The listener would cancel the next computation as well.
    check(steps->Unadvise(cookie));
    EXPECT_EQ(all->ComputeAllFromRaster(raster.get(), targets.get()), S_OK);
    // Exactly 10 * 10 pixels: the targets are reset at the start, so nothing is left from the runs
    // that failed.
    EXPECT_EQ(foundIn(targets)[0].sampleCount, 100);
}

// Blocks that are added one after the other, as by a filter, and a calculator that finishes each block.
TEST(RasterCalcStatsHistogram, AddsBlockToBlock) {
    // `no` marks a pixel that isn't valid. Its value, such as 9 or 0, lies outside the valid ones
    // and would show in the minimum or maximum if it were counted.
    const std::vector<Pixels> first = {{1, 2, 3, no(9)}, {2, 4, 7, 1}}, second = {{5, 6, no(0), 8}, {1, no(2), 3, 5}};
    for (const rstPixelType type : {PT_U8, PT_F32})
        for (const VARIANT_BOOL histogram : {VARIANT_TRUE, VARIANT_FALSE}) {
            SCOPED_TRACE(std::to_string(type) + (histogram ? " with histogram" : ""));
            const Ref<IArray> targets = newTargets(2);
            BandStatistics expected[2];
            Covariance pairs;
            for (const auto& planes : {first, second}) {
                const auto block = newBlock(type, 2, planes);
                // A new calculator for each block shows that the sums are kept in the targets
                // alone.
                ASSERT_EQ(newCalculator()->ComputeFromPixelBlock(block.get(), histogram, targets.get()), S_OK);
                for (size_t i = 0; i < 4; ++i) {
                    for (size_t band = 0; band < 2; ++band)
                        if (planes[band][i].valid) expected[band].add(planes[band][i].value);
                    // A pair counts only if both bands are valid: three pixels of the first block
                    // and two of the second, so five in all. Band 1 comes first, as in its
                    // covariance with band 0 that is checked below.
                    if (planes[0][i].valid && planes[1][i].valid) pairs.add(planes[1][i].value, planes[0][i].value);
                }
            }
            for (size_t band = 0; band < 2; ++band) {
                const BandStatistics found = foundIn(targets)[band].finished();
                EXPECT_EQ(found.running.minimum, 1);
                EXPECT_EQ(found.running.maximum, expected[band].running.maximum);
                EXPECT_NEAR(found.mean, expected[band].running.mean, 1e-12);
                EXPECT_NEAR(found.deviation, expected[band].finished().deviation, 1e-12);
                // PT_U8 gets its bins from the type even if no histogram is asked for, but PT_F32
                // only if widening is allowed.
                EXPECT_EQ(found.hasHistogram(), type == PT_U8 || histogram);
            }
            // Read from the sums, without finishing. It has to cover both blocks, so the second
            // call must not have cleared it.
            const Covariance found = foundIn(targets)[1].covariances[0];
            EXPECT_EQ(found.pairs, pairs.pairs);
            EXPECT_NEAR(found.value, pairs.value, 1e-12);
        }
    // This calculator finishes at once. Band 0 holds 1, 2 and 3, with mean 2 and variance 1. The
    // pairs with 2, 4 and 7 give (7/3 + 0 + 8/3) / 2 = 2.5, the same in both directions, and the
    // last pixel of band 1 has no partner.
    const auto calculator = newCalculator().query<IRasterCalcStatsHistogram3>();
    const Ref<IArray> targets = newTargets(2);
    check(calculator->ComputeAllFromPixelBlock(newBlock(PT_F32, 2, first).get(), targets.get()));
    std::vector<BandStatistics> found = foundIn(targets);
    EXPECT_EQ(found[0].mean, 2);
    EXPECT_EQ(found[0].covariances[0].value, 1);
    EXPECT_NEAR(found[0].covariances[1].value, 2.5, 1e-12);
    EXPECT_NEAR(found[1].covariances[0].value, 2.5, 1e-12);
}

TEST(RasterCalcStatsHistogram, ElementsHaveStatisticsTogetherOrEachItsOwn) {
    const Ref<IPixelBlock> block = newPixelBlock({2, 2, 1, 0x203});  // a pixel type with two bytes for each pixel
    uint8_t next = 0;
    // Each plane has two pixels of two bytes, so the first holds 0 to 3 and the second 4 to 7.
    for (const Plane& plane : planesOf(block.get()))
        for (size_t i = 0; i < 4; ++i) static_cast<uint8_t*>(plane.pixels)[i] = next++;
    // Two targets take whole planes, with means 1.5 and 5.5. Four take single elements: 0 and 2
    // give 1, 1 and 3 give 2, and so on. Three fit neither way, and the refusal must come before
    // anything is added.
    const struct {
        int count;
        HRESULT answer;
        std::vector<double> means;
    } cases[] = {{2, S_OK, {1.5, 5.5}}, {4, S_OK, {1, 2, 5, 6}}, {3, E_INVALIDARG, {0, 0, 0}}};
    for (const auto& [count, answer, means] : cases) {
        const Ref<IArray> targets = newTargets(count);
        EXPECT_EQ(newCalculator()->ComputeFromPixelBlock(block.get(), VARIANT_TRUE, targets.get()), answer);
        std::vector<double> found;
        for (const BandStatistics& band : foundIn(targets)) found.push_back(band.running.mean);
        EXPECT_EQ(found, means);
    }
}

// A band with stored statistics.
struct KnownBand final : IRasterBandKeyedStatistics {
    // Answers for the interface with statistics itself and leaves all others to the raster, so the
    // pixel type comes from there.
    HRESULT QueryInterface(const Guid& id, void** out) override {
        if (id == iid || id == IUnknown::iid) return *out = this, S_OK;
        return raster->QueryInterface(id, out);
    }
    // The tests keep this object on the stack, so references aren't counted and the numbers are
    // constant.
    ULONG AddRef() override { return 2; }
    ULONG Release() override { return 1; }
    HRESULT GetStatistics(IUnknown*, IRasterStatistics** out) override {
        return isStopped ? E_SCAN_STOPPED : known->ToRasterStatistics(out);
    }
    HRESULT GetHistogram(IUnknown*, IRasterHistogram** out) override {
        // A stored histogram takes precedence over the one made from `known`, so a test can let
        // the two disagree.
        return stored ? give(out, stored) : known->ToRasterHistogram(out);
    }

    bool isStopped = false;
    Ref<TestRaster> raster = TestRaster::of(10, 1, 1, PT_U8);
    Ref<IStatsHistogram3> known = create<IStatsHistogram3>(classes::StatsHistogram);
    Ref<IRasterHistogram> stored;
};

TEST(RasterCalcStatsHistogram, TakesWhatABandKnows) {
    KnownBand band;
    const auto calculator = newCalculator().query<IRasterCalcStatsHistogram3>();
    const auto target = create<IStatsHistogram>(classes::StatsHistogram);
    // Refers to the target itself, so it shows the result of each later call.
    BandStatistics& found = statisticsOf(target.get());
    // The band knows nothing yet, which is no error but S_FALSE. The limits expected next are
    // nevertheless those of PT_U8.
    EXPECT_EQ(calculator->FromBandStatistics(&band, Variant(3).get(), target.get()), S_FALSE);
    EXPECT_EQ(found.limitMax, 255);

    BandStatistics& known = statisticsOf(band.known.get());
    known.defineHistogram(256, 1, 0, 255);
    for (const double value : {0, 3, 3, 200}) known.add(value);
    known.finish();
    // Ignoring 3 affects only the histogram: the mean stays 206 / 4 = 51.5, but bin 3 is emptied
    // and 0 and 200 get half each.
    EXPECT_EQ(calculator->FromBandStatistics(&band, Variant(3).get(), target.get()), S_OK);
    EXPECT_EQ(found.mean, 51.5);
    EXPECT_EQ(found.running.maximum, 200);
    EXPECT_EQ(found.bins[0], 0.5);
    EXPECT_EQ(found.bins[3], 0);
    // The earlier result is replaced, so 3 is back and leads with two of the three remaining
    // values.
    EXPECT_EQ(calculator->FromBandStatistics(&band, Variant(200).get(), target.get()), S_OK);
    EXPECT_EQ(found.bins[200], 0);
    EXPECT_EQ(found.majority(), 3);
    band.stored = create<IRasterHistogram>(classes::RasterHistogram);  // from the first to the last value
    std::vector<double> counts(256);
    counts[200] = 4;
    // The limits are the values of the first and last bin, so the width is 255 / 255 = 1, not 255
    // / 256.
    check(band.stored.query<IRasterHistogramImpl>()->Initialize(256, 0, 255, nullptr, counts.data()));
    EXPECT_EQ(calculator->FromBandStatistics(&band, {}, target.get()), S_OK);
    EXPECT_EQ(found.resolution, 1);
    // The statistics would give 3, so 200 shows that the stored histogram was used.
    EXPECT_EQ(found.majority(), 200);
    EXPECT_EQ(calculator->FromBandStatistics(nullptr, {}, target.get()), E_INVALIDARG);
    // A stopped scan must be reported as such and not as a band that knows nothing.
    band.isStopped = true;
    EXPECT_EQ(calculator->FromBandStatistics(&band, {}, target.get()), E_SCAN_STOPPED);
}

TEST(RasterCalcStatsHistogram, KnowsRastersOfOneValue) {
    // The single pixel is 0. The larger raster needs several tiles, and its values already differ
    // in the first.
    const Ref<TestRaster> one = TestRaster::of(1, 1), more = TestRaster::of(5000, 600);
    // The text "0" is converted to the pixel type, and "none" fails before any read. An empty
    // value asks for NoData, which the valid pixel denies. The large raster must be given up after
    // one read.
    const struct {
        Ref<TestRaster> raster;
        Variant value;
        HRESULT answer;
        bool all;
        int reads;
    } cases[] = {{one, Variant("0"), S_OK, true, 1},
                 {one, Variant(1), S_OK, false, 1},
                 {one, Variant(), S_OK, false, 1},
                 {one, Variant("none"), E_INVALIDARG, false, 0},
                 {more, Variant(0), S_OK, false, 1}};
    for (const auto& [raster, value, answer, all, reads] : cases) {
        // A copy, because IsAllValue converts the value in place and the cases are constant.
        VARIANT wanted = Variant(value).detach();
        // Starts as true, so the cases that expect false show that the result is written even on
        // failure.
        VARIANT_BOOL result = VARIANT_TRUE;
        // Several cases share a raster, so its count starts again for each.
        raster->reads = 0;
        EXPECT_EQ(newCalculator()->IsAllValue(raster.query<IUnknown>().get(), &wanted, &result), answer);
        EXPECT_EQ(result != VARIANT_FALSE, all);
        EXPECT_EQ(raster->reads, reads);
        VariantClear(&wanted);
    }
}

}  // namespace
}  // namespace vexa

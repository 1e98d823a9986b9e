/*
 * Tests histogram matching twice: as plain functions on counted values, and through the filter
 * object that builds a lookup table for each band and maps pixel blocks by it. Histogram is a
 * small COM object that wraps CountedValues, so that the filter can read the same bins that the
 * functions get directly. The filter test follows the object through its states, from missing
 * histograms over built tables to a failed rebuild, so the order of its steps matters.
 */
#include "filter/histogram_match.h"
#include "filter/test_block.h"

#include "platform/com/give.h"
#include "platform/com/variant.h"
#include "platform/core/containers.h"
#include "platform/core/persisted_check.h"

#include <vexa/pixel_filters.h>

#include <random>

namespace vexa {
namespace {

// A histogram as raster histograms answer.
class Histogram final : public Object<Histogram, IRasterHistogram, IRasterHistogramImpl> {
public:
    static constexpr Guid clsid{"5C0DE5A1-0000-4000-8000-000000000012"};
    static constexpr auto className = "Histogram";
    CountedValues values;
    static Ref<Histogram> of(CountedValues values) {
        const Ref<Histogram> made = make<Histogram>();
        made->values = std::move(values);
        return made;
    }
    // detach() gives the array to the caller, who has to clear the VARIANT.
    HRESULT get_Counts(VARIANT* counts) override { return *counts = Variant(values.counts).detach(), S_OK; }
    // The members that answer E_NOTIMPL aren't needed: the filter test expects tables from the
    // counts and the range alone.
    HRESULT put_Counts(VARIANT*) override { return E_NOTIMPL; }
    HRESULT GetBinIndex(double, int32_t*) override { return E_NOTIMPL; }
    HRESULT get_BinFunction(IBinFunction**) override { return E_NOTIMPL; }
    HRESULT Initialize(int32_t, double, double, const double*, const double*) override { return E_NOTIMPL; }
    HRESULT GetRange(int32_t* bins, double* minimum, double* maximum) override {
        *minimum = values.minimum, *maximum = values.maximum;
        return give(bins, values.counts.size());
    }
    HRESULT ComputePercentClip(double, double, double*, double*) override { return E_NOTIMPL; }
    HRESULT get_LeadingSkipLimit(int32_t*) override { return E_NOTIMPL; }
    HRESULT put_LeadingSkipLimit(int32_t) override { return E_NOTIMPL; }
    HRESULT get_TrailingSkipIndex(int32_t*) override { return E_NOTIMPL; }
    HRESULT put_TrailingSkipIndex(int32_t) override { return E_NOTIMPL; }
    HRESULT get_HasBins(VARIANT_BOOL*) override { return E_NOTIMPL; }
};

CountedValues unitBins(double first, std::vector<double> counts) {
    // Taken before the counts are moved away, as their size can't be relied on afterwards.
    const double count = static_cast<double>(counts.size());
    return {std::move(counts), first - 0.5, first + count - 0.5};
}

TEST(HistogramMatch, FindsWhereTheWishedDistributionIsAsFar) {
    const auto given = unitBins(0, {1, 1, 1, 1}), wished = unitBins(0, {0, 0, 2, 2});
    EXPECT_EQ(scaledSums(given.counts), (std::vector<double>{64, 128, 192, 255}));
    // The wished sums are 0, 0, 128 and 255. The given sums 64 and 128 are first reached in bin 2,
    // 192 and 255 in bin 3.
    EXPECT_EQ(matchHistograms(given, wished), (std::vector<int32_t>{2, 2, 3, 3}));
    // Even a match with itself moves the empty bin 1: its sum equals that of bin 0, which reaches
    // it first.
    EXPECT_EQ(matchHistograms(unitBins(0, {3, 0, 4}), unitBins(0, {3, 0, 4})), (std::vector<int32_t>{0, 0, 2}));
    // Without any counts there is nothing to match, and values stay as they are.
    EXPECT_EQ(matchHistograms(unitBins(0, {0, 0}), unitBins(0, {1, 2})), (std::vector<int32_t>{0, 1}));
    // Bins stand at their values, wherever the histograms begin.
    EXPECT_EQ(matchHistograms(unitBins(1, {1, 1}), unitBins(3, {1, 1})), (std::vector<int32_t>{0, 3, 4, 4, 4}));
    // Wide bins: the shorter histogram goes into the longer one, if it fits.
    EXPECT_EQ(matchHistograms({{1, 1}, 1, 5}, {{1, 1, 1, 1}, 0, 8}), (std::vector<int32_t>{0, 1, 3, 3}));
    EXPECT_THROW(matchHistograms({{1, 1}, 3, 7}, {{1, 1, 1, 1}, 0, 8}), Failure);
    // Tables begin at value 0, so one for this bin would need a billion entries.
    EXPECT_THROW(matchHistograms(unitBins(1e9, {1}), unitBins(0, {1})), Failure);
    EXPECT_THROW(matchHistograms({}, unitBins(0, {1})), Failure);

    // Whatever the total is, sums end at the top, so that the brightest values become the brightest.
    std::minstd_rand random(1);
    // Odd rounds have 255 bins and have to end at 255, even ones have 256 and end at 4095. The
    // fixed seed makes each run use the same counts.
    for (int i = 0; i < 2000; ++i) {
        std::vector<double> counts(i % 2 ? 255 : 256);
        for (double& count : counts) count = static_cast<double>(random() % 100000);
        ASSERT_EQ(scaledSums(counts).back(), i % 2 ? 255 : 4095);
    }
}

TEST(HistogramSpecification, MapsEachBandByItsTable) {
    const auto filter = create<IHistogramSpecification>(classes::HistogramSpecification);
    const auto pixels = filter.query<IPixelFilter>();
    const Ref<IArray> given = newArray(), wished = newArray();
    Ref<IUnknown> held;
    Variant table;
    EXPECT_EQ(filter->get_TargetHistograms(held.out()), S_FALSE);
    check(filter->putref_InputHistograms(given.get()));
    // One side alone is a matter of waiting, E_PENDING; two sides without any histogram are an
    // invalid argument.
    EXPECT_EQ(filter->BuildLookupTables(), E_PENDING);
    check(filter->putref_TargetHistograms(wished.get()));
    EXPECT_EQ(filter->BuildLookupTables(), E_INVALIDARG);
    // Two bands: band 0 wishes {0, 1, 2, 2}, band 1 wishes {0, 0, 2, 2}, the case worked out in
    // the test above.
    for (const double last : {1.0, 0.0}) {
        check(given->Add(Ref<IRasterHistogram>(Histogram::of(unitBins(0, {1, 1, 1, 1}))).get()));
        check(wished->Add(Ref<IRasterHistogram>(Histogram::of(unitBins(0, {0, last, 2, 2}))).get()));
    }
    EXPECT_EQ(filter->BuildLookupTables(), S_OK);
    EXPECT_EQ(filter->get_LookupTable(1, table.out()), S_OK);
    EXPECT_EQ(table.list<int32_t>(), (std::vector<int32_t>{2, 2, 3, 3}));
    EXPECT_EQ(filter->get_LookupTable(2, table.out()), E_INVALIDARG);

    // 200 lies behind the table's four entries and is expected to get the last one, 3. The NoData
    // pixel has to keep its 1, though the table has 2 for it.
    const Pixels row = {0, 1, no(1), 3, 200};
    for (const rstPixelType type : {PT_U8, PT_U16, PT_U32, PT_U4, PT_S16, PT_F32}) {
        // Blocks of the other types have to pass with S_OK and unchanged pixels.
        const bool serves = type == PT_U8 || type == PT_U16 || type == PT_U32;
        const Ref<IPixelBlock> block = newBlock(type, 5, {row, row});
        EXPECT_EQ(pixels->Filter(block.get()), S_OK);
        EXPECT_EQ(pixelsOf(block.get(), 1), serves ? (Pixels{2, 2, no(1), 3, 3}) : row) << type;
    }
    // Three planes, but tables for two bands: the block has to pass unchanged, or the 0 would
    // become 2.
    const Ref<IPixelBlock> larger = newBlock(PT_U8, 1, {{0}, {0}, {0}});
    EXPECT_EQ(pixels->Filter(larger.get()), S_OK);
    EXPECT_EQ(pixelsOf(larger.get()), Pixels{0});

    // Both arrays grow, so that their lengths still agree and the null entries are what makes the
    // build fail.
    check(given->Add(nullptr));
    check(wished->Add(nullptr));
    EXPECT_EQ(filter->BuildLookupTables(), E_INVALIDARG);
    EXPECT_EQ(filter->get_LookupTable(0, table.out()), E_INVALIDARG);  // not even the tables that went before
    checkPersisted(filter);
}

}  // namespace
}  // namespace vexa

// Tests HistogramSpecificationFilter. They are in this module because they need its histograms.
#include "filter/test_block.h"

#include "platform/core/containers.h"
#include "platform/core/test_persisted.h"

#include <vexa/pixel_filters.h>
#include <vexa/statistics.h>

namespace vexa {
namespace {

// A histogram of the values 0, 1, 2, ...
Ref<IRasterHistogram> histogramOf(const std::vector<double>& counts) {
    // The edges lie half a unit beyond the values, so each bin is 1 wide with a whole number at
    // its centre. Four counts give the range -0.5 to 3.5, with bins around 0, 1, 2 and 3.
    const auto histogram = create<IRasterHistogramImpl>(classes::RasterHistogram);
    const auto bins = static_cast<int32_t>(counts.size());
    check(histogram->Initialize(bins, -0.5, bins - 0.5, nullptr, counts.data()));
    return histogram.query<IRasterHistogram>();
}

TEST(HistogramSpecification, MapsEachBandByItsTable) {
    const auto filter = create<IHistogramSpecification>(classes::HistogramSpecification);
    const auto pixels = filter.query<IPixelFilter>();
    const Ref<IArray> given = newArray(), wished = newArray();
    Ref<IUnknown> held;
    Variant table;
    EXPECT_EQ(filter->get_TargetHistograms(held.out()), S_FALSE);
    check(filter->putref_InputHistograms(given.get()));
    // A missing list of wished histograms gives E_PENDING. Once both lists are set but empty, the
    // answer is E_INVALIDARG.
    EXPECT_EQ(filter->BuildLookupTables(), E_PENDING);
    check(filter->putref_TargetHistograms(wished.get()));
    EXPECT_EQ(filter->BuildLookupTables(), E_INVALIDARG);
    // The histograms are added to lists that the filter already holds, so it has to look at the
    // contents when it builds the tables. The two rounds make two bands whose wished histograms
    // differ only in the count of the value 1.
    for (const double last : {1.0, 0.0}) {
        check(given->Add(histogramOf({1, 1, 1, 1}).get()));
        check(wished->Add(histogramOf({0, last, 2, 2}).get()));
    }
    EXPECT_EQ(filter->BuildLookupTables(), S_OK);
    EXPECT_EQ(filter->get_LookupTable(1, table.out()), S_OK);
    // In the second band the given shares add up to 25, 50, 75 and 100 percent, the wished ones to
    // 0, 0, 50 and 100. The values 0 and 1 therefore go to 2, the first to reach their share, and
    // 2 and 3 go to 3.
    EXPECT_EQ(table.list<int32_t>(), (std::vector<int32_t>{2, 2, 3, 3}));
    EXPECT_EQ(filter->get_LookupTable(2, table.out()), E_INVALIDARG);

    // Covers NoData, which must stay, and 200, which lies beyond the four entries of the table and
    // gets the result of the last one.
    const Pixels row = {0, 1, no(1), 3, 200};
    for (const rstPixelType type : {PT_U8, PT_U16, PT_U32, PT_U4, PT_S16, PT_F32}) {
        // Pixels of the other types stay unchanged, yet Filter still answers S_OK.
        const bool serves = type == PT_U8 || type == PT_U16 || type == PT_U32;
        const Ref<IPixelBlock> block = newBlock(type, 5, {row, row});
        EXPECT_EQ(pixels->Filter(block.get()), S_OK);
        EXPECT_EQ(pixelsOf(block.get(), 1), serves ? (Pixels{2, 2, no(1), 3, 3}) : row) << type;
    }
    // Three bands, but only two tables. No wished histogram has pixels at 0, so a 0 that remains
    // shows that the block wasn't mapped.
    const Ref<IPixelBlock> larger = newBlock(PT_U8, 1, {{0}, {0}, {0}});
    EXPECT_EQ(pixels->Filter(larger.get()), S_OK);
    EXPECT_EQ(pixelsOf(larger.get()), Pixels{0});

    // Both lists grow by one, so their lengths still agree and the empty entries themselves must
    // make the build fail.
    check(given->Add(nullptr));
    check(wished->Add(nullptr));
    EXPECT_EQ(filter->BuildLookupTables(), E_INVALIDARG);
    EXPECT_EQ(filter->get_LookupTable(0, table.out()), E_INVALIDARG);  // the earlier tables are gone, too
    checkPersisted(filter);
}

TEST(HistogramSpecification, TakesReadyMadeHistogramsAndKeepsTheBrightest) {
    const auto filter = create<IHistogramSpecification>(classes::HistogramSpecification);
    // The filter is shared by all calls. Each call sets new lists and builds again, so the tables
    // of the call before must not show through.
    const auto mapped = [&](const Ref<IRasterHistogram>& from, const Ref<IRasterHistogram>& to, const Pixels& pixels) {
        const Ref<IArray> given = newArray(), wished = newArray();
        check(given->Add(from.get())), check(wished->Add(to.get()));
        check(filter->putref_InputHistograms(given.get())), check(filter->putref_TargetHistograms(wished.get()));
        check(filter->BuildLookupTables());
        const Ref<IPixelBlock> block = newBlock(PT_U16, static_cast<int32_t>(pixels.size()), {pixels});
        check(filter.query<IPixelFilter>()->Filter(block.get()));
        return pixelsOf(block.get());
    };
    Ref<IRasterHistogram> even;
    const auto stock = create<IStockFrequencyDistributionHistogram>(classes::StockFrequencyDistributionHistogram);
    check(stock->GetUniformHistogram(4, even.out()));
    // The given shares add up to 50, 75 and 100 percent for the values 0, 1 and 2. The uniform
    // ones reach 25, 50, 75 and 100, so the same shares are found one value higher: 1, 2 and 3.
    EXPECT_EQ(mapped(histogramOf({2, 1, 1, 0}), even, {0, 1, 2}), (Pixels{1, 2, 3}));

    // A wide bin may end beyond the greatest value of the pixel type.
    const auto bright = create<IRasterHistogramImpl>(classes::RasterHistogram);
    const double count = 1;
    // The only bin has its centre at 65536, one more than 16 bits can hold. The result must stop
    // at 65535 and not wrap around to 0.
    check(bright->Initialize(1, 65535.5, 65536.5, nullptr, &count));
    EXPECT_EQ(mapped(histogramOf({1, 1}), bright.query<IRasterHistogram>(), {1}), Pixels{65535});
}

}  // namespace
}  // namespace vexa

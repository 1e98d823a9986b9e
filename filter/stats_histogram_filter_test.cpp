/*
 * Tests that the statistics filter shows each block to the two calculators and hands it on
 * unchanged. Statistics and Unique are registered under the class ids of the real calculators and
 * note the pixels that they get in `measured` and `counted`. The test sends blocks through the
 * filter while it adds targets and changes a property, then compares both records in the order of
 * the calls. Last, it makes a calculator fail and expects the filter to report that.
 */
#include "filter/stats_histogram_filter.h"
#include "filter/test_block.h"

#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/core/containers.h"

#include <vexa/pixel_filters.h>

namespace vexa {
namespace {

// Stand-ins for the calculators, which are no part of this module: they keep what they are given.
std::vector<Pixels> measured, counted;
// What Statistics answers. It is shared by the whole file, like the two records, so another test
// would have to reset all three.
HRESULT outcome = S_OK;

class Statistics final : public Object<Statistics, IRasterCalcStatsHistogramImpl> {
public:
    // With this id, code that creates the calculator by its class gets this one. The test never
    // holds that object, which is why the records lie outside of it.
    static constexpr Guid clsid = classes::RasterCalcStatsHistogram;
    static constexpr auto className = "Statistics";
    HRESULT ComputeFromPixelBlock(IPixelBlock* block, VARIANT_BOOL histogram, IArray* target) override {
        // The filter has to ask for histograms too, and to name the array that takes them.
        EXPECT_TRUE(histogram && target);
        // Noted before the outcome is returned, so a block counts as measured even when the call
        // fails.
        measured.push_back(pixelsOf(block));
        return outcome;
    }
    HRESULT get_AccumulateOnly(VARIANT_BOOL*) override { return E_NOTIMPL; }
    HRESULT put_AccumulateOnly(VARIANT_BOOL) override { return E_NOTIMPL; }
    HRESULT MergeStatsHistograms(IArray*, IArray*) override { return E_NOTIMPL; }
    HRESULT SetHistogramDefinition(int32_t, double, double, double) override { return E_NOTIMPL; }
    HRESULT GetHistogramDefinition(int32_t*, double*, double*, double*) override { return E_NOTIMPL; }
    HRESULT StatsHistogramFromBand(IUnknown*, IUnknown*, VARIANT*, VARIANT_BOOL, IUnknown*) override {
        return E_NOTIMPL;
    }
    HRESULT IsAllNoData(IUnknown*, VARIANT_BOOL*) override { return E_NOTIMPL; }
    HRESULT IsAllValue(IUnknown*, VARIANT*, VARIANT_BOOL*) override { return E_NOTIMPL; }
    HRESULT ComputeStatsHistograms(IUnknown*, VARIANT_BOOL, IArray**) override { return E_NOTIMPL; }
    HRESULT ComputeFromPixelBlockEx(IPixelBlock*, VARIANT_BOOL, VARIANT_BOOL, IArray*) override { return E_NOTIMPL; }
    HRESULT ComputeStatsHistogramsEx(IUnknown*, VARIANT_BOOL, VARIANT_BOOL, IArray**) override { return E_NOTIMPL; }
};
REGISTER_CLASS(Statistics);

class Unique final : public Object<Unique, IRasterCalcUniqueValues3, IUniqueValues> {
public:
    static constexpr Guid clsid = classes::RasterCalcUniqueValues;
    static constexpr auto className = "Unique";
    HRESULT AddFromPixelBlock(IPixelBlock* block, double interval, IUniqueValues* values) override {
        // An interval of 0 is what the filter is expected to pass, together with the target for
        // the values.
        EXPECT_TRUE(interval == 0 && values);
        counted.push_back(pixelsOf(block));
        return S_OK;
    }
    HRESULT AddFromTable(ICursor*, int32_t, int32_t, IUniqueValues*) override { return E_NOTIMPL; }
    HRESULT AddFromRaster(IRaster*, int32_t, IUniqueValues*) override { return E_NOTIMPL; }
    HRESULT AddFromRasterEx(IRaster*, int32_t, double, IUniqueValues*) override { return E_NOTIMPL; }
    HRESULT get_MaxUniqueValueCount(int32_t*) override { return E_NOTIMPL; }
    HRESULT put_MaxUniqueValueCount(int32_t) override { return E_NOTIMPL; }
    HRESULT putref_BlockSize(IPnt*) override { return E_NOTIMPL; }
    HRESULT get_BlockSize(IPnt**) override { return E_NOTIMPL; }
    HRESULT FindValue(int32_t, int32_t*) override { return E_NOTIMPL; }
    HRESULT AddValue(int32_t, int32_t, int32_t*) override { return E_NOTIMPL; }
    HRESULT RemoveValue(int32_t) override { return E_NOTIMPL; }
    HRESULT RemoveAll() override { return E_NOTIMPL; }
    HRESULT get_UniqueValue(int32_t, VARIANT*) override { return E_NOTIMPL; }
    HRESULT get_ValueCount(int32_t, int32_t*) override { return E_NOTIMPL; }
    HRESULT get_UniqueCount(int32_t*) override { return E_NOTIMPL; }
};
REGISTER_CLASS(Unique);
REGISTER_CLASS(StatsHistogramFilter);

TEST(StatsHistogramFilter, HandsBlocksOnAsTheyCome) {
    const auto filter = create<IStatsHistogramFilter>(classes::StatsHistogramFilter);
    // The phase is the angle of the complex number: 2i gives a quarter turn, pi/2, -1 gives pi,
    // and 5 gives 0. The second pixel is NoData in both rows.
    const Pixels row = {complex(0, 2), complex(-1, 0, false), complex(5, 0)},
                 phases = {std::atan(1.0) * 2, no(std::atan(1.0) * 4), 0};
    // Without targets neither calculator may be called.
    EXPECT_EQ(filtered(filter, PT_CF64, row), row);
    EXPECT_TRUE(measured.empty() && counted.empty());

    const Ref<IPropertySet> options = newPropertySet();
    check(filter->putref_StatsHistograms(newArray().get()));
    check(filter->putref_UniqueValues(make<Unique>().get()));
    check(filter->putref_Properties(options.get()));
    EXPECT_EQ(filtered(filter, PT_CF64, row), row);
    // Text that is no truth value has to count as if the option weren't set.
    setProperty(options.get(), "ComplexToPhase", "perhaps");
    EXPECT_EQ(filtered(filter, PT_CF64, row), row);
    // The option is changed after the filter has got the property set, and has to work for the
    // next block all the same.
    setProperty(options.get(), "ComplexToPhase", true);
    EXPECT_EQ(filtered(filter, PT_CF64, row), row);
    EXPECT_EQ(filtered(filter, PT_U8, {1, no(2)}), (Pixels{1, no(2)}));
    // Only the third block, sent with the option on, is measured as phases. The U8 block after it
    // has no phase and comes as it is.
    EXPECT_EQ(measured, (std::vector<Pixels>{row, row, phases, {1, no(2)}}));
    // Unique values are counted from the complex numbers even with the option on.
    EXPECT_EQ(counted, (std::vector<Pixels>{row, row, row, {1, no(2)}}));

    // The filter has to pass the calculator's error on, with the pixel still in place.
    outcome = E_OUTOFMEMORY;
    EXPECT_EQ(filtered(filter, PT_U8, {3}, E_OUTOFMEMORY), Pixels{3});
}

}  // namespace
}  // namespace vexa

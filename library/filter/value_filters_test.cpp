// Filters that work on single values.
#include "filter/test_block.h"
#include "filter/value_map.h"

#include "platform/core/containers.h"
#include "platform/core/test_persisted.h"

#include <vexa/pixel_filters.h>

#include <limits>

namespace vexa {
namespace {

constexpr double nan = std::numeric_limits<double>::quiet_NaN(), infinity = std::numeric_limits<double>::infinity();

TEST(LutFilter, MapsWholeNumbersAndDropsTheRest) {
    const auto lut = create<ILutFilter>(classes::LutFilter);
    // Without a table the filter answers S_FALSE and leaves the block alone.
    EXPECT_EQ(filtered(lut, PT_U8, {1, no(2)}, S_FALSE), (Pixels{1, no(2)}));
    EXPECT_EQ(lut->put_Size(-1), E_INVALIDARG);
    // The table now covers 10, 11 and 12. Entry 11 is never set, so it stands for a value without
    // a result.
    check(lut->put_Offset(10));
    check(lut->put_Size(3));
    check(lut->put_Value(10, 100));
    check(lut->put_Value(12, 300));
    int32_t value = 0;
    EXPECT_EQ(lut->get_Value(11, &value), S_FALSE);
    // An unset entry reads as this bit pattern, which is negative as int32_t; hence the cast.
    EXPECT_EQ(value, static_cast<int32_t>(0x80808080));
    EXPECT_EQ(lut->get_Value(13, &value), E_INVALIDARG);
    const Pixels before = {9, 10, 11, 12, 13, no(12)};
    // Values outside the table and the unset 11 become NoData but keep their numbers. 300 doesn't
    // fit into 8 bits and wraps to 300 - 256 = 44. The NoData pixel is mapped as well, yet stays
    // NoData.
    EXPECT_EQ(filtered(lut, PT_U8, before), (Pixels{no(9), 100, no(11), 44, no(13), no(44)}));
    for (const rstPixelType type : {PT_U16, PT_S16, PT_U32, PT_S32, PT_F32, PT_F64})
        EXPECT_EQ(filtered(lut, type, before), (Pixels{no(9), 100, no(11), 300, no(13), no(300)})) << type;
    EXPECT_EQ(filtered(lut, PT_CF32, {complex(10, 1)}), Pixels{complex(10, 1)});
    // Fractions are cut off before the lookup: 10.9 finds entry 10, while 9.9 becomes 9 and misses
    // the table. Values that no integer can represent are dropped too.
    EXPECT_EQ(filtered(lut, PT_F64, {10.9, 9.9, nan, infinity, -1e300}),
              (Pixels{100, no(9.9), no(nan), no(infinity), no(-1e300)}));

    check(lut->put_Offset(-1));  // the entries are shifted with it
    // The table now covers -1, 0 and 1, with 0 unset. The results of the old entries 10 and 12
    // belong to -1 and 1.
    EXPECT_EQ(filtered(lut, PT_S8, {-1, 1, 127}), (Pixels{100, 44, no(127)}));
    // Unsigned pixels are looked up by their bits as signed numbers: 0xFFFFFFFF finds the entry of
    // -1.
    EXPECT_EQ(filtered(lut, PT_U32, {0xFFFFFFFF, 0x80000000, 1}), (Pixels{100, no(0x80000000), 300}));
    checkPersisted(lut);
}

TEST(MapValues, LooksUpLargePlanesAsItComputesSmallOnes) {
    // Large enough for 16-bit lookup tables, with mask words that are full, empty and mixed.
    const int32_t width = 300, height = 250;
    for (const rstPixelType type : {PT_U8, PT_S8, PT_U16, PT_S16}) {
        for (const Which which : {Which::valid, Which::all}) {
            const Ref<IPixelBlock> block = newPixelBlock({2, width, height, type});
            visitPlane(planeOf(block.get(), 0), [&](auto view) {
                using T = typename decltype(view)::Value;
                // Drops multiples of 3 and shifts the rest by 5 with wrapping: in PT_U8, 253 + 5
                // becomes 2.
                const auto map = [](T value, bool& valid) {
                    valid = static_cast<int>(value) % 3 != 0;
                    return static_cast<T>(value + 5);
                };
                for (size_t i = 0; i < view.size(); ++i) {
                    // As 7919 is odd, the first 65536 products differ in their low 16 bits. The
                    // 75000 pixels thus contain each 16-bit value at least once.
                    view.pixels[i] = static_cast<T>(i * 7919);
                    view.mask.put(i, i < 10000 || i % 11 > 3);
                }
                // mapValues overwrites its input, so plane 1 keeps the original pixels and mask to
                // compute the expected results from.
                const auto other = planeOf(block.get(), 1).as<T>();
                std::copy(view.pixels, view.pixels + view.size(), other.pixels);
                std::memcpy(other.mask.data(), view.mask.data(), BitMask::bytesFor(view.size()));
                mapValues(view, which, map);
                for (size_t i = 0; i < view.size(); ++i) {
                    bool valid = true;
                    const bool was = other.mask.isValid(i);
                    // With Which::valid, NoData pixels must keep their numbers; with Which::all
                    // they are mapped too. In both cases the map can only make pixels invalid: one
                    // that was NoData stays so.
                    const T expected = which == Which::all || was ? map(other.pixels[i], valid) : other.pixels[i];
                    // ASSERT ends the lambda at the first difference, instead of reporting
                    // thousands of pixels. The loops over types and modes go on.
                    ASSERT_EQ(view.pixels[i], expected);
                    ASSERT_EQ(view.mask.isValid(i), was && valid);
                }
            });
        }
    }
}

TEST(NoDataFilter, GivesEveryPixelAValue) {
    const auto filter = create<INoDataFilter>(classes::NoDataFilter);
    const auto modes = filter.query<INoDataFilter2>();
    const Pixels row = {5, no(6), 7};
    for (const rstPixelType type : realTypes) {
        check(modes->put_OutputMode(FillNoData));
        // The pixel is filled with 0, because no NoData value has been set yet. The expected
        // pixels are all valid, also in the two flag modes.
        EXPECT_EQ(filtered(filter, type, row), (Pixels{5, 0, 7}));
        check(modes->put_OutputMode(FlagNoData));
        EXPECT_EQ(filtered(filter, type, row), (Pixels{0, 1, 0}));
        check(modes->put_OutputMode(FlagValid));
        EXPECT_EQ(filtered(filter, type, row), (Pixels{1, 0, 1}));
    }
    EXPECT_EQ(modes->put_OutputMode(3), E_INVALIDARG);
    EXPECT_EQ(filtered(filter, PT_CS16, {complex(1, 2, false)}), Pixels{complex(1, 2, false)});

    // The loop above ended with FlagValid, which would hide the fill value.
    check(modes->put_OutputMode(FillNoData));
    // Fill values are converted to the pixel type: fractions are cut towards zero, integers wrap
    // (300 - 256 = 44), NaN becomes 0 in integers, and a number too large for a float becomes
    // infinity.
    const struct {
        double value;
        rstPixelType type;
        double result;
    } cases[] = {{2.9, PT_S16, 2},         {-2.9, PT_S16, -2},       {300, PT_U8, 44},   {-1, PT_U8, 255},
                 {-1, PT_U32, 4294967295}, {1e40, PT_F32, infinity}, {nan, PT_F64, nan}, {nan, PT_S32, 0}};
    for (const auto& [value, type, result] : cases) {
        check(filter->put_NoDataValue(value));
        EXPECT_EQ(filtered(filter, type, {no(1)}), Pixels{result}) << value;
    }
}

TEST(StretchFilter, FollowsTheCurveOfEachBand) {
    const auto filter = create<IVEXARasterStretchFilter>(classes::VEXARasterStretchFilter);
    double value = 100;
    EXPECT_EQ(filter->StretchValue(&value), E_UNEXPECTED);
    EXPECT_EQ(filtered(filter, PT_U8, {100}, E_UNEXPECTED), Pixels{100});
    check(filter->SetParameters(100, 2));
    // The results fit 255 / (1 + (100 / x)^2), rounded: 50 gives 255 / 5 = 51, 200 gives 255 /
    // 1.25 = 204, and the centre 100 gives 127.5, thus 128.
    const Pixels row = {100, 50, 200, 255, 25, 1, 0, no(100)};
    for (const rstPixelType type : {PT_U8, PT_U16, PT_S16, PT_U32, PT_S32, PT_F32, PT_F64})
        EXPECT_EQ(filtered(filter, type, row), (Pixels{128, 51, 204, 221, 15, 0, 0, no(100)})) << type;
    for (const rstPixelType type : {PT_S8, PT_CF32}) EXPECT_EQ(filtered(filter, type, {100}, E_NOTIMPL), Pixels{100});
    check(filter->SetRange(10, 255));
    check(filter->StretchValue(&value));
    // `value` was still 100, the centre, so the result is half the width of the range: (255 - 10)
    // / 2 = 122.5, rounded to 123.
    EXPECT_EQ(value, 123);

    // Three centres but only two exponents: that is enough for two bands, but the block with three
    // is refused below. Band 1 has centre 200 and exponent 1, so its pixel 200 gives 122.5 again,
    // rounded to 123.
    const double centres[] = {100, 200, 300}, exponents[] = {2, 1};
    check(filter->SetBandParameters(newDoubleArray(centres).get(), newDoubleArray(exponents).get()));
    const Ref<IPixelBlock> block = newBlock(PT_U8, 1, {{100}, {200}}),
                           large = newBlock(PT_U8, 1, {{100}, {200}, {200}});
    EXPECT_EQ(filter.query<IPixelFilter>()->Filter(block.get()), S_OK);
    EXPECT_EQ(pixelsOf(block.get(), 1), Pixels{123});
    EXPECT_EQ(filter.query<IPixelFilter>()->Filter(large.get()), E_UNEXPECTED);
    checkPersisted(filter);
    EXPECT_EQ(filter->SetBandParameters(newDoubleArray().get(), newDoubleArray(exponents).get()), E_INVALIDARG);
    checkPersisted(filter);
}

TEST(RemapFilter, GivesTheFirstClassThatHoldsAValue) {
    const auto filter = create<IRemapFilter>(classes::RemapFilter);
    check(filter->put_KeepUnmatched(VARIANT_FALSE));
    // With no classes the block stays as it is, even though unmatched values are to be dropped.
    EXPECT_EQ(filtered(filter, PT_U8, {1}, S_FALSE), Pixels{1});
    check(filter->put_KeepUnmatched(VARIANT_TRUE));
    // The order matters where ranges overlap: 7 is in the first, second and last class and gets 1.
    // The last class catches what the others leave of 0 to 100.
    check(filter->AddClass(0, 10, 1));
    check(filter->AddClass(5, 20, 2.7));
    check(filter->AddClass(30, 30, 300));
    check(filter->AddNoDataClass(40, 40));
    check(filter->AddClass(0, 100, 4));
    EXPECT_EQ(filter->AddClass(3, 2, 1), E_INVALIDARG);
    int32_t count = 0;
    check(filter->get_ClassCount(&count));
    EXPECT_EQ(count, 5);

    const Pixels row = {0, 7, 10, 19, 20, 30, 31, 40, no(7), 100};
    for (const rstPixelType type : {PT_U8, PT_U16, PT_S16, PT_U32, PT_S32, PT_F64}) {
        // Integer types cut 2.7 to 2. 300 is clamped to 255 in PT_U8, unlike in LutFilter, where
        // it wraps to 44.
        const double two = type == PT_F64 ? 2.7 : 2, most = type == PT_U8 ? 255 : 300;
        // 10 and 20 are already outside the ranges that end there, so they get 2.7 and 4. 100 is
        // in no class and is kept.
        EXPECT_EQ(filtered(filter, type, row), (Pixels{1, 1, two, two, 4, most, 4, no(40), no(7), 100})) << type;
    }
    // -0.0 equals 0 and so lies in the first range. NaN and infinity match nothing and are kept as
    // valid pixels.
    EXPECT_EQ(filtered(filter, PT_F64, {9.999, nan, -0.0, infinity}), (Pixels{1, nan, 1, infinity}));
    // VARIANT_TRUE is -1, so this 1 switches keeping off, and the unmatched NaN and 100 become
    // NoData.
    check(filter->put_KeepUnmatched(1));  // only VARIANT_TRUE counts as true
    EXPECT_EQ(filtered(filter, PT_F64, {9, nan, 100}), (Pixels{1, no(nan), no(100)}));

    check(filter->ClearClasses());
    // No number is greater than infinity, so a range that starts there can't have an end above it.
    // ValueClasses leaves out the end in this case.
    check(filter->AddNoDataClass(infinity, infinity));
    check(filter->AddClass(-infinity, nan, 5));  // without an end, the range is its beginning only
    // Keeping was switched off above; without this, the unmatched 0 would become NoData.
    check(filter->put_KeepUnmatched(VARIANT_TRUE));
    EXPECT_EQ(filtered(filter, PT_F32, {infinity, -infinity, 0}), (Pixels{no(infinity), 5, 0}));
}

TEST(RemapFilter, ChoosesComplexPixelsByAmplitudeOrPhase) {
    const auto filter = create<IRemapFilter>(classes::RemapFilter);
    // The range [0, 2) tells the two measures apart. 3+4i has amplitude 5, outside, but phase
    // 0.93, inside. 1+1i is inside by both (1.41 and 0.79), and -3 is outside by both (3 and
    // 3.14).
    check(filter->AddNoDataClass(0, 2));
    const Pixels row = {complex(1, 1), complex(3, 4), complex(0, 0, false), complex(-3, 0)};
    for (const rstPixelType type : {PT_CF32, PT_CF64, PT_CS16, PT_CS32}) {
        // Removes the options that the previous type left behind, so that amplitudes are tested
        // first again.
        check(filter.query<IRemapFilterImpl>()->putref_Properties(nullptr));
        EXPECT_EQ(filtered(filter, type, row),
                  (Pixels{complex(1, 1, false), complex(3, 4), complex(0, 0, false), complex(-3, 0)}));
        const Ref<IPropertySet> options = newPropertySet();
        setProperty(options.get(), "ComplexToPhase", true);
        check(filter.query<IRemapFilterImpl>()->putref_Properties(options.get()));
        EXPECT_EQ(filtered(filter, type, row),
                  (Pixels{complex(1, 1, false), complex(3, 4, false), complex(0, 0, false), complex(-3, 0)}));
    }
}

}  // namespace
}  // namespace vexa

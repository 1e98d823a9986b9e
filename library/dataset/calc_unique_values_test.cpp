// Unique values of rasters in files. Those of blocks and tables are tested beside the calculator.
#include <vexa/statistics.h>

#include "dataset/test_ramps.h"
#include "statistics/unique_values.h"

#include <map>

namespace vexa {
namespace {

using RasterUniqueValuesTest = RampFolder;

// Counts of values from `AddFromRaster` are compared with counts made pixel by pixel, for three
// pixel types and for two block sizes. The limit of values is tried at exactly the number there is
// and at one less, which must fail.
TEST_F(RasterUniqueValuesTest, AreThoseOfOneBandWhateverTheBlocks) {
    const auto calculator = create<IRasterCalcUniqueValues3>(classes::RasterCalcUniqueValues);
    for (const rstPixelType type : {PT_U16, PT_S32, PT_F32}) {
        SCOPED_TRACE(type);
        const bool wide = type != PT_U16;  // the second band has values beyond the range of the first
        const int32_t band = wide ? 1 : 0;
        std::map<double, double> expected;
        // The pixel at (5, 0) must not be counted.
        for (int32_t y = 0; y < rows; ++y)
            for (int32_t x = 0; x < columns; ++x)
                if (x != 5 || y != 0) ++expected[valueAt(x, y, band)];
        const Ref<IRaster> raster = full(make(("t" + std::to_string(type) + ".tif").c_str(), wide ? 2 : 1, type));
        // The null size leaves the choice of blocks to the calculator.
        for (const Ref<IPnt>& size : {Ref<IPnt>(), newPnt(16, 7)}) {
            const auto set = create<IUniqueValues>(classes::UniqueValues);
            check(calculator->putref_BlockSize(size.get()));
            check(calculator->put_MaxUniqueValueCount(static_cast<int32_t>(expected.size())));
            ASSERT_EQ(calculator->AddFromRaster(raster.get(), band, set.get()), S_OK);
            std::map<double, double> found;
            for (const auto& [value, count] : valueCountsOf(set.get())->entries()) {
                // Integers come as VT_I4 even from unsigned 16-bit pixels.
                EXPECT_EQ(value.type(), type == PT_F32 ? VT_R8 : VT_I4);
                found[value.as<double>()] = count;
            }
            EXPECT_EQ(found, expected);

            check(set->RemoveAll());
            check(calculator->put_MaxUniqueValueCount(static_cast<int32_t>(expected.size()) - 1));
            EXPECT_EQ(calculator->AddFromRaster(raster.get(), band, set.get()), E_TOO_MANY_VALUES);
        }
        // Band 2 is refused in the raster of two bands. With a single band the index is no error,
        // and the limit left by the loop, one too low, is met instead.
        EXPECT_EQ(calculator->AddFromRaster(raster.get(), 2, create<IUniqueValues>(classes::UniqueValues).get()),
                  wide ? E_INVALIDARG : E_TOO_MANY_VALUES);
    }
    EXPECT_EQ(calculator->AddFromRaster(nullptr, 0, create<IUniqueValues>(classes::UniqueValues).get()), E_INVALIDARG);
}

}  // namespace
}  // namespace vexa

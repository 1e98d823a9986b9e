/*
 * Runs a ColormapFilter against real colour maps: Init matches the source colours with the target
 * map, and the results are read back twice, as mapped pixels and as the target's lists. Since Init
 * adds missing colours to the target itself, the order of calls counts: in each case the second
 * Init works on the map that the first one has extended.
 */
#include <vexa/colormap.h>

#include "filter/test_block.h"
#include "platform/com/variant.h"
#include "statistics/color_table.h"

namespace vexa {
namespace {

// The distances decide the expected codes. In every channel pale is 5 away from white, less than
// the 20 asked for in the first round, while red is 255 away from both black and white.
constexpr int32_t black = packedColor(0, 0, 0), white = packedColor(255, 255, 255), pale = packedColor(250, 250, 250),
                  red = packedColor(255, 0, 0);

Ref<IRasterColormap3> colormap(const std::vector<int32_t>& colors, const std::vector<int32_t>& values = {}) {
    const auto made = create<IRasterColormap3>(classes::RasterColormap);
    if (!values.empty()) check(made->put_Values(Variant(values)));
    if (!colors.empty()) check(made->put_Colors(Variant(colors)));
    return made;
}
std::vector<int32_t> listOf(const Ref<IRasterColormap3>& colormap, HRESULT (IRasterColormap3::*get)(VARIANT*)) {
    Variant list;
    check((colormap.get()->*get)(list.out()));
    return list.list<int32_t>();
}

TEST(ColormapFilter, GivesPixelsTheCodesOfTheOtherColours) {
    struct Case {
        std::vector<int32_t> target, targetValues;
        // The limit for new values, passed as valueCount. A number below 1 means 65536.
        int32_t most;
        Pixels codes;  // the results for the values 0, 1 and 2, which are black, nearly white and red
        std::vector<int32_t> colors, values;
    };
    const Case cases[] = {
        // Colours farthest from the present ones are added first.
        {{black, white}, {}, 256, {0, 3, 2}, {black, white, red, pale}, {0, 1, 2, 3}},
        {{black, white}, {}, 2, {0, 1, 0}, {black, white}, {0, 1}},
        {{}, {}, 256, {0, 1, 2}, {black, pale, red}, {0, 1, 2}},
        // Padded with black, as in files.
        {{white, black, black, black}, {}, 4, {1, 3, 2}, {white, black, red, pale}, {0, 1, 2, 3}},
        // Present colours keep their values.
        {{white, red}, {7, 300}, 0, {301, 302, 300}, {white, red, black, pale}, {7, 300, 301, 302}},
    };
    for (const Case& one : cases) {
        const auto filter = create<IColormapFilter>(classes::ColormapFilter);
        const auto target = colormap(one.target, one.targetValues);
        // Before Init there is no table, so the filter answers S_FALSE and leaves the pixel as it
        // is.
        EXPECT_EQ(filtered(filter, PT_U16, {1}, S_FALSE), Pixels{1});
        ASSERT_EQ(filter->Init(target.get(), colormap({black, pale, red}).get(), one.most), S_OK);
        // In the second case there is no room, so each colour takes the nearest one. Red is
        // equally far from black and white, and the first of them wins, which gives 0.
        EXPECT_EQ(filtered(filter, PT_U16, {0, 1, 2}), one.codes);
        EXPECT_EQ(listOf(target, &IRasterColormap3::get_Colors), one.colors);
        EXPECT_EQ(listOf(target, &IRasterColormap3::get_Values), one.values);

        // A new source replaces the earlier one. Values that it lacks become NoData.
        ASSERT_EQ(filter->Init(target.get(), colormap({red, black}, {-2, 1000}).get(), one.most), S_OK);
        // The table spans -2 to 1000, but only its two ends were set. A signed type is needed for
        // the pixel -2.
        EXPECT_EQ(filtered(filter, PT_S16, {-2, 1000, 0, 2}), (Pixels{one.codes[2], one.codes[0], no(0), no(2)}));
    }
}

TEST(ColormapFilter, SaysWhenCodesHaveNoRoom) {
    const auto filter = create<IColormapFilter>(classes::ColormapFilter);
    const auto target = colormap({white}, {299});
    EXPECT_EQ(filter->Init(target.get(), nullptr, 256), E_INVALIDARG);
    // The span of 2^30 + 1 values exceeds 65536. Init fails before it matches colours, so the
    // target still holds just white at 299.
    EXPECT_EQ(filter->Init(target.get(), colormap({red, black}, {0, 1 << 30}).get(), 0), E_INVALIDARG);
    // Red is 255 away from white and is added with the next value after 299.
    ASSERT_EQ(filter->Init(target.get(), colormap({red}).get(), 0), S_OK);
    // The value 300 doesn't fit into the pixel type.
    EXPECT_EQ(filtered(filter, PT_U8, {0}, E_INVALID_PIXEL_TYPE), Pixels{0});
}

}  // namespace
}  // namespace vexa

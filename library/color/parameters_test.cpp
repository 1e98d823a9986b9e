/*
 * Sends a set of parameters through its stored forms and compares what arrives, above all the
 * table of levels, which is streamed without its dimensions.
 */
#include <vexa/color_correction.h>

#include "platform/core/test_persisted.h"

#include <cstring>

namespace vexa {

TEST(ColorCorrectionParameters, TravelWithTheirTables) {
    const auto sent = create<IColorCorrectionParameters>(classes::ColorCorrectionParameters);
    const size_t empty = recordOf(sent.get()).size();
    Ref<IDoubleArray> means;
    EXPECT_EQ(sent->get_CCLocalMeans(means.out()), S_FALSE);
    check(sent->put_CCNuBands(3));
    check(sent->put_CCClrNuColors(256));
    // Stretch is still 3, so bands and colors only change the values of fields that are stored
    // anyway, and the length stays the same.
    EXPECT_EQ(recordOf(sent.get()).size(), empty) << "levels that nobody uses are stored";
    check(sent->put_CCStretchType(1));
    const SAFEARRAYBOUND bounds[] = {{256, 0}, {3, 0}};
    SafeArray table(SafeArrayCreate(VT_UI1, 2, bounds));
    for (int i = 0; i < 768; ++i) static_cast<uint8_t*>(table.get()->data)[i] = static_cast<uint8_t>(i * 7);
    const Variant levels(std::move(table));
    check(sent->put_CCClrData(levels));
    check(sent->put_CCErrorMsg(Bstr("Ümläut")));
    checkPersisted(Ref<IUnknown>(sent));

    const auto came = fromRecord(recordOf(sent.get())).query<IColorCorrectionParameters>();
    Variant found;
    check(came->get_CCClrData(found.out()));
    ASSERT_EQ(found.type(), VT_ARRAY | VT_UI1);
    // The dimensions can only come from the numbers of colors and bands.
    EXPECT_EQ(found.get().array->dimensions, 2);
    EXPECT_EQ(std::memcmp(found.get().array->data, levels.get().array->data, 768), 0);
}

}  // namespace vexa

/*
 * Tests that a band's colormap and the colour table in its file stay the same thing, with GDAL as
 * an independent reader. The tests make images of one 8-bit band in the fixture's folder, set
 * colours through the band or its dataset, and read them back from the band, a saved copy or the
 * file.
 */
#include <vexa/dataset_edit.h>
#include <vexa/colormap.h>

#include "dataset/test_ramps.h"
#include "platform/com/variant.h"

#include <gdal_priv.h>

namespace vexa {
namespace {

using BandColormap = RampFolder;

std::vector<int32_t> colorsOf(IRasterColormap* colormap) {
    Variant colors;
    if (colormap) check(colormap->get_Colors(colors.out()));
    return colors.list<int32_t>();
}

// Other programs find the colours that a band is given, and the band finds those that they write.
TEST_F(BandColormap, IsThatOfTheFile) {
    const Ref<IRasterDataset> dataset = make("a.tif", 1, PT_U8);
    Ref<IRasterBand> band;
    check(dataset.query<IRasterBandCollection>()->Item(0, band.out()));
    const auto colors = band.query<IRasterBandColormap>();
    Ref<IRasterColormap> found;
    // Starts as true, so that the expectation below fails if the call doesn't set it.
    VARIANT_BOOL has = VARIANT_TRUE;
    check(band->HasColormap(&has));
    EXPECT_FALSE(has);
    EXPECT_EQ(band->get_Colormap(found.out()), S_FALSE);

    const auto given = create<IRasterColormap4>(classes::RasterColormap);
    // Each entry is a value followed by red, green and blue, so the value 3 gets 0, 128, 255,
    // which GDAL has to find below.
    check(given->ImportFromString(Bstr("1 255 0 0;3 0 128 255")));
    ASSERT_EQ(colors->AlterColormap(given.get()), S_OK);
    check(band->HasColormap(&has));
    EXPECT_TRUE(has);
    {
        const std::unique_ptr<GDALDataset> file(GDALDataset::Open(path("a.tif").c_str()));
        const GDALColorTable* table = file->GetRasterBand(1)->GetColorTable();
        ASSERT_TRUE(table);
        const GDALColorEntry& entry = *table->GetColorEntry(3);
        EXPECT_EQ(std::tuple(entry.c1, entry.c2, entry.c3), std::tuple(0, 128, 255));
    }
    check(band->get_Colormap(found.out()));
    // The value 1 was given as 255 0 0 and comes back with the lowest and the highest byte full.
    // The cast keeps these bits in a signed number.
    EXPECT_EQ(colorsOf(found.get()).at(1), static_cast<int32_t>(0xFF0000FF));
    Ref<IRasterColormap> shown;
    check(full(dataset).query<IRaster2>()->get_Colormap(shown.out()));
    EXPECT_EQ(colorsOf(shown.get()), colorsOf(found.get()));

    // No pixel of an 8-bit band can be -1, so the colormap is refused. Null, in contrast, is
    // accepted and removes the one that the band has.
    check(given->put_Values(Variant(std::vector<int32_t>{-1, 2})));
    EXPECT_EQ(colors->AlterColormap(given.get()), E_INVALIDARG);
    EXPECT_EQ(colors->AlterColormap(nullptr), S_OK);
    EXPECT_EQ(band->get_Colormap(found.out()), S_FALSE);
}

TEST_F(BandColormap, KeepsTheLastColorsWhenItIsSaved) {
    const Ref<IRasterDataset> dataset = make("a.img", 1, PT_U8, "IMAGINE Image");
    const auto given = create<IRasterColormap>(classes::RasterColormap);
    // The last two colours are equal on purpose: if repeated colours at the end got lost in
    // saving, only three would come back.
    check(given->put_Colors(Variant(std::vector<int32_t>{0x0000ff, 0x00ff00, 0xff0000, 0xff0000})));
    check(dataset.query<IRasterDatasetEdit2>()->AlterColormap(given.get()));
    Ref<IDataset> saved;
    check(full(dataset).query<ISaveAs>()->SaveAs(Bstr("b.img"), place.get(), Bstr("IMAGINE Image"), saved.out()));
    Ref<IRasterBand> band;
    Ref<IRasterColormap> found;
    check(saved.query<IRasterBandCollection>()->Item(0, band.out()));
    check(band->get_Colormap(found.out()));
    EXPECT_GE(colorsOf(found.get()).size(), 4u);
}

// Sets tables of growing size on the same band, so each has to replace the one before. Step 1
// gives different colours, step 0 the same colour throughout.
TEST_F(BandColormap, TakesOneColorMore) {
    Ref<IRasterBand> band;
    check(make("a.img", 1, PT_U8, "IMAGINE Image").query<IRasterBandCollection>()->Item(0, band.out()));
    for (const size_t count : {1, 2, 3, 4, 255, 256}) {
        const auto given = create<IRasterColormap>(classes::RasterColormap);
        for (const int32_t step : {1, 0}) {
            std::vector<int32_t> colors;
            for (size_t i = 0; i < count; ++i) colors.push_back(step * static_cast<int32_t>(i));
            check(given->put_Colors(Variant(colors)));
            EXPECT_EQ(band.query<IRasterBandColormap>()->AlterColormap(given.get()), S_OK) << count;
            Ref<IRasterColormap> found;
            check(band->get_Colormap(found.out()));
            // At least as many colours as were given must come back, even if all are equal. Only
            // for 256 equal ones is a single colour enough.
            EXPECT_GE(colorsOf(found.get()).size(), count == 256 && step == 0 ? 1 : count);
        }
    }
}

}  // namespace
}  // namespace vexa

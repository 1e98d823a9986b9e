// Converts rasters with colormaps to red, green and blue, and back.
#include <vexa/colormap.h>
#include <vexa/function_raster.h>
#include <vexa/pixel_filter.h>

#include "dataset/test_ramps.h"
#include "platform/com/variant.h"
#include "platform/core/json.h"
#include "platform/raster_store/raster_source.h"

namespace vexa {
namespace {

class ColormapToRgb : public RampFolder {
protected:
    const Ref<IRasterColormapToRGBConversion> converter =
        create<IRasterColormapToRGBConversion>(classes::RasterColormapToRGBConverter);

    // The colour of the pixel (x, 0); -1 for bands without data.
    static std::vector<int> colorAt(const Ref<IRaster>& raster, int32_t x) {
        std::vector<int> color;
        // The block is a single pixel, so index 0 is the wanted one in each plane, whatever x was.
        const Ref<IPixelBlock> block = read(raster, x, 0, 1, 1);
        for (const Plane& plane : planesOf(block.get()))
            visitPlane(plane, [&](auto view) {
                // Planes whose values aren't plain numbers add nothing, so the result is then
                // shorter than the number of bands. A comparison with three expected values fails
                // in that case instead of passing by chance.
                if constexpr (std::is_arithmetic_v<typename decltype(view)::Value>)
                    color.push_back(view.mask.isValid(0) ? static_cast<int>(view.pixels[0]) : -1);
            });
        return color;
    }
    Ref<IRaster> opened(const Ref<IName>& name) {
        Ref<IUnknown> dataset;
        check(name->Open(dataset.out()));
        return full(dataset.query<IRasterDataset>());
    }
};

// Sends one palette raster along four ways: shown, saved as colours, turned back into codes, and
// saved from what is shown. All must give the same colours at the same pixels.
TEST_F(ColormapToRgb, ShowsWhatThePaletteSays) {
    const Ref<IRasterDataset> dataset =
        make("a.tif", 1, PT_U8);  // the first row is 0, 2, 4, ..., with NoData in the sixth cell
    Ref<IRasterBand> band;
    Ref<IRaster> shown;
    Ref<IName> name;
    check(dataset.query<IRasterBandCollection>()->Item(0, band.out()));
    // This must run before AlterColormap below, because afterwards the same call succeeds.
    EXPECT_EQ(converter->ConvertToRGB(dataset.get(), shown.out()), E_INVALIDARG);  // the raster has no colours
    EXPECT_EQ(converter->ConvertFromRGB(dataset.get(), place.get(), Bstr("b.tif"), Bstr("TIFF"), name.out()),
              E_INVALIDARG);  // one band

    const auto colormap = create<IRasterColormap4>(classes::RasterColormap);
    std::string text;
    // Value v gets the colour (v, 255 - v, 7), so a mistaken code or swapped bands show at once.
    // Pixel 50 holds 100 and must come out as 100, 155, 7.
    for (int value = 0; value < 256; ++value)
        text += std::to_string(value) + " " + std::to_string(value) + " " + std::to_string(255 - value) + " 7;";
    check(colormap->ImportFromString(Bstr(text)));
    check(band.query<IRasterBandColormap>()->AlterColormap(colormap.get()));

    ASSERT_EQ(converter->ConvertToRGB(dataset.get(), shown.out()), S_OK);
    ASSERT_EQ(converter->ConvertToRGBDataset(dataset.get(), place.get(), Bstr("rgb.tif"), Bstr("TIFF"), name.out()),
              S_OK);
    // Opened here because ConvertFromRGB puts its own result into the same name two lines below.
    const Ref<IRaster> saved = opened(name);
    Ref<IRaster> back;
    ASSERT_EQ(converter->ConvertFromRGB(saved.get(), place.get(), Bstr("back.tif"), Bstr("TIFF"), name.out()), S_OK);
    // The codes in back.tif needn't be those of a.tif, as the palette is made anew from the
    // colours. That is why the comparison is made after turning them into colours again.
    ASSERT_EQ(converter->ConvertToRGB(open("back.tif").get(), back.out()), S_OK);
    Ref<IDataset> made;
    check(shown.query<ISaveAs>()->SaveAs(Bstr("shown.tif"), place.get(), Bstr("TIFF"), made.out()));
    for (int i = 0; i < 3; ++i)  // other programs would show a picture without red, green and blue in grey
        EXPECT_EQ(RasterSource::open(path("shown.tif"))->info()->bands.at(static_cast<size_t>(i)).colorRole, 3 + i);
    for (const Ref<IRaster>& raster : {shown, saved, back, full(open("shown.tif"))}) {
        EXPECT_EQ(colorAt(raster, 0), (std::vector<int>{0, 255, 7}));
        EXPECT_EQ(colorAt(raster, 50), (std::vector<int>{100, 155, 7}));
        // Pixel 5 would hold 10 and has a colour in the palette, but it is NoData. It must stay
        // without data in all three bands on each way.
        EXPECT_EQ(colorAt(raster, 5), (std::vector<int>{-1, -1, -1}));
    }
}

TEST_F(ColormapToRgb, SavesTheColoursThatAHostHasGivenTheRaster) {
    const Ref<IRaster> raster = full(make("a.tif", 1, PT_U8));
    const auto colormap = create<IRasterColormap4>(classes::RasterColormap);
    check(colormap->ImportFromString(Bstr("0 9 8 7;100 1 2 3")));
    // The colormap is set on the raster object and not on the band of the file, so a converter
    // that asks the file alone would find no colours.
    check(raster.query<IRaster2>()->putref_Colormap(colormap.get()));
    const auto chain = create<IFunctionRasterDataset>(classes::FunctionRasterDataset),
               again = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
    Ref<IFunctionTemplate> all;
    check(chain->Init(create<IRasterFunction>(classes::ColormapToRGBFunction).get(), raster.get()));
    check(chain->get_Template(all.out()));
    // Nothing but the JSON text reaches the second chain, since its raster argument is null.
    // Getting 9, 8, 7 from it shows that the text carries both the raster and the colours that the
    // host set.
    check(again->Init(fromJson(toJson(all.get())).get(), nullptr));
    EXPECT_EQ(colorAt(full(again.query<IRasterDataset>()), 0), (std::vector<int>{9, 8, 7}));
    Ref<IName> name;
    ASSERT_EQ(converter->ConvertToRGBDataset(raster.get(), place.get(), Bstr("rgb.tif"), Bstr("TIFF"), name.out()),
              S_OK);
    EXPECT_EQ(colorAt(opened(name), 0), (std::vector<int>{9, 8, 7}));
    EXPECT_EQ(colorAt(opened(name), 50), (std::vector<int>{1, 2, 3}));
}

TEST_F(ColormapToRgb, ShowsEveryValueOf16Bits) {
    const Ref<IRasterDataset> dataset = make("a.tif", 1, PT_U16);
    const Ref<IPixelBlock> pixel = newPixelBlock({1, 1, 1, PT_U16});
    // 256 is the first value that doesn't fit into a byte. Cut to 8 bits it would be 0, which has
    // no entry in the colormap below, so the expected 9, 8, 7 can't appear by accident.
    planeOf(pixel.get(), 0).as<uint16_t>().pixels[0] = 256;
    Ref<IRasterBand> band;
    Ref<IRaster> shown;
    check(dataset.query<IRasterBandCollection>()->Item(0, band.out()));
    check(band.query<IRawPixels>()->Write(newPnt(0, 0).get(), pixel.get()));
    // The conversion reads through the dataset, so the written pixel has to be flushed before it.
    check(band.query<IRawPixels>()->Flush());
    const auto colormap = create<IRasterColormap4>(classes::RasterColormap);
    check(colormap->ImportFromString(Bstr("2 1 2 3;256 9 8 7")));
    check(band.query<IRasterBandColormap>()->AlterColormap(colormap.get()));
    ASSERT_EQ(converter->ConvertToRGB(dataset.get(), shown.out()), S_OK);
    EXPECT_EQ(colorAt(shown, 0), (std::vector<int>{9, 8, 7}));
}

// The first colour of the target has the code that was NoData in the source.
TEST_F(ColormapToRgb, KeepsPixelsWhoseNewCodeWasNoData) {
    const Ref<IRasterDataset> dataset = make("a.tif", 1, PT_U8);
    Ref<IRasterBand> band;
    check(dataset.query<IRasterBandCollection>()->Item(0, band.out()));
    check(band.query<IRasterProps>()->put_NoDataValue(Variant(0)));
    const auto source = create<IRasterColormap4>(classes::RasterColormap),
               target = create<IRasterColormap4>(classes::RasterColormap);
    check(source->ImportFromString(Bstr("2 255 0 0;4 0 255 0")));
    check(target->ImportFromString(Bstr("0 0 255 0;1 255 0 0")));
    const auto filter = create<IColormapFilter>(classes::ColormapFilter);
    // The target comes first and the source second. Red is code 2 in the source and 1 in the
    // target; green goes from 4 to 0.
    check(filter->Init(target.get(), source.get(), 256));
    const Ref<IRaster> raster = full(dataset);
    Ref<IDataset> saved;
    check(raster.query<IPixelOperation>()->putref_PixelFilter(filter.query<IPixelFilter>().get()));
    // The filter changes the codes, so the raster needs the target's colormap as well, or the
    // saved codes would be shown with the wrong colours.
    check(raster.query<IRaster2>()->putref_Colormap(target.get()));
    check(raster.query<ISaveAs>()->SaveAs(Bstr("b.tif"), place.get(), Bstr("TIFF"), saved.out()));
    const Ref<IRaster> codes = full(saved.query<IRasterDataset>());
    // The row starts 0, 2, 4, 6. The 0 was NoData and stays so, 2 becomes 1, 4 becomes a valid 0,
    // and 6 has no colour in the source and ends without data. Pixels 0 and 2 differ in the saved
    // file, so 0 can't still mean NoData there.
    for (const auto& [x, code] : {std::pair(0, -1), {1, 1}, {2, 0}, {3, -1}}) EXPECT_EQ(colorAt(codes, x).at(0), code);
}

}  // namespace
}  // namespace vexa

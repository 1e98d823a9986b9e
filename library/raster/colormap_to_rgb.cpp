// Turns rasters with a colormap into red, green and blue, and back. For saving, raster functions compute the bands; for
// display, the one band is shown three times, each through a lookup table.
#include <vexa/colormap.h>
#include <vexa/function_raster.h>
#include <vexa/pixel_filters.h>

#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/com/variant.h"
#include "platform/raster_core/pixel_type.h"
#include "platform/raster_store/raster_input.h"
#include "raster/raster_band.h"

namespace vexa {
namespace {

// Wraps the input in a function raster dataset, which computes its pixels through a new instance
// of the given function class, and lets `SaveAs` write the result in the given format. The caller
// gets the full name of the saved dataset, not the open dataset. Failures leave through `check`,
// so callers run this inside `guarded`.
Ref<IName> savedWithFunction(const Guid& function, IUnknown* input, IWorkspace* workspace, BSTR name, BSTR format) {
    const auto computed = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
    check(computed->Init(create<IUnknown>(function).get(), input));
    Ref<IDataset> saved;
    Ref<IName> fullName;
    check(computed.query<ISaveAs>()->SaveAs(name, workspace, format, saved.out()));
    check(saved->get_FullName(fullName.out()));
    return fullName;
}

// The input itself if it is a raster, or a raster over all bands of a dataset.
Ref<IRaster> rasterOf(IUnknown* input) {
    if (!queryAs<IGeoDataset>(input)) fail(E_INVALIDARG, "A dataset or a raster is needed.");
    return rasterBehind(Variant(Ref(input)));
}

// The methods that save return the name of a new dataset. `ConvertToRGB` saves nothing and returns
// a raster that looks its colours up while it is read.
class RasterColormapToRGBConverter final : public Object<RasterColormapToRGBConverter, IRasterColormapToRGBConversion> {
public:
    static constexpr Guid clsid = classes::RasterColormapToRGBConverter;
    static constexpr auto className = "RasterColormapToRGBConverter";

    HRESULT ConvertFromRGB(IUnknown* input, IWorkspace* workspace, BSTR name, BSTR format, IName** saved) override {
        return guarded(saved, [&] {
            const Ref<IRaster> raster = rasterOf(input);
            int32_t bands = 0;
            check(raster.query<IRasterBandCollection>()->get_Count(&bands));
            // The count is the only test: three bands in another order pass, too.
            if (bands != 3) fail(E_INVALIDARG, "The raster doesn't have the three bands red, green and blue.");
            return give(saved,
                        savedWithFunction(classes::RGBToColormapFunction, raster.get(), workspace, name, format));
        });
    }
    HRESULT ConvertFromRGBEx(IUnknown* input, IWorkspace* workspace, BSTR name, BSTR format, IName** saved) override {
        return ConvertFromRGB(input, workspace, name, format, saved);
    }
    HRESULT ConvertToRGBDataset(IUnknown* input, IWorkspace* workspace, BSTR name, BSTR format,
                                IName** saved) override {
        // The answer is emptied before the input is tested, so that a null input also leaves it
        // null.
        if (!saved) return E_POINTER;
        *saved = nullptr;
        if (!input) return E_INVALIDARG;
        return guarded([&] {
            return give(saved, savedWithFunction(classes::ColormapToRGBFunction, input, workspace, name, format));
        });
    }

    // Shows the first band three times and gives each copy its own lookup table. If entry 5 of the
    // colormap is red 200, green 10 and blue 30, a cell with the value 5 reads as 200, 10 and 30
    // in the three bands.
    HRESULT ConvertToRGB(IRasterDataset* dataset, IRaster** raster) override {
        return guarded(raster, [&] {
            const auto whole = queryAs<IRasterDataset2>(dataset);
            if (!whole) fail(E_INVALIDARG, "A dataset is needed.");
            Ref<IRaster> colorRaster;
            Ref<IRasterBand> band;
            Ref<IRasterColormap> colormap;
            check(whole->CreateFullRaster(colorRaster.out()));
            const auto bands = colorRaster.query<IRasterBandCollection>();
            check(bands->Item(0, band.out()));
            check(band->get_Colormap(colormap.out()));
            if (!colormap) fail(E_INVALIDARG, "The raster has no colour map.");

            const Colors colors = colorsOf(colormap.get());
            const auto filters = create<IPixelFilterCollection>(classes::MultibandFilter);
            // The order of the parts decides which band shows which colour, as the tables are
            // added in the order of the bands.
            for (const auto part : {&ColorEntry::red, &ColorEntry::green, &ColorEntry::blue}) {
                const auto table = create<ILutFilter>(classes::LutFilter);
                check(table->put_Size(static_cast<int32_t>(colors.size())));
                // The pixel value is the index into the table, so entry n must hold the colour of
                // value n.
                for (size_t value = 0; value < colors.size(); ++value)
                    check(table->put_Value(static_cast<int32_t>(value), colors[value].*part));
                check(filters->Add(table.query<IPixelFilter>().get()));
            }
            // `band` still holds the first band after the raster has dropped all of its own.
            check(bands->Clear());
            for (int i = 0; i < 3; ++i) check(bands->AppendBand(band.get()));
            const auto properties = colorRaster.query<IRasterProps>();
            rstPixelType type = PT_U8;
            // The type is read before it may be widened below, as the NoData value depends on the
            // stored values. For PT_U16 it becomes 65535 + 1 = 65536. For PT_S8 the maximum plus
            // one would be 128, which a colour can have, hence the fixed 256.
            check(properties->get_PixelType(&type));
            // A NoData value that is neither a pixel value nor a colour.
            check(properties->put_NoDataValue(type <= PT_S8 ? Variant(int16_t{256})
                                                            : Variant(rangeOf(type).maximum + 1)));
            // Colour parts reach 255, which narrower types can't hold. Wider types stay as they
            // are.
            if (type < PT_U8) check(properties->put_PixelType(PT_U8));
            check(colorRaster.query<IPixelOperation>()->putref_PixelFilter(filters.query<IPixelFilter>().get()));
            return give(raster, colorRaster);
        });
    }
};
REGISTER_CLASS(RasterColormapToRGBConverter);

}  // namespace
}  // namespace vexa

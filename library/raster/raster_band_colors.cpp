// The colours that a file keeps for the values of a band.
#include <vexa/colormap.h>

#include "platform/com/activation.h"
#include "raster/raster_band.h"
#include "statistics/color_table.h"

namespace vexa {

HRESULT RasterBand::HasColormap(VARIANT_BOOL* has) {
    return guarded([&] { return give(has, info().hasColors); });
}

HRESULT RasterBand::get_Colormap(IRasterColormap** colormap) {
    if (!colormap) return E_POINTER;
    *colormap = nullptr;
    return guarded([&] {
        if (info().hasColors) give(colormap, newColormap(file()->colors(number())));
        return *colormap ? S_OK : S_FALSE;
    });
}

Ref<IRasterColormap> newColormap(const Colors& colors) {
    if (colors.empty()) return nullptr;
    std::vector<int32_t> packed;
    for (const auto& [red, green, blue, alpha] : colors) packed.push_back(packedColor(red, green, blue, alpha));
    auto colormap = create<IRasterColormap>(classes::RasterColormap);
    check(colormap->put_Colors(Variant(packed)));
    return colormap;
}

Colors colorsOf(IRasterColormap* colormap) {
    Colors colors;
    Variant packed;
    int32_t first = 0, last = 0;
    if (const auto byValue = queryAs<IRasterColormap3>(colormap)) {
        check(byValue->get_ColorsByValue(packed.out()));
        check(byValue->GetValueRange(&first, &last));
    } else {
        check(colormap->get_Colors(packed.out()));
    }
    if (first < 0) fail(E_INVALIDARG, "Files have no colours for values below 0.");
    for (const int32_t color : withOpacity(packed.list<int32_t>()))
        colors.push_back({channelOf(color, 0), channelOf(color, 1), channelOf(color, 2), channelOf(color, 3)});
    return colors;
}

HRESULT RasterBand::AlterColormap(IRasterColormap* colormap) {
    return guarded([&] { file()->setColors(number(), colormap ? colorsOf(colormap) : Colors()); });
}

}  // namespace vexa

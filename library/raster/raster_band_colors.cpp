// The colours that a file keeps for the values of a band.
#include <vexa/colormap.h>

#include "platform/com/activation.h"
#include "raster/raster_band.h"

#include <algorithm>

namespace vexa {

HRESULT RasterBand::HasColormap(VARIANT_BOOL* has) {
    return guarded([&] { return give(has, info().hasColors); });
}

HRESULT RasterBand::get_Colormap(IRasterColormap** colormap) {
    if (!colormap) return E_POINTER;
    *colormap = nullptr;
    return guarded([&] {
        std::vector<int32_t> packed;
        if (info().hasColors)
            for (const auto& [red, green, blue, alpha] : file()->colors(number()))
                packed.push_back(
                    static_cast<int32_t>(uint32_t{alpha} << 24 | uint32_t{blue} << 16 | uint32_t{green} << 8 | red));
        if (packed.empty()) return S_FALSE;
        const auto made = create<IRasterColormap>(classes::RasterColormap);
        check(made->put_Colors(Variant(packed)));
        return give(colormap, made);
    });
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
    for (const int32_t color : packed.list<int32_t>()) {
        const auto byte = [&](int place) { return static_cast<uint8_t>(static_cast<uint32_t>(color) >> place); };
        colors.push_back({byte(0), byte(8), byte(16), byte(24)});
    }
    // Colours that were put in by channels know nothing of opacity.
    if (std::ranges::all_of(colors, [](const ColorEntry& entry) { return entry.alpha == 0; }))
        for (ColorEntry& entry : colors) entry.alpha = 255;
    return colors;
}

HRESULT RasterBand::AlterColormap(IRasterColormap* colormap) {
    return guarded([&] { file()->setColors(number(), colormap ? colorsOf(colormap) : Colors()); });
}

}  // namespace vexa

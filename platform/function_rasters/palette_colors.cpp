#include "platform/function_rasters/palette_colors.h"

#include <vexa/colormap.h>

#include "platform/raster_core/cell_source.h"
#include "platform/raster_store/filled_windows.h"
#include "platform/raster_store/raster_input.h"

#include <gdal.h>

namespace vexa {
namespace {

class RgbOfPalette final : public DerivedSource, public PartlyFilled {
public:
    RgbOfPalette(SourceShape shape, const Pixels& source, Colors colors)
        : DerivedSource(std::move(shape), {source}), colors_(std::move(colors)) {}
    int32_t colorRole(int32_t band) const override { return GCI_RedBand + band - 1; }
    std::optional<std::vector<CellWindow>> filledWindows() const override { return filledWindowsOf(*inputs_[0]); }

private:
    // Values without a colour become invalid pixels.
    void readInside(int32_t firstBand, const CellArea& area, std::span<const Plane> planes,
                    Resampling resampling) const override {
        // A value between two codes has nothing to do with either colour, so codes are never interpolated.
        const OwnedPlane indices(planes[0].width, planes[0].height, PT_U16);
        inputs_[0]->read(1, area, indices.plane(), isInterpolating(resampling) ? Resampling::nearest : resampling);
        const auto codes = indices.plane().as<uint16_t>();
        for (size_t i = 0; i < planes.size(); ++i) {
            static constexpr uint8_t ColorEntry::*parts[] = {&ColorEntry::red, &ColorEntry::green, &ColorEntry::blue};
            const auto part = parts[static_cast<size_t>(firstBand - 1) + i];
            const auto to = planes[i].as<uint8_t>();
            for (size_t at = 0; at < to.size(); ++at) {
                const bool known = codes.mask.isValid(at) && codes.pixels[at] < colors_.size();
                to.mask.put(at, known);
                to.pixels[at] = known ? colors_[codes.pixels[at]].*part : uint8_t{0};
            }
        }
    }
    const Colors colors_;
};

}  // namespace

Colors colorsOf(const Ref<IRaster>& raster) {
    Ref<IRasterColormap> colormap;
    check(raster.query<IRaster2>()->get_Colormap(colormap.out()));
    Variant packedColors;
    int32_t first = 0, last = 0;
    if (const auto byValue = colormap.query<IRasterColormap3>()) {
        check(byValue->get_ColorsByValue(packedColors.out()));
        check(byValue->GetValueRange(&first, &last));
    }
    Colors colors;
    for (const int32_t color : packedColors.list<int32_t>()) {
        const auto part = [&](int place) { return static_cast<uint8_t>(static_cast<uint32_t>(color) >> 8 * place); };
        if (first++ >= 0) colors.push_back({part(0), part(1), part(2), part(3)});  // palettes begin with the code 0
    }
    return colors;
}

Pixels inColors(const Pixels& codes, Colors colors) {
    SourceShape shape = *codes->shape();
    shape.bands.assign(3, {PT_U8, std::nullopt});
    return std::make_shared<RgbOfPalette>(std::move(shape), codes, std::move(colors));
}

Ref<IRaster> inColors(const Ref<IRaster>& raster) {
    const SourceBands codes = pixelsOf(raster.get());
    Colors colors = codes.count == 1 ? colorsOf(raster) : Colors();
    if (colors.empty()) return raster;
    const Pixels own = codes.firstBand == 1 ? codes.source : selectBands(codes.source, {codes.firstBand});
    return rasterOver(inColors(own, std::move(colors)));
}

}  // namespace vexa

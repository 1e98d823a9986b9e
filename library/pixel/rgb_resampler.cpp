// Resamples colours: pixels of 32 bits with four channels, the highest being alpha. Interpolation uses premultiplied
// alpha, so that transparent pixels don't tint their surroundings. The blocks themselves never hold premultiplied
// colours, and only the pixels of the region change.
#include "pixel/resampler_part.h"
#include "platform/com/variant.h"
#include "platform/raster_core/owned_plane.h"

#include <algorithm>
#include <optional>

namespace vexa {
namespace {

// The types of a plane with four channels a pixel: as bytes, and premultiplied by alpha, which is exact in 16 bits.
constexpr rstPixelType channels = 4 << 8 | PT_U8, premultipliedChannels = 4 << 8 | PT_U16;

// Stores alpha times 255, so that it has the same scale as the colours: 200 at alpha 128 becomes
// 25600 beside 32640, and 25600 * 255 / 32640 gives 200 again. The largest product, 255 * 255 =
// 65025, fits in 16 bits.
void premultiply(const uint32_t* colors, size_t count, uint16_t* premultiplied) {
    vectorized([=] {
        for (size_t i = 0; i < count; ++i) {
            const uint32_t color = colors[i], opacity = color >> 24;
            premultiplied[4 * i] = static_cast<uint16_t>((color & 0xFF) * opacity);
            premultiplied[4 * i + 1] = static_cast<uint16_t>((color >> 8 & 0xFF) * opacity);
            premultiplied[4 * i + 2] = static_cast<uint16_t>((color >> 16 & 0xFF) * opacity);
            premultiplied[4 * i + 3] = static_cast<uint16_t>(opacity * 255);
        }
    });
}
// Divides by alpha. Results are clamped, as cubic convolution can overshoot.
void divideByAlpha(const uint16_t* premultiplied, size_t count, uint32_t* colors) {
    vectorized([=] {
        // The limit comes before the rounding: 255.5 is cut to 255, while a larger value would
        // spill into the next channel's bits.
        const auto channel = [](float value) { return static_cast<uint32_t>(std::min(value, 255.0f) + 0.5f); };
        for (size_t i = 0; i < count; ++i) {
            // Alpha is limited before the scale is derived from it. Where it is 0, the scale is 0
            // too, which avoids a division by zero and gives a colour of 0.
            const float opacity = std::min<float>(premultiplied[4 * i + 3], 255 * 255),
                        scale = opacity > 0 ? 255 / opacity : 0;
            colors[i] = channel(opacity / 255) << 24 | channel(premultiplied[4 * i + 2] * scale) << 16 |
                        channel(premultiplied[4 * i + 1] * scale) << 8 | channel(premultiplied[4 * i] * scale);
        }
    });
}

// Both classes below get their behaviour from here. `resample` takes one of three ways: nearest
// pixels, mixing the bytes of the colours directly, or mixing premultiplied copies of them.
template<class Self> struct ColorResampler : ResamplerPart<IRGB32PixelResampler>, ClonedByAsking<Self> {
    OBJECT_PART(ResamplerPart<IRGB32PixelResampler>, ClonedByAsking<Self>);

    ColorResampler() { method_ = ResampleBilinear; }

    HRESULT get_KernelSize(int32_t* pixels) override {
        return give(pixels, method_ == ResampleBilinear ? 2 : method_ == ResampleCubic ? 4 : 1);
    }
    HRESULT get_PrefersFinerLevel(VARIANT_BOOL* prefers) override { return give(prefers, false); }
    PROPERTY(VARIANT, FillColor, fill_);

    // Fails before any setting changes if the other object lacks the interface.
    void takeFrom(IUnknown& other) {
        const auto source = queryAs<IRGB32PixelResampler>(&other);
        if (!source) fail(E_INVALIDARG, "Only another resampler of colours can be copied.");
        takeSettings(*source);
        check(source->get_FillColor(fill_.out()));
    }

private:
    void checkSource(rstPixelType type) const override {
        if (type != PT_U32) fail(E_NOTIMPL, "The pixels aren't unsigned numbers of 32 bits, as colours are.");
    }
    void resample(IPixelBlock* sourceBlock, IPixelBlock* targetBlock, int32_t column, int32_t row,
                  SamplePlaces& places) override {
        const Plane source = planeOf(sourceBlock, 0), target = planeOf(targetBlock, 0);
        // Nothing is mixed here, so neither alpha nor the fill colour plays a part.
        if (method_ == ResampleNearest) return resampleNearest(source, {target, column, row}, places);

        // Only a VT_UI4 value counts as a fill colour; with any other type, invalid pixels are
        // left out of the mix.
        const std::optional<uint32_t> fill =
            fill_.type() == VT_UI4 ? std::optional(fill_.as<uint32_t>()) : std::nullopt;
        const auto* colors = static_cast<const uint32_t*>(source.pixels);
        const auto opaque = [](uint32_t color) { return color >> 24 == 255; };
        // With alpha 255 everywhere, premultiplying would change no result, so the cheaper way
        // serves. The scan ignores the mask: a transparent value in an invalid pixel merely leads
        // to the slower way. A missing fill colour counts as opaque.
        const bool allOpaque = std::all_of(colors, colors + source.size(), opaque) && opaque(fill.value_or(0xFF000000));
        if (linear_ == VARIANT_FALSE && !allOpaque)
            return mixPremultiplied(source, {target, column, row}, places, fill);

        // The same memory is seen as four bytes a pixel, so mixing writes straight into the target
        // block.
        const Region region{as(channels, target), column, row};
        if (!fill) return mix(as(channels, source), region, places, Gaps::nearest);
        // Filling overwrites pixels, and the source block must stay as it is.
        const OwnedPlane copy(source.width, source.height, channels);
        copyPart(as(channels, source), 0, 0, copy.plane(), 0, 0, source.width, source.height);
        fillHoles(copy.plane(), *fill);
        mix(copy.plane(), region, places, Gaps::filled);
    }

    void mixPremultiplied(const Plane& source, const Region& region, SamplePlaces& places,
                          std::optional<uint32_t> fill) const {
        // The target plane covers just the places, hence its region starts at 0, 0 and not at the
        // column and row in the block.
        const OwnedPlane sourceChannels(source.width, source.height, premultipliedChannels),
            targetChannels(places.columns(), places.rows(), premultipliedChannels);
        // The mask must be there before `fillHoles`, which finds the holes by it.
        sourceChannels.plane().mask.copy(0, source.mask, 0, source.size());
        premultiply(static_cast<const uint32_t*>(source.pixels), source.size(),
                    static_cast<uint16_t*>(sourceChannels.plane().pixels));
        // Must follow `premultiply`, which writes every pixel and would replace the fill values.
        if (fill) fillHoles(sourceChannels.plane(), *fill);
        // From here on, a valid pixel is one that `mix` has computed. The loop below relies on
        // this to leave the others in the target block alone.
        targetChannels.plane().mask.clearAll();
        mix(sourceChannels.plane(), {targetChannels.plane(), 0, 0}, places, fill ? Gaps::filled : Gaps::nearest);

        const auto mixed = targetChannels.plane().as<uint16_t>();
        std::vector<uint32_t> line(static_cast<size_t>(mixed.width));
        for (int32_t r = 0; r < mixed.height; ++r) {
            divideByAlpha(mixed.row(r), line.size(), line.data());
            // `begin` and `end` count pixels in the mixed plane, `target` in the block; the two
            // differ in width and origin.
            const size_t begin = mixed.index(0, r), end = begin + line.size(), target = region.index(0, r);
            // A run from `begin` + 3 to `begin` + 7 copies four colours from `line[3]` on. What
            // was divided for invalid pixels stays in `line`.
            mixed.mask.forEachRun(true, begin, end, [&](size_t first, size_t stop) {
                const size_t c = first - begin, count = stop - first;
                std::copy_n(&line[c], count, static_cast<uint32_t*>(region.target.pixels) + target + c);
                region.target.mask.fill(target + c, count, true);
            });
        }
    }
    // Fills invalid pixels with a colour; in a premultiplied plane the colour is multiplied by 255.
    static void fillHoles(const Plane& plane, uint32_t color) {
        // The view's value type tells the two kinds of plane apart: two bytes mean premultiplied.
        visitPlane(plane, [&](auto view) {
            using T = typename decltype(view)::Value;
            // The mask counts pixels, but `pixels` holds four values for each, lowest byte of the
            // colour first as in `premultiply`. The mask isn't changed, so filled pixels still
            // count as invalid.
            for (size_t i = view.mask.nextInvalid(0); i < view.size(); i = view.mask.nextInvalid(i + 1))
                for (size_t c = 0; c < 4; ++c)
                    view.pixels[4 * i + c] = static_cast<T>((color >> (8 * c) & 0xFF) * (sizeof(T) == 2 ? 255 : 1));
        });
    }
    void mix(const Plane& source, const Region& region, SamplePlaces& places, Gaps gaps) const {
        if (method_ == ResampleCubic) resampleCubic(source, region, places, weights_, gaps);
        else resampleBilinear(source, region, places, gaps);
    }
    // The plane is taken by value: the caller's keeps its type, while both point to the same
    // pixels.
    static Plane as(rstPixelType type, Plane plane) {
        plane.type = type;
        return plane;
    }

    Variant fill_;
    const CubicWeights weights_{-1};
};

// Differs from the second class in its identity and in hiding IPixelResampler2.
class RGB32PixelResampler final : public Object<RGB32PixelResampler, ColorResampler<RGB32PixelResampler>> {
public:
    static constexpr Guid clsid = classes::RGB32PixelResampler;
    static constexpr auto className = "RGB32PixelResampler";
    static bool hides(const Guid& id) { return id == IPixelResampler2::iid; }
};
REGISTER_CLASS(RGB32PixelResampler);

class RGB32PixelResampler2 final : public Object<RGB32PixelResampler2, ColorResampler<RGB32PixelResampler2>> {
public:
    static constexpr Guid clsid = classes::RGB32PixelResampler2;
    static constexpr auto className = "RGB32PixelResampler2";
};
REGISTER_CLASS(RGB32PixelResampler2);

}  // namespace
}  // namespace vexa

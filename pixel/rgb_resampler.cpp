// Resamples colours: pixels of 32 bits that hold four channels, the highest being the opacity. Colours are weighted by their
// opacity on the way, so that what can't be seen doesn't colour its surroundings; the blocks themselves never hold such weighted
// colours, and only the pixels of the region change.
#include "pixel/resampler_part.h"
#include "platform/com/variant.h"

#include "platform/raster_core/owned_plane.h"

#include <algorithm>

namespace vexa {
namespace {

// Four channels a pixel, as bytes; and as products of colour and opacity, which are exact in 16 bits.
constexpr rstPixelType channels = 4 << 8 | PT_U8, weightedChannels = 4 << 8 | PT_U16;

// The largest product, 255 * 255 = 65025, fits into 16 bits. Opacity is multiplied by 255 to share
// that scale: a channel of 200 at opacity 128 becomes 25600, with a weight of 32640.
void weigh(uint32_t color, uint16_t* to) {
    const uint32_t opacity = color >> 24;
    for (int i = 0; i < 3; ++i) to[i] = static_cast<uint16_t>((color >> (8 * i) & 0xFF) * opacity);
    to[3] = static_cast<uint16_t>(opacity * 255);
}
// Turns the products back, rounding to the nearest: 25600 * 255 / 32640 is 200 again, and 32640 /
// 255 is 128. Cubic mixing can overshoot, so weight and channels are held to their largest values.
// Without any weight there is no colour to recover, and dividing by it must be avoided.
uint32_t unweighed(const uint16_t* from) {
    const uint32_t weight = std::min<uint32_t>(from[3], 255 * 255);
    if (weight == 0) return 0;
    uint32_t color = (weight + 127) / 255 << 24;
    for (int i = 0; i < 3; ++i) color |= std::min<uint32_t>((from[i] * 255u + weight / 2) / weight, 255) << (8 * i);
    return color;
}

template<class Self>
struct ColorResampler : ResamplerPart<IRGB32PixelResampler>, ClonedByAsking<Self> {
    using Interfaces = Answers<ResamplerPart<IRGB32PixelResampler>, ClonedByAsking<Self>>;

    ColorResampler() { method_ = ResampleBilinear; }

    // The side of the square that the method reads, matching the taps of the kernels.
    HRESULT get_KernelSize(int32_t* pixels) override {
        return give(pixels, method_ == ResampleBilinear ? 2 : method_ == ResampleCubic ? 4 : 1);
    }
    HRESULT get_PrefersFinerLevel(VARIANT_BOOL* prefers) override { return give(prefers, false); }
    HRESULT get_FillColor(VARIANT* color) override { return VariantCopy(color, &fill_.get()); }
    // Any type of value is kept, but only a VT_UI4 serves as a fill when resampling; others act as
    // if there were none.
    HRESULT put_FillColor(VARIANT color) override {
        return guarded([&] { fill_ = Variant(color); });
    }

    // Settings are read through the interface, so the source may be another class that offers it,
    // such as the other one below.
    void takeFrom(IUnknown& other) {
        const auto source = queryAs<IRGB32PixelResampler>(&other);
        if (!source) fail(E_INVALIDARG, "Only another resampler of colours can be copied.");
        takeSettings(*source);
        check(source->get_FillColor(fill_.out()));
    }

private:
    void checkSource(rstPixelType type) const override {
        if (type != PT_U32) fail(E_NOTIMPL, "Colours are pixels of 32 bits without a sign.");
    }
    void resample(IPixelBlock* sourceBlock, IPixelBlock* targetBlock, int32_t column, int32_t row, SamplePlaces& places) override {
        const Plane source = planeOf(sourceBlock, 0), target = planeOf(targetBlock, 0);
        // Whole pixels are copied here, so neither weighting nor the fill colour plays a part.
        if (method_ == ResampleNearest) return resampleNearest(source, {target, column, row}, places);

        const auto* colors = static_cast<const uint32_t*>(source.pixels);
        const bool filled = fill_.type() == VT_UI4;
        const auto fill = filled ? fill_.as<uint32_t>() : 0;
        const auto opaque = [](uint32_t color) { return color >> 24 == 255; };
        // Where everything is opaque, all weights would be equal, and the detour through 16 bits
        // is spared. A fill that isn't opaque brings it back, since it would be mixed with the
        // others.
        const bool weighted = linear_ == VARIANT_FALSE && !(std::all_of(colors, colors + source.size(), opaque) && (!filled || opaque(fill)));

        if (!weighted && !filled) return mix(as(channels, source), {as(channels, target), column, row}, places, Gaps::nearest);
        const Gaps gaps = filled ? Gaps::filled : Gaps::nearest;
        // The source block must keep its pixels, so filling and weighting work on a copy. Its
        // flags still show the real gaps, even where the fill was put in.
        const OwnedPlane copy(source.width, source.height, weighted ? weightedChannels : channels);
        copy.plane().valid.copy(0, source.valid, 0, source.size());
        if (!weighted) {
            auto* to = static_cast<uint32_t*>(copy.plane().pixels);
            // Without weighting, this point is only reached with a fill.
            for (size_t i = 0; i < source.size(); ++i) to[i] = source.valid.isValid(i) ? colors[i] : fill;
            return mix(copy.plane(), {as(channels, target), column, row}, places, gaps);
        }
        auto* weights = static_cast<uint16_t*>(copy.plane().pixels);
        for (size_t i = 0; i < source.size(); ++i, weights += 4) {
            // The fill's channels already contain its opacity, so they are only brought to the
            // scale of weigh(). A channel of 128 at opacity 128 becomes 32640 for both, and
            // unweighed() makes 255 at opacity 128 of it.
            if (!filled || source.valid.isValid(i)) weigh(colors[i], weights);
            else for (int c = 0; c < 4; ++c) weights[c] = static_cast<uint16_t>((fill >> (8 * c) & 0xFF) * 255);  // it is given weighted
        }
        const OwnedPlane mixed(places.columns(), places.rows(), weightedChannels);
        // Flags set from here on mark what the mixing produced; target pixels without one are
        // skipped below and keep their colour.
        mixed.plane().valid.clearAll();
        mix(copy.plane(), {mixed.plane(), 0, 0}, places, gaps);
        const auto result = mixed.plane().as<uint16_t>();
        for (int32_t r = 0; r < result.height; ++r)
            for (int32_t c = 0; c < result.width; ++c) {
                if (!result.isValid(c, r)) continue;
                const size_t to = Region{target, column, row}.index(c, r);
                static_cast<uint32_t*>(target.pixels)[to] = unweighed(&result.at(c, r));
                target.valid.set(to);
            }
    }
    void mix(const Plane& source, const Region& region, SamplePlaces& places, Gaps gaps) const {
        if (method_ == ResampleCubic) resampleCubic(source, region, places, weights_, gaps);
        else resampleBilinear(source, region, places, gaps);
    }
    // The plane is passed by value: only the copy gets the other type, while both refer to the
    // same pixels. Each byte is mixed on its own, so their order in memory doesn't matter.
    static Plane as(rstPixelType type, Plane plane) {
        plane.type = type;
        return plane;
    }

    Variant fill_;
    // With -1 the outer weights are negative, which is why mixed values can leave the range of the
    // channels.
    const CubicWeights weights_{-1};
};

class RGB32PixelResampler final : public Object<RGB32PixelResampler, ColorResampler<RGB32PixelResampler>> {
public:
    static constexpr Guid clsid = classes::RGB32PixelResampler;
    static constexpr auto className = "RGB32PixelResampler";
    // Apart from id and name, this is what sets the class apart from RGB32PixelResampler2.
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

// Resamples colours: pixels of 32 bits that hold four channels, the highest being the opacity. Colours are weighted by their
// opacity on the way, so that what can't be seen doesn't colour its surroundings; the blocks themselves never hold such weighted
// colours, and only the pixels of the region change.
#include "pixel/resampler_part.h"
#include "platform/com/variant.h"

#include <optional>

namespace vexa {
namespace {

using Channels = std::array<double, 4>;

class ColorSampler {
public:
    ColorSampler(const Plane& source, bool weighted, std::optional<uint32_t> fill)
        : source_(source), view_(source.as<uint32_t>()), weighted_(weighted), fill_(fill) {}

    bool inside(int32_t x, int32_t y, int32_t size) const {
        return x >= 0 && y >= 0 && x <= source_.width - size && y <= source_.height - size;
    }
    int validCount(int32_t x, int32_t y, int32_t size) const {
        int count = 0;
        for (int32_t row = y; row < y + size; ++row)
            for (int32_t column = x; column < x + size; ++column) count += view_.isValid(column, row);
        return count;
    }
    // Whether the pixels of a square can be mixed: all of them, or some when a colour stands in for the others.
    bool usable(int32_t x, int32_t y, int32_t size) const {
        return inside(x, y, size) && (fill_ ? validCount(x, y, size) > 0 : validCount(x, y, size) == size * size);
    }

    uint32_t bilinear(const Place& p) const {
        const Channels a = at(p.x0, p.y0), b = at(p.x0 + 1, p.y0), c = at(p.x0, p.y0 + 1), d = at(p.x0 + 1, p.y0 + 1);
        Channels mixed;
        for (size_t i = 0; i < 4; ++i) {
            const double top = a[i] + (b[i] - a[i]) * p.dx, bottom = c[i] + (d[i] - c[i]) * p.dx;
            mixed[i] = top + (bottom - top) * p.dy;
        }
        return packed(mixed);
    }
    uint32_t cubic(const Place& p, const CubicWeights& weights) const {
        const double *across = weights.at(p.dx), *down = weights.at(p.dy);
        Channels mixed{};
        for (int32_t y = 0; y < 4; ++y)
            for (int32_t x = 0; x < 4; ++x) {
                const Channels pixel = at(p.x0 - 1 + x, p.y0 - 1 + y);
                for (size_t i = 0; i < 4; ++i) mixed[i] += down[y] * across[x] * pixel[i];
            }
        return packed(mixed);
    }

private:
    Channels at(int32_t x, int32_t y) const {
        const size_t i = view_.index(x, y);
        const bool stands = fill_ && !view_.valid.isValid(i);
        const uint32_t color = stands ? *fill_ : view_.pixels[i];
        Channels channels;
        for (size_t c = 0; c < 4; ++c) channels[c] = (color >> (8 * c)) & 0xFF;
        // The colour that stands in is given as it takes part.
        if (weighted_ && !stands) for (size_t c = 0; c < 3; ++c) channels[c] *= channels[3] / 255;
        return channels;
    }
    uint32_t packed(Channels channels) const {
        for (double& channel : channels) channel = std::clamp(channel, 0.0, 255.0);
        if (weighted_)
            for (size_t c = 0; c < 3; ++c) channels[c] = channels[3] > 0 ? std::min(255.0, channels[c] * 255 / channels[3]) : 0;
        uint32_t color = 0;
        for (size_t c = 0; c < 4; ++c) color |= static_cast<uint32_t>(channels[c] + 0.5) << (8 * c);
        return color;
    }

    const Plane& source_;
    const PlaneView<uint32_t> view_;
    const bool weighted_;
    const std::optional<uint32_t> fill_;
};

template<class Self>
struct ColorResampler : ResamplerPart<IRGB32PixelResampler>, ClonedByAsking<Self> {
    using Interfaces = Answers<ResamplerPart<IRGB32PixelResampler>, ClonedByAsking<Self>>;

    ColorResampler() { method_ = ResampleBilinear; }

    HRESULT get_KernelSize(int32_t* pixels) override {
        return give(pixels, method_ == ResampleBilinear ? 2 : method_ == ResampleCubic ? 4 : 1);
    }
    HRESULT get_PrefersFinerLevel(VARIANT_BOOL* prefers) override { return give(prefers, false); }
    HRESULT get_FillColor(VARIANT* color) override { return VariantCopy(color, &fill_.get()); }
    HRESULT put_FillColor(VARIANT color) override {
        return guarded([&] { fill_ = Variant(color); });
    }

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
        const Plane source = planeOf(sourceBlock, 0);
        const Region region{planeOf(targetBlock, 0), column, row};
        if (method_ == ResampleNearest) return resampleNearest(source, region, places);

        const bool filled = fill_.type() == VT_UI4;
        const ColorSampler sampler(source, linear_ == VARIANT_FALSE, filled ? std::optional(fill_.as<uint32_t>()) : std::nullopt);
        const auto* from = static_cast<const uint32_t*>(source.pixels);
        auto* to = static_cast<uint32_t*>(region.target.pixels);
        const bool cubic = method_ == ResampleCubic;
        places.forEach(source, [&](const Place& place, int32_t c, int32_t r) {
            const size_t target = region.index(c, r), nearest = static_cast<size_t>(place.y) * static_cast<size_t>(source.width) + static_cast<size_t>(place.x);
            if (!filled && !source.valid.isValid(nearest)) return;
            if (cubic && sampler.usable(place.x0 - 1, place.y0 - 1, 4)) to[target] = sampler.cubic(place, weights_);
            else if (cubic && filled) return;
            else if (sampler.usable(place.x0, place.y0, 2)) to[target] = sampler.bilinear(place);
            else if (filled) return;
            else to[target] = from[nearest];
            region.target.valid.set(target);
        });
    }

    Variant fill_;
    const CubicWeights weights_{-1};
};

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

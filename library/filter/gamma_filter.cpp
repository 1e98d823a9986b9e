// GammaFilter: stretches each band from its own range to a common output range, linearly or by a gamma curve. With a
// gamma above 1, the dark end is compressed, so that dark pixels stay dark.
#include <vexa/focal_filters.h>

#include "filter/basic_filter.h"
#include "filter/value_map.h"
#include "platform/core/containers.h"
#include "platform/core/persisted.h"
#include "platform/raster_core/convert.h"

#include <cmath>

namespace vexa {
namespace {

// The curve is derived from gamma when the band is set, so that it needn't be computed for each
// pixel. Whoever changes gamma must renew it.
struct Band {
    double minimum, maximum, gamma, curve;
};
// Both branches above 1 meet at 6.5 for a gamma of 2. A gamma of 1.5 gives 100 * 0.0625 + 6.5 =
// 12.75, and 3 gives 7.5. For a gamma up to 1 the result isn't used, because stretchedValue
// doesn't compress there.
double curveOf(double gamma) {
    if (gamma > 2) return std::pow(gamma - 2, 2.5) + 6.5;
    return gamma > 1 ? 100 * std::pow(2 - gamma, 4) + 6.5 : 1;
}

struct GammaState {
    std::vector<Band> bands;
    void fields(auto& a) { a("Bands", bands, {.forms = inStream}); }
};

// The setters fill one Band for each band of the image, and filterPlane picks the one with the
// plane's index. The output range and the switch for the curve are common to all bands.
class GammaFilter final : public Object<GammaFilter, FilterOfBands<GammaFilter>, IGammaFilter2, StreamForm<GammaFilter>,
                                        VersionForm<GammaFilter>> {
public:
    static constexpr Guid clsid = classes::GammaFilter;
    static constexpr auto className = "GammaFilter";
    static constexpr Versions versions{-1, -1, -1, 1};
    using State = GammaState;
    State state;
    void afterStateChange() { changed(); }
    std::vector<Band>& ofBands() { return state.bands; }

    // Replaces all bands by a single one, so an image with more bands is then refused by
    // resultIfIdle.
    HRESULT SetGamma(double minimum, double maximum, double gamma) override {
        return guarded([&] { state.bands = {{minimum, maximum, gamma, curveOf(gamma)}}, changed(); });
    }
    HRESULT SetGammaByBand(IDoubleArray* minimums, IDoubleArray* maximums, IDoubleArray* gammas) override {
        return guarded([&] {
            const std::vector<double> low = valuesOf(minimums), high = valuesOf(maximums), gamma = valuesOf(gammas);
            std::vector<Band> bands;
            // The shortest array decides: three minimums, three maximums and two gammas give two
            // bands.
            for (size_t i = 0; i < std::min({low.size(), high.size(), gamma.size()}); ++i)
                bands.push_back({low[i], high[i], gamma[i], curveOf(gamma[i])});
            // Fails before the state is touched, so the former bands stay in force.
            if (bands.empty()) fail(E_INVALIDARG, "No band has a minimum, a maximum and a gamma.");
            state.bands = std::move(bands);
            changed();
        });
    }
    FILTER_SETTING(VARIANT_BOOL, ApplyGamma, isCurved_);
    HRESULT GetOutputRange(double* minimum, double* maximum) override {
        if (!minimum || !maximum) return E_POINTER;
        *minimum = lowValue_;
        *maximum = highValue_;
        return S_OK;
    }
    HRESULT SetOutputRange(double minimum, double maximum) override {
        // Both limits are stored before changed() is called, whose result is returned.
        return lowValue_ = minimum, highValue_ = maximum, changed();
    }
    HRESULT get_BandCount(int32_t* count) override { return give(count, static_cast<int32_t>(state.bands.size())); }

private:
    Kept keptMeaning() const override { return Kept::role; }
    std::optional<HRESULT> resultIfIdle(int32_t bands, rstPixelType) override {
        // filterPlane takes its band by index without a check of its own and relies on this one.
        // Settings for more bands than the image has are accepted.
        if (static_cast<size_t>(bands) > state.bands.size()) fail(E_UNEXPECTED, "There are more bands than settings.");
        return {};
    }
    void filterPlane(const Plane& plane, int32_t index) override {
        if (!isReal(plane.type)) return;
        const Band band = state.bands[static_cast<size_t>(index)];
        visitPlane(plane, [&](auto view) {
            using T = typename decltype(view)::Value;
            mapValues(view, Which::valid, [&](T value) {
                const auto v = static_cast<double>(value);
                // Equal limits are tested first, because the division below would be by zero.
                // After both tests, the part of the range lies between 0 and 1 for ordinary
                // numbers.
                if (band.minimum == band.maximum || v >= band.maximum) return pixelValue<T, Rounding::cut>(highValue_);
                if (v <= band.minimum) return pixelValue<T, Rounding::cut>(lowValue_);
                return pixelValue<T, Rounding::halfUp>(
                    stretchedValue(band, (v - band.minimum) / (band.maximum - band.minimum)));
            });
        });
    }
    // The compression factor is 1 - range^(-part * curve), which rises from 0 at the dark end
    // towards 1. At a range of 1 it would be 0 everywhere, and every pixel would get the low
    // value.
    double stretchedValue(const Band& band, double part) const {
        const double range = highValue_ - lowValue_;
        if (!isCurved_ || band.gamma == 1) return part * range + lowValue_;
        // Compression of the dark end. It depends on the output range, and there is none for a range of 1 or less.
        const double dark = band.gamma > 1 && range > 1 ? 1 - std::exp(part * std::log(1 / range) * band.curve) : 1;
        // For gamma 2 and an output of 0 to 255, a part of 0.01 gives a factor of about 0.30 and a
        // root of 0.1, so about 7.7 instead of 25.5. At a part of 0.5 the factor is almost 1, and
        // the result is about 180.
        return dark * range * std::pow(part, 1 / band.gamma) + lowValue_;
    }

    double lowValue_ = 0, highValue_ = 255;
    bool isCurved_ = true;
};
REGISTER_CLASS(GammaFilter);

}  // namespace
}  // namespace vexa

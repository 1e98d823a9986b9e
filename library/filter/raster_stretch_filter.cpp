// VEXARasterStretchFilter: stretches each band along an S-shaped curve. Pixels with 0 keep it, because it is the
// background of many images.
#include "filter/basic_filter.h"
#include "filter/value_map.h"

#include "platform/core/containers.h"
#include "platform/core/persisted.h"

#include <vexa/pixel_filters.h>

#include <cmath>

namespace vexa {
namespace {

// A value equal to centre lands in the middle of the output range. A greater positive exponent
// makes the curve steeper there.
struct Curve {
    double centre, exponent;
};

class VEXARasterStretchFilter final
    : public Object<VEXARasterStretchFilter, FilterOfBands<VEXARasterStretchFilter>, IVEXARasterStretchFilter,
                    StreamForm<VEXARasterStretchFilter>, VersionForm<VEXARasterStretchFilter>> {
public:
    static constexpr Guid clsid = classes::VEXARasterStretchFilter;
    static constexpr auto className = "VEXARasterStretchFilter";
    static constexpr Versions versions = Versions::from(5);

    struct State {
        double minimum = 0, maximum = 255;  // results are 0 to maximum - minimum
        std::vector<Curve> curves;          // one for each band
        // Serves both reading and writing, so the order of the calls is the stored order. Changing
        // it would make saved filters unreadable.
        void fields(auto& a) {
            auto count = static_cast<int32_t>(curves.size());  // the count is stored separately from the curves
            a("Count", count);
            a("Minimum", minimum);
            a("Maximum", maximum);
            // Only an archive that reads has a member in. It needs the count read above to know
            // how many curves follow, while writing goes through the curves that exist.
            if constexpr (requires { a.in; }) curves = a.in.template list<Curve>(count);
            else
                for (Curve& curve : curves) a("Curve", curve);
        }
        // With centre 100, exponent 2 and the range 0 to 255, the value 200 gives 1 / (0.25 + 1) =
        // 0.8, so 204. The value 100 gives 127.5, which is rounded to 128. Returning early for 0
        // also avoids the division by it.
        double stretchedValue(const Curve& curve, double value) const {
            if (value == 0) return value;
            return std::floor(1 / (std::pow(curve.centre / value, curve.exponent) + 1) * (maximum - minimum) + 0.5);
        }
    };
    State state;
    void afterStateChange() { changed(); }
    std::vector<Curve>& ofBands() { return state.curves; }

    // Replaces all curves by a single one, so blocks with two or more bands are refused until
    // SetBandParameters supplies enough curves.
    HRESULT SetParameters(double centre, double exponent) override {
        return guarded([&] { state.curves = {{centre, exponent}}, changed(); });
    }
    HRESULT SetBandParameters(IDoubleArray* centres, IDoubleArray* exponents) override {
        if (!centres || !exponents) return E_INVALIDARG;
        return guarded([&] {
            // Both arrays are read before the old curves are cleared, so a failure to read them
            // changes nothing.
            const std::vector<double> c = valuesOf(centres), e = valuesOf(exponents);
            state.curves.clear();
            // Curves are made in pairs up to the shorter array: three centres and two exponents
            // give two curves.
            for (size_t i = 0; i < std::min(c.size(), e.size()); ++i) state.curves.push_back({c[i], e[i]});
            changed();
            if (state.curves.empty()) fail(E_INVALIDARG, "No curve has both a centre and an exponent.");
        });
    }
    // Uses the curve of the first band only. The result stays a double and isn't converted to a
    // pixel type.
    HRESULT StretchValue(double* value) override {
        if (!value) return E_INVALIDARG;
        if (state.curves.empty()) return E_UNEXPECTED;
        *value = state.stretchedValue(state.curves[0], *value);
        return S_OK;
    }
    HRESULT GetRange(double* minimum, double* maximum) override {
        if (!minimum || !maximum) return E_POINTER;
        *minimum = state.minimum;
        *maximum = state.maximum;
        return S_OK;
    }
    HRESULT SetRange(double minimum, double maximum) override {
        state.minimum = minimum;
        state.maximum = maximum;
        return changed();
    }

protected:
    Kept keptMeaning() const override { return Kept::role; }
    // Returning no result lets the filtering go on. Spare curves do no harm, but each band needs
    // one, because filterPlane uses the band number as an index without a check.
    std::optional<HRESULT> resultIfIdle(int32_t bands, rstPixelType type) override {
        if (state.curves.size() < static_cast<size_t>(bands)) fail(E_UNEXPECTED, "There are more bands than curves.");
        if (!isReal(type) || type == PT_S8) fail(E_NOTIMPL, "Pixels of this type can't be stretched.");
        return {};
    }
    void filterPlane(const Plane& plane, int32_t band) override {
        // The curve is copied once for the plane. The formula works in double for each pixel type,
        // and only its result is converted back.
        visitPlane(plane, [&, curve = state.curves[static_cast<size_t>(band)]](auto view) {
            using T = typename decltype(view)::Value;
            mapValues(view, Which::valid,
                      [&](T value) { return lowBits<T>(state.stretchedValue(curve, static_cast<double>(value))); });
        });
    }
};
REGISTER_CLASS(VEXARasterStretchFilter);

}  // namespace
}  // namespace vexa

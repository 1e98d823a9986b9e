// Converts complex radar pixels to real numbers: the amplitude or the phase.
#include <vexa/satellite.h>

#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/vectorized.h"

#include <cmath>

namespace vexa {
namespace {

// Only complex pixels can be converted, and only to floating point.
bool converts(rstPixelType from, rstPixelType to) { return isComplex(from) && (to == PT_F32 || to == PT_F64); }

// `ConversionType`, compared without regard to case, chooses between amplitude and phase. With
// another text `Convert` answers S_FALSE and leaves the target alone.
class SARPixelConverter final : public Object<SARPixelConverter, ISARPixelConverter> {
public:
    static constexpr Guid clsid = classes::SARPixelConverter;
    static constexpr auto className = "SARPixelConverter";

    HRESULT CanConvert(rstPixelType from, rstPixelType to, VARIANT_BOOL* can) override {
        // The caller may pass null and rely on the return value, which tells the same.
        if (can) give(can, converts(from, to));
        return converts(from, to) ? S_OK : S_FALSE;
    }
    HRESULT Convert(IPixelBlock* source, IPixelBlock* target) override {
        if (!source || !target) return E_INVALIDARG;
        return guarded([&] {
            const std::vector<Plane> from = planesOf(source), to = planesOf(target);
            const bool phase = equalNoCase(type_, "ComplexToPhase");
            if (from.empty() || to.empty() || !converts(from[0].type, to[0].type) ||
                (!phase && !equalNoCase(type_, "ComplexToAmplitude")))
                return S_FALSE;
            // A larger target is accepted; its surplus pixels are not written.
            if (to.size() < from.size() || to[0].size() < from[0].size())
                fail(E_INVALIDARG, "The target has fewer pixels than the source.");
            for (size_t i = 0; i < from.size(); ++i) {
                convert(from[i], to[i], phase);
                // Pixels without a value in the source have none in the target either.
                to[i].mask.copy(0, from[i].mask, 0, from[i].size());
            }
            return S_OK;
        });
    }
    PROPERTY(BSTR, ConversionType, type_);

private:
    static void convert(const Plane& source, const Plane& target, bool phase) {
        visitPlane(source, [&](auto from) {
            using From = typename decltype(from)::Value;
            visitPlane(target, [&](auto to) {
                using T = typename decltype(to)::Value;
                // The visitor is compiled for every pixel type, so targets that aren't floating
                // point have to be left out here.
                if constexpr (std::is_floating_point_v<T>)
                    (phase ? phases<T, From> : amplitudes<T, From>)(from.pixels, to.pixels, source.size());
            });
        });
    }

    // Each pixel has a real and an imaginary part.
    template<class T, class Part> static void phases(const Part* parts, T* out, size_t count) {
        // The parts alternate, real before imaginary. The phase is in radians from -pi to pi: the
        // parts 0 and 2 give about 1.571, and 0 and 0 give 0.
        for (size_t i = 0; i < count; ++i)
            out[i] =
                static_cast<T>(std::atan2(static_cast<double>(parts[2 * i + 1]), static_cast<double>(parts[2 * i])));
    }
    template<class T, class Part> static void amplitudes(const Part* parts, T* out, size_t count) {
        vectorized([=] {
            for (size_t i = 0; i < count; ++i) {
                // Widened before squaring, so that integer parts can't overflow. The parts 3 and 4
                // give 5.
                const auto real = static_cast<double>(parts[2 * i]), imaginary = static_cast<double>(parts[2 * i + 1]);
                out[i] = static_cast<T>(std::sqrt(real * real + imaginary * imaginary));
            }
        });
    }

    std::string type_;
};
REGISTER_CLASS(SARPixelConverter);

}  // namespace
}  // namespace vexa

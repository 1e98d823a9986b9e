// A pixel filter that corrects the colours of one raster. Mosaics extract the correction from the filter and apply it
// to each of their images instead.
#include <vexa/color_correction.h>

#include "filter/basic_filter.h"
#include "platform/com/class_entry.h"
#include "raster/basic_raster.h"

namespace vexa {
namespace {

class ColorCorrectionFilter final
    : public Object<ColorCorrectionFilter, BasicFilter, IPixelFilter2, IColorCorrectionFilter> {
public:
    static constexpr Guid clsid = classes::ColorCorrectionFilter;
    static constexpr auto className = "ColorCorrectionFilter";

    HRESULT get_ColorCorrection(IRasterColorCorrection** correction) override { return give(correction, correction_); }
    HRESULT putref_ColorCorrection(IRasterColorCorrection* correction) override {
        correction_ = Ref(correction);
        return changed();
    }
    HRESULT put_Raster(IRaster* raster) override {
        const auto own = queryAs<IRasterLifetime>(raster);
        lifetime_ = own ? std::optional(own->GetLifetime()) : std::nullopt;
        raster_ = raster;
        return changed();
    }

    HRESULT PrepareRaster(int32_t, int32_t, IEnvelope*) override { return S_OK; }
    HRESULT PrepareBlock(IPnt* topLeft, int32_t, int32_t) override {
        if (!topLeft) return E_POINTER;
        return guarded([&] { corner_ = coordsOf(topLeft); });
    }

    // With a raster the blocks have to be read one after the other, so there is no parallel source to return.
    OpenPixels Over(const OpenPixels& source, rstResamplingTypes) override { return isOn() ? nullptr : source; }

protected:
    HRESULT filterBlock(IPixelBlock* block) override {
        if (!isOn()) return S_OK;
        return correction_->CorrectNamedRasterBlock(Ref(raster_).get(), newPnt(corner_.first, corner_.second).get(),
                                                    block);
    }

private:
    bool isOn() const { return raster_ && correction_ && !(lifetime_ && lifetime_->expired()); }
    Ref<IRasterColorCorrection> correction_;
    // Not counted, as the raster usually holds this filter. The filter notices when a raster of this library has ended;
    // a host that passes a raster of a class of its own has to remove it first.
    IRaster* raster_ = nullptr;
    std::optional<std::weak_ptr<void>> lifetime_;
    std::pair<double, double> corner_;
};
REGISTER_CLASS(ColorCorrectionFilter);

}  // namespace
}  // namespace vexa

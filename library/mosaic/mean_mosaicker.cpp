// A mosaic operator that computes the running mean of all rasters that cover a pixel.
#include <vexa/mosaic_raster.h>

#include "mosaic/overlap.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"

namespace vexa {
namespace {

// Init sets the size and the counts, put_Plane chooses the plane, and both Combine methods then
// fold one value into one pixel through add. The counts last until the next Init, which must come
// first: without it the size is zero and every pixel is refused.
class MeanMosaicker final : public Object<MeanMosaicker, IMosaicOperator, IMosaicOperator2> {
public:
    static constexpr Guid clsid = classes::MeanMosaicker;
    static constexpr auto className = "MeanMosaicker";

    HRESULT get_Properties(IPropertySet** properties) override { return give(properties, Ref<IPropertySet>()); }
    HRESULT put_Properties(IPropertySet*) override { return S_OK; }
    HRESULT Init(int32_t planes, int32_t width, int32_t height) override {
        if (planes < 0 || width < 0 || height < 0) return E_INVALIDARG;
        return guarded([&] {
            width_ = width;
            height_ = height;
            plane_ = 0;
            // Counting starts at 1 because the value already in the pixel is the first raster's.
            counts_.assign(static_cast<size_t>(planes) * static_cast<size_t>(width) * static_cast<size_t>(height), 1);
        });
    }
    // Any number is accepted here; add checks it.
    HRESULT put_Plane(int32_t plane) override { return plane_ = plane, S_OK; }
    HRESULT Combine(int32_t x, int32_t y, int32_t value, int32_t* pixel) override { return add(x, y, value, pixel); }
    HRESULT CombineDouble(int32_t x, int32_t y, double value, double* pixel) override {
        return add(x, y, value, pixel);
    }

private:
    template<class T> HRESULT add(int32_t x, int32_t y, T value, T* pixel) {
        if (!pixel) return E_POINTER;
        if (x < 0 || y < 0 || plane_ < 0 || x >= width_ || y >= height_) return E_INVALIDARG;
        // With 2 planes of width 4 and height 3, plane 1, y 2 and x 3 give (1 * 3 + 2) * 4 + 3 =
        // 23, the last of 24 counts.
        const size_t i = (static_cast<size_t>(plane_) * static_cast<size_t>(height_) + static_cast<size_t>(y)) *
                             static_cast<size_t>(width_) +
                         static_cast<size_t>(x);
        // x and y are in range by now, so this catches a plane beyond those given to Init.
        if (i >= counts_.size()) return E_INVALIDARG;
        *pixel = meanWith(*pixel, value, counts_[i]);
        // The count stops at its limit instead of wrapping around to 0.
        if (counts_[i] < mostCounted) ++counts_[i];
        return S_OK;
    }

    std::vector<uint16_t> counts_;  // how many rasters cover each pixel
    int32_t width_ = 0, height_ = 0, plane_ = 0;
};
REGISTER_CLASS(MeanMosaicker);

}  // namespace
}  // namespace vexa

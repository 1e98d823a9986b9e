// Enumerates the bands of a raster or a dataset, as bands or as datasets.
#include <vexa/raster_dataset.h>

#include "platform/com/class_entry.h"
#include "platform/com/give.h"

namespace vexa {
namespace {

// IEnumDataset and IEnumRasterBand differ in what Next gives, so each has a part of its own over the same position.
class RasterBands final : public Object<RasterBands, IEnumRasterBand, IRasterBands, IEnumDataset> {
public:
    static constexpr Guid clsid = classes::RasterBands;
    static constexpr auto className = "RasterBands";

    HRESULT Init(IRasterBandCollection* bands) override {
        if (!bands) return E_INVALIDARG;
        const HRESULT result = bands->get_Count(&count_);
        if (result < 0) return result;
        bands_ = Ref(bands);
        position_ = 0;
        return S_OK;
    }
    HRESULT Next(IRasterBand** band) override {
        if (!band) return E_POINTER;
        *band = nullptr;
        if (position_ >= count_) return S_FALSE;
        return bands_->Item(position_++, band);  // a band that fails raises its error once and is skipped
    }
    HRESULT Next(IDataset** dataset) override {
        if (!dataset) return E_POINTER;
        *dataset = nullptr;
        if (position_ >= count_) return S_FALSE;
        Ref<IRasterBand> band;
        const HRESULT result = bands_->Item(position_, band.out());
        if (result < 0) return result;
        ++position_;
        return give(dataset, band.query<IDataset>());
    }
    HRESULT Reset() override { return position_ = 0, S_OK; }

private:
    Ref<IRasterBandCollection> bands_;
    int32_t count_ = 0, position_ = 0;
};
REGISTER_CLASS(RasterBands);

}  // namespace
}  // namespace vexa

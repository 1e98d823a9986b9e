// What the rows of a catalog hold in their field of rasters.
#include <vexa/mosaic.h>

#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/mosaic/item_dataset.h"
#include "platform/tables/raster_field.h"

namespace vexa {
namespace {

class RasterValue final : public Object<RasterValue, IRasterValue, IKeptInRow> {
public:
    static constexpr Guid clsid = classes::RasterValue;
    static constexpr auto className = "RasterValue";

    HRESULT get_RasterDataset(IRasterDataset** dataset) override { return given(dataset, newItemDataset); }
    HRESULT get_DatasetName(IName** name) override { return given(name, newItemName); }
    HRESULT putref_RasterDataset(IRasterDataset* dataset) override {
        if (!dataset) return E_POINTER;
        return guarded([&] {
            Bstr path;
            check(dataset->get_CompleteName(path.out()));
            bytes_ = ItemRecord::of(path.str()).pack();
        });
    }

    HRESULT putref_Raster(IRaster* raster) override {
        if (!raster) return E_POINTER;
        return guarded([&] { bytes_ = ItemRecord::holding(raster).pack(); });
    }

    void read(const Ref<IRow>& row, int32_t, const Blob& bytes) override {
        row_ = row;
        bytes_ = bytes;
    }
    Blob bytes() override { return bytes_; }

private:
    template<class I> HRESULT given(I** out, Ref<I> (*make)(ItemRecord, ItemPlace)) {
        if (!out) return E_POINTER;
        *out = nullptr;
        return guarded([&] {
            if (bytes_.empty()) return S_FALSE;
            return give(out, make(ItemRecord::unpack(bytes_), row_ ? ItemPlace::of(row_.get()) : ItemPlace()));
        });
    }

    Ref<IRow> row_;
    Blob bytes_;
};
REGISTER_CLASS(RasterValue);

}  // namespace
}  // namespace vexa

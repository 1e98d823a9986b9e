// What the rows of a catalog hold in their field of rasters.
#include <vexa/mosaic.h>

#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/mosaic/item_record.h"
#include "platform/tables/raster_field.h"

namespace vexa {
namespace {

class RasterValue final : public Object<RasterValue, IRasterValue, IKeptInRow> {
public:
    static constexpr Guid clsid = classes::RasterValue;
    static constexpr auto className = "RasterValue";

    HRESULT get_RasterDataset(IRasterDataset** dataset) override {
        if (!dataset) return E_POINTER;
        *dataset = nullptr;
        return guarded([&] {
            if (bytes_.empty()) return S_FALSE;
            const ItemRecord item = ItemRecord::unpack(bytes_);
            const auto made = create<IRasterDataset>(classes::RasterDataset);
            check(made->OpenFromFile(Bstr(item.raster.path)));
            return give(dataset, made);
        });
    }

    void read(const Ref<IRow>&, int32_t, const Blob& bytes) override { bytes_ = bytes; }
    Blob bytes() override { return bytes_; }

private:
    Blob bytes_;
};
REGISTER_CLASS(RasterValue);

}  // namespace
}  // namespace vexa

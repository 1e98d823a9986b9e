// The kind of data that a raster workspace holds, for hosts that list data of many kinds.
#include <vexa/dataset.h>

#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/core/messages.h"

namespace vexa {
namespace {

class RasterNativeType final : public Object<RasterNativeType, INativeType, INativeTypeSearch> {
public:
    static constexpr Guid clsid = classes::RasterNativeType;
    static constexpr auto className = "RasterNativeType";
    static constexpr Guid category{"D80D64ED-0B0F-4C45-B68C-F71F1C310353"};

    RasterNativeType() { check(id_->put_Value(clsid)); }

    HRESULT get_TypeID(IUID** id) override { return give(id, id_); }
    HRESULT get_Name(BSTR* name) override { return give(name, messageText(message::nativeRasterDataset)); }
    HRESULT get_Searchable(VARIANT_BOOL* searchable) override { return give(searchable, true); }

private:
    const Ref<IUID> id_ = create<IUID>(classes::UID);
};
REGISTER_CLASS(RasterNativeType);

}  // namespace
}  // namespace vexa

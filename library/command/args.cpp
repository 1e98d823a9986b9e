#include "command/args.h"

#include "platform/core/record.h"

namespace vexa {

Ref<IUnknown> Args::anyObject(std::string_view name) const {
    const Variant found = value(name);
    if (found.empty()) return nullptr;
    if (found.type() == VT_UNKNOWN) return found.object();
    if (found.type() != (VT_ARRAY | VT_UI1)) refuse(name);
    const std::vector<uint8_t> bytes = found.list<uint8_t>();
    const Ref<IBlobStream> packed = newMemoryStream();
    check(packed->SetBuffer(bytes.data(), static_cast<uint32_t>(bytes.size())));
    return LoadAnyObject(packed.get());
}

}  // namespace vexa

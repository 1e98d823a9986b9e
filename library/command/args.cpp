/*
 * Turns an argument value into the object it holds or, for a byte array, loads the object from
 * those bytes; an empty value gives null.
 */
#include "command/args.h"

#include "platform/core/record.h"

namespace vexa {

Ref<IUnknown> unpacked(const Variant& value) {
    if (value.empty()) return nullptr;
    if (value.type() == VT_UNKNOWN) return value.object();
    if (value.type() != (VT_ARRAY | VT_UI1)) fail(E_INVALIDARG, "An argument holds no object where one is expected.");
    const std::vector<uint8_t> bytes = value.list<uint8_t>();
    const Ref<IBlobStream> packed = newMemoryStream();
    check(packed->SetBuffer(bytes.data(), static_cast<uint32_t>(bytes.size())));
    return LoadAnyObject(packed.get());
}

}  // namespace vexa

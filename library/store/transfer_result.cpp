/*
 * Turns the count and the errors of a batch into one list of bytes and back. pack() fills a
 * property set, serializes it and compresses the bytes, and unpack() undoes these steps in reverse
 * order. Both must use the same property names.
 */
#include "store/transfer_result.h"

#include "command/new_command.h"
#include "platform/core/compress.h"
#include "platform/core/pack.h"

namespace vexa {

Variant TransferResult::pack() const {
    const auto infos = create<IVariantArray>(classes::VariantArray);
    for (const Error& error : errors) check(infos->Add(packError(error.code, error.text)));
    const auto set = newPropertySet();
    setProperty(set.get(), "ErrorInfos", Variant(infos));
    setProperty(set.get(), "ProcessedCount", processedCount);
    return Variant(compressed(PackObject(set.get()).list<uint8_t>()));
}

TransferResult TransferResult::unpack(const Variant& packed) {
    const auto set = UnpackObject(Variant(uncompressed(packed.list<uint8_t>()))).query<IPropertySet>();
    if (!set) fail(E_FAIL, "A transfer answered something else than its result.");
    TransferResult result{.processedCount = property(set.get(), "ProcessedCount", 0)};
    for (const Variant& info : elementsOf(property(set.get(), "ErrorInfos").object<IVariantArray>().get())) {
        // check() throws the error that the blob holds, and the handler turns it into an entry
        // again, with its code and text.
        try {
            check(LoadErrorInfoFromBlob(info));
        } catch (const Failure& failure) {
            result.add(failure.code(), failure.text());
        }
    }
    return result;
}

}  // namespace vexa

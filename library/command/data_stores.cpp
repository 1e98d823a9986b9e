#include "command/data_stores.h"

#include "platform/com/activation.h"

namespace vexa {
namespace {

Ref<IDataStoreInfos> storesOfThread() {
    return loadedClass(classes::RasterStoreHelper)
               ? create<IUnknown>(classes::RasterStoreHelper).query<IDataStoreInfos>()
               : nullptr;
}

}  // namespace

Variant packDataStores() {
    Variant infos;
    if (const auto stores = storesOfThread()) check(stores->PackDataStoreInfos(infos.out()));
    return infos;
}
void takeOverDataStores(const Variant& infos) {
    if (!infos.isArray()) return;
    if (const auto stores = storesOfThread()) check(stores->UnpackDataStoreInfos(infos));
}

}  // namespace vexa

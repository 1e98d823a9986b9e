/*
 * Carries the calling thread's raster stores across as one Variant: packing fills it, and taking
 * over feeds such an array back into the stores.
 */
#include "command/data_stores.h"

#include <vexa/stores.h>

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
    // What isn't an array, such as the empty Variant packed without stores, leaves this thread's
    // stores as they are.
    if (!infos.isArray()) return;
    if (const auto stores = storesOfThread()) check(stores->UnpackDataStoreInfos(infos));
}
void refreshDataStores() {
    if (const auto stores = queryAs<IRasterStoreHelper>(storesOfThread().get())) check(stores->Refresh(0));
}

}  // namespace vexa

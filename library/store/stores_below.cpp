/*
 * Maps image paths to store descriptions by asking the store helper about each image that
 * imagesBelow finds. Images outside registered stores and stores without a provider are left out,
 * so the result can be empty.
 */
#include "store/stores_below.h"

#include <vexa/stores.h>

#include "command/images_below.h"
#include "platform/com/activation.h"

namespace vexa {

Ref<IPropertySet> cloudStoresBelow(IUnknown* dataset) {
    const auto storeHelper = create<IRasterStoreHelper>(classes::RasterStoreHelper);
    const auto stores = newPropertySet();
    for (const Ref<IRasterDataset>& image : imagesBelow(dataset)) {
        Bstr path;
        Ref<IJSONObject> store;
        check(image->get_CompleteName(path.out()));
        // Failure codes skip the image as well, not just S_FALSE.
        if (storeHelper->IsRegistered(path) != S_OK) continue;
        check(storeHelper->get_Info(path, store.out()));
        Bstr text;
        VARIANT_BOOL isCloud = VARIANT_FALSE;
        check(store->GetString(Bstr("provider"), text.out(), &isCloud));
        if (isCloud) setProperty(stores.get(), path.str(), Variant(store));
    }
    return stores;
}

}  // namespace vexa

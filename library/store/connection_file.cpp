#include "store/connection_file.h"

#include <vexa/stores.h>
#include <vexa/text.h>

#include "platform/com/activation.h"
#include "platform/raster_store/files.h"
#include "store/store_registry.h"

namespace vexa {

void readConnections(const std::vector<std::string>& paths) {
    for (const std::string& path : paths) {
        const Json store = parseJson(files::read(path));
        check(create<IRasterStoreHelper>(classes::RasterStoreHelper)
                  ->RegisterInfo(Bstr(textIn(store, "path")), Bstr(textIn(store, "provider")), storeCloud,
                                 newJsonObject(objectIn(store, "info")).get()));
    }
}

}  // namespace vexa

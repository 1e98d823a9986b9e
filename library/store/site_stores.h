// Reads the stores of a server site from its administration service.
#pragma once

#include <vexa/site.h>
#include <vexa/stores.h>

#include "store/store_registry.h"

namespace vexa {

struct SiteStore : Store {
    std::string provider;  // of a cloud store
};
struct SiteStores {
    std::vector<SiteStore> stores;
    std::vector<std::string> machineFolders;  // for temporary files; each machine has one or more
    std::string temporaryFolder, platform;
};

// Requests that fail are traced, and their stores are left out. While the site is busy, cloud stores and databases are
// requested again, which can take a minute or two.
SiteStores storesOf(ISiteAdministration& site);

}  // namespace vexa

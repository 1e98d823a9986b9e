// The stores that a server site has, as it tells them itself.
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
    std::vector<std::string> machineFolders;  // for temporary files, one or more a machine
    std::string temporaryFolder, platform;
};

// What the site doesn't answer is left out, and the trace tells of it. Cloud stores and databases are asked for again when
// the site is only busy: that can take a minute or two.
SiteStores storesOf(ISiteAdministration& site);

}  // namespace vexa

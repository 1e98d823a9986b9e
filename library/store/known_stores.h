// The data stores that one thread knows: those from the list with which the process was started, those of a connected
// site, and those that were added later. The lists are read on first use.
#pragma once

#include "store/providers.h"
#include "store/site_stores.h"
#include "store/store_registry.h"

namespace vexa {

class KnownStores {
public:
    StoreRegistry& registry();
    Providers& providers();
    const SiteStores& site();  // empty without a connection to a site
    bool servesSite();         // a site is connected, or this process works for one

    const Ref<ISiteAdministration>& connection() const { return connection_; }
    void connect(Ref<ISiteAdministration> site);
    void forgetSite();  // the site's stores are read again on next use

    // Registers a store under its name, its URL and its GDAL path.
    void registerStore(const std::string& name, const std::string& provider, int32_t kind, Json info);
    // Registers a store that another process has sent, under this name only.
    void add(const Store& store);

    // Raises an error with the text `errorText` if there is no such store.
    std::string pick(int32_t kind, const char* errorText);
    // The real path for a path that may begin with a store's name. Any other path is placed in a store for rasters.
    std::optional<std::string> resolve(const std::string& path);

private:
    void readSiteStores();
    void readList(const Json& list);

    Ref<ISiteAdministration> connection_;
    SiteStores site_;
    bool isReady_ = false;
    std::optional<Providers> providers_;
    StoreRegistry stores_;
};

// The organisation of the user for whom the thread works; empty outside of a site.
std::string organisationOfUser();

}  // namespace vexa

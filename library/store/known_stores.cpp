#include "store/known_stores.h"
#include "store/store_access.h"
#include "store/store_log.h"

#include "platform/com/error.h"
#include "platform/com/text.h"
#include "platform/com/variant.h"
#include "platform/core/containers.h"
#include "platform/core/file.h"
#include "platform/core/path.h"
#include "platform/core/server_site.h"
#include "platform/raster_store/files.h"

#include <algorithm>
#include <cstdlib>

namespace vexa {
namespace {

bool startsWith(std::string_view text, std::string_view start) {
    return equalNoCase(text.substr(0, start.size()), start);
}

}  // namespace

std::string organisationOfUser() {
    Ref<IPropertySet> site;
    if (!RunningInServerEnvironment(&site)) return "";
    const Variant value = property(site.get(), "OrgAndUserId");
    const std::string user = value.type() == VT_BSTR ? value.text() : "";
    const size_t end = user.find("::");
    return end == std::string::npos ? "" : user.substr(0, end);
}

bool KnownStores::servesSite() {
    registry();
    return connection_ || RunningInServerEnvironment();
}

void KnownStores::connect(Ref<ISiteAdministration> site) {
    connection_ = std::move(site);
    forgetSite();
}

void KnownStores::forgetSite() {
    stores_.forget(storeOfSite);
    site_ = {};
    isReady_ = false;
}

Providers& KnownStores::providers() {
    registry();
    return *providers_;
}

const SiteStores& KnownStores::site() {
    registry();
    return site_;
}

StoreRegistry& KnownStores::registry() {
    if (std::exchange(isReady_, true)) return stores_;
    if (!providers_) providers_.emplace();
    // The list is taken from the environment only, since it decides where data are written: nobody but who starts the
    // process may set it.
    if (const char* list = std::getenv("LOCAL_DSL_PATH"); list && *list) {
        const std::string loading = "LoadDataStoreInfos: ";
        try {
            logStoreMessage(100, loading + "Loading data store infos from " + list);
            readList(parseJson(readFile(list)));
        } catch (const std::exception& error) {
            logStoreMessage(1, loading + "Failed to parse local datastore json file (should be json array object): " +
                                   list + ", " + error.what());
        }
    }
    if (connection_) readSiteStores();
    return stores_;
}

void KnownStores::readSiteStores() {
    try {
        site_ = storesOf(*connection_);
        for (const SiteStore& store : site_.stores) registerStore(store.name, store.provider, store.kind, store.info);
    } catch (const Failure& failure) {
        logStoreMessage(1, "The site doesn't tell its stores: " + failure.text());
    }
}

// Raster stores are read first, because they name the cloud stores in which rasters may be written.
void KnownStores::readList(const Json& list) {
    if (!list.is_array()) fail(E_INVALIDARG, "It should hold an array.");
    std::vector<std::string> forRasters;
    for (const bool rasters : {true, false}) {
        for (const Json& entry : list) {
            const std::string path = textIn(entry, "path");
            const Json& info = objectIn(entry, "info");
            if (startsWith(path, "/rasterStores/") != rasters || !info.is_object()) continue;
            const bool cloud = path.starts_with("/cloudStores/");
            const bool isForRasters =
                std::ranges::any_of(forRasters, [&](const std::string& name) { return equalNoCase(name, path); });
            if (rasters) forRasters.push_back(textIn(info, "path"));
            int32_t kind = storeFileShare;
            if (rasters) kind = storeCloud;
            else if (path.starts_with("/enterpriseDatabases/")) kind = storeDatabase;
            else if (cloud) kind = isForRasters ? storeCloud | storeRasters : storeCloud;
            registerStore(path, cloud ? textIn(entry, "provider") : "", kind, info);
        }
    }
}

void KnownStores::registerStore(const std::string& name, const std::string& provider, int32_t kind, Json info) {
    registry();  // reads the lists first, so that this description replaces theirs
    logStoreMessage(100, "RegisterInfo - Register " + name + ", provider: " + provider);
    if (provider.empty()) return stores_.add(name, kind, info);
    if (!info.is_object()) fail(E_INVALIDARG, "The description of the cloud store is missing.");
    info["provider"] = provider;
    stores_.add(name, kind & ~storeRasters, info);
    const StoreUrls urls = urlsOf(info, provider, *providers_);
    if (!urls.url.empty()) stores_.add(urls.url, kind, info);
    if (!urls.vsi.empty()) {
        stores_.add(urls.vsi, kind & ~storeRasters, info);
        files::setAccess(urls.vsi, accessTo(info));
    }
    const int32_t index = providers_->find(provider);
    providers_->addRegion(index, ownEndpoint(info, index));
}

void KnownStores::add(const Store& store) {
    registry().add(store.name, store.kind, store.info);
    if (startsWith(store.name, "/vsi"))
        files::setAccess(store.name, accessTo(store.info));  // GDAL in this process doesn't have the store's keys yet
}

std::string KnownStores::pick(int32_t kind, const char* errorText) {
    const Store* store = servesSite() ? registry().pick(kind, organisationOfUser()) : nullptr;
    if (!store) fail(E_NO_RASTER_STORE, errorText);
    return store->name;
}

std::optional<std::string> KnownStores::resolve(const std::string& path) {
    const auto below = [](const std::string& folder, std::string_view rest) {
        while (rest.starts_with('/')) rest.remove_prefix(1);
        return rest.empty() ? folder : joinInside(folder, rest);
    };
    const std::string name = normalPath(path);
    if (startsWith(name, "/fileShares/") || startsWith(name, "/rasterStores/")) {
        const Store* store = registry().find(name);
        const std::string folder = store ? textIn(store->info, "path") : "";
        if (folder.empty()) return std::nullopt;
        return below(folder, std::string_view(name).substr(store->name.size()));
    }
    const bool site = servesSite();
    const Store* store = site ? registry().pick(storeCloud | storeRasters, organisationOfUser()) : nullptr;
    if (store) {
        const std::string place = below(store->name, std::string_view(name).substr(name.starts_with("./") ? 1 : 0));
        return isWholeName(place) ? registry().inForm(place, "/cloudStores/") : place;
    }
    const std::string place = below(pick(storeFileShare | storeRasters, "There is no raster store."), name);
    makeFolders(splitPath(place).folder);
    return place;
}

}  // namespace vexa

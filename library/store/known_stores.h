// What one thread knows of stores: those that the process was started with, those that a site tells, and what is added
// since. The lists are read with the first question.
#pragma once

#include "store/providers.h"
#include "store/site_stores.h"
#include "store/store_registry.h"

namespace vexa {

class KnownStores {
public:
    StoreRegistry& registry();
    Providers& providers();
    const SiteStores& site();  // nothing in it without a connection
    bool servesSite();         // a site answers, or this is a process of one

    const Ref<ISiteAdministration>& connection() const { return connection_; }
    void connect(Ref<ISiteAdministration> site);
    void forgetSite();  // the next question asks it anew

    // A store under all its names.
    void enter(const std::string& name, const std::string& provider, int32_t kind, Json info);
    // Under this name alone, as another process knows it.
    void take(const Store& store);

    std::string pick(int32_t kind, const char* otherwise);  // the text of the error where there is none
    // Where a path that may begin in a store leads to; others are places in a store for rasters.
    std::optional<std::string> resolve(const std::string& path);

private:
    void askSite();
    void readList(const Json& list);

    Ref<ISiteAdministration> connection_;
    SiteStores site_;
    bool ready_ = false;
    std::optional<Providers> providers_;
    StoreRegistry stores_;
};

std::string organisationOfUser();  // for whom the thread works, "organisation::name"; empty outside of a site

}  // namespace vexa

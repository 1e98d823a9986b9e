// The providers of cloud storage, from "CloudStorageServices.dat" beside the library, and the URLs of their stores.
// Without the file the providers are known, but not their regions and options.
#pragma once

#include "platform/core/json.h"

#include <nlohmann/json.hpp>

#include <optional>

namespace vexa {

class Providers {
public:
    Providers();
    explicit Providers(Json providers) : list_(std::move(providers)) {}

    const Json& list() const { return list_; }
    const Json* providerAt(int32_t index) const;  // null for an unknown index
    // Finds a provider by its id, a URL, or a path in one of its stores; -1 if there is none.
    int32_t find(const std::string& idOrPath) const;

    // A provider's region, found by its id, its name or a URL in it; null if there is none.
    const Json* region(int32_t index, const std::string& idOrUrl) const;
    void addRegion(int32_t index, const std::string& endpoint);  // adds the endpoint of a private store

private:
    Json list_ = Json::array();
};

// The other names of a cloud store; empty where they can't be derived.
struct StoreUrls {
    std::string url;  // "https://host/bucket"
    std::string vsi;  // "/vsis3/bucket"
};
StoreUrls urlsOf(const Json& info, const std::string& provider, const Providers& providers);
Json connectionOf(const Json& info);  // the "connectionString", as an object or as a text with JSON in it
// The endpoint of a private store; empty if the provider lists the endpoint.
std::string ownEndpoint(const Json& info, int32_t provider);

}  // namespace vexa

// The services that keep files for others, as "CloudStorageServices.dat" beside the library lists them, and how their stores
// are called. Without the file the services are known, and nothing of their regions and options.
#pragma once

#include "platform/core/json.h"

#include <nlohmann/json.hpp>

#include <optional>

namespace vexa {

class Providers {
public:
    Providers();
    explicit Providers(Json providers) : list_(std::move(providers)) {}

    const Json& all() const { return list_; }
    const Json* at(int32_t index) const;  // null when there is none
    // By id, by a path in a store of it or by a URL; -1 when nobody knows it.
    int32_t find(const std::string& idOrPath) const;

    // The region of a provider by its id, its name or a URL that lies there; null when there is none.
    const Json* region(int32_t index, const std::string& idOrUrl) const;
    void addRegion(int32_t index, const std::string& endpoint);  // one that a store of one's own brings

private:
    Json list_ = Json::array();
};

// What a cloud store is called beside its own name; empty where that can't be told.
struct StoreUrls {
    std::string url;  // "https://host/bucket"
    std::string vsi;  // "/vsis3/bucket"
};
StoreUrls urlsOf(const Json& info, const std::string& provider, const Providers& providers);
Json connectionOf(const Json& info);  // its "connectionString", which may be a text with JSON in it
std::string ownEndpoint(const Json& info, int32_t provider);  // one that the service itself doesn't list

}  // namespace vexa

/*
 * Maps the ids, indexes, URLs and GDAL paths of cloud providers to one another, and builds the web
 * URL and the /vsi path of a store. Two sources work together: the fixed table `services` with URL
 * patterns, and `list_`, which the constructor loads and whose positions serve as provider
 * indexes. `find` turns an id, URL or path into an index, which `providerAt` and `region` then
 * look up in the list. `urlsOf` joins both sources with the store's own description and fills the
 * placeholders. `addRegion` changes the list in memory.
 */
#include "store/providers.h"

#include "platform/com/error.h"
#include "platform/com/numbers.h"
#include "platform/com/text.h"
#include "platform/core/file.h"
#include "common/module.h"
#include "store/url_prefix.h"
#include "store/store_log.h"

#include <algorithm>
#include <cstring>
#include <initializer_list>

namespace vexa {
namespace {

// How the URLs of a provider's stores are built. {host} is the endpoint of the store, else that of its region, else
// `host`.
struct Service {
    const char* id;
    // Has to agree with the provider's position in the loaded list, because `find` returns either
    // one and `providerAt` takes both.
    int32_t index;
    const char* url;
    const char* host;
    const char* vsi;
    // Names the option in the store's description that can switch to http. It is empty for
    // services whose `url` has no {scheme}, where the choice has no effect.
    const char* httpsOption = "";
};
constexpr Service services[] = {
    {"Azure", 0, "{scheme}://{account}.{host}/{store}", "blob.core.windows.net", "/vsiaz/{store}",
     "CPL_AZURE_USE_HTTPS"},
    {"Amazon", 1, "{scheme}://{host}/{store}", "s3.{region}.amazonaws.com", "/vsis3/{store}", "AWS_HTTPS"},
    {"Google", 2, "https://storage.googleapis.com/{store}", "", "/vsigs/{store}"},
    {"Alibaba", 3, "{scheme}://{bucket}.{host}{folder}", "{region}.aliyuncs.com", "/vsioss/{store}", "OSS_HTTPS"},
    {"WebHDFS", 5, "{host}/{store}", "", "/vsiwebhdfs/{url}"},
    {"MinIO", 6, "{scheme}://{host}/{store}", "", "/vsis3/{store}", "AWS_HTTPS"},
    {"AzureDataLake", 7, "{scheme}://{account}.{host}/{store}", "dfs.core.windows.net", "/vsiadls/{store}",
     "CPL_AZURE_USE_HTTPS"},
    {"Ozone", 8, "{scheme}://{host}/{store}", "", "/vsis3/{store}", "AWS_HTTPS"},
    {"Web", 9, "{host}/{store}", "", "/vsicurl/{url}"},
    {"Swift", 10, "{host}/{store}", "", "/vsiswift/{store}"},
};
constexpr std::string_view numberedPrefix = "#provider_";  // followed by the index, for providers without a name here
const Service* serviceOf(std::string_view id) {
    const auto found = std::ranges::find_if(services, [&](const Service& one) { return equalNoCase(one.id, id); });
    return found == std::end(services) ? nullptr : found;
}

// Any text but these four words counts as true, an empty one included, so https stays on unless an
// option turns it off.
bool isTrue(const std::string& text) {
    return std::ranges::none_of(std::initializer_list<const char*>{"NO", "FALSE", "OFF", "0"},
                                [&](const char* no) { return equalNoCase(text, no); });
}
bool isWeb(std::string_view text) {
    return equalNoCase(text.substr(0, 7), "http://") || equalNoCase(text.substr(0, 8), "https://");
}

// Whether a URL's host is the endpoint or lies below it: "bucket.s3.host" for "s3.host", but not "s3.host.evil".
bool isAt(const std::string& url, const std::string& endpoint) {
    const auto afterScheme = [](const std::string& text) {
        const size_t scheme = text.find("://");
        return lowerCase(std::string_view(text).substr(scheme == std::string::npos ? 0 : scheme + 3));
    };
    const std::string place = afterScheme(url), wanted = afterScheme(endpoint);
    // A region without an endpoint must match no URL.
    if (wanted.empty()) return false;
    if (liesBelow(place, wanted)) return true;
    // The match must begin inside the host, not in the path or query. In "bucket.s3.host/x" the
    // host ends at 14 and ".s3.host" is found at 6, so "s3.host/x" is compared with the endpoint.
    // If nothing is found, `at` is npos, which is never below `host`.
    const size_t host = std::min(place.find_first_of("/?"), place.size()), at = place.find("." + wanted);
    return at < host && liesBelow(std::string_view(place).substr(at + 1), wanted);
}

// Replaces the first occurrence of each placeholder, in the order given, and skips those that the
// text lacks. With {region} as "eu-west-1", "s3.{region}.amazonaws.com" becomes
// "s3.eu-west-1.amazonaws.com".
std::string filled(std::string text, std::initializer_list<std::pair<const char*, std::string>> values) {
    for (const auto& [name, value] : values)
        if (const size_t at = text.find(name); at != std::string::npos) text.replace(at, std::strlen(name), value);
    return text;
}

}  // namespace

// A missing file is no error, and a `Failure` while loading is logged instead of thrown. In both
// cases `list_` stays an empty array and lookups fall back on `services`.
Providers::Providers() {
    std::string text;
    try {
        if (!readFileIfThere(libraryFolder() + "/CloudStorageServices.dat", text)) return;
        list_ = listIn(parseJson(text), "providers");
    } catch (const Failure& failure) {
        logStoreMessage(1, "Init - LoadProviderInfos() failed: " + failure.text());
    }
}

// Accepts any number, so the -1 of `find` can be passed on unchecked and gives null. The sign is
// tested before the cast, which would turn -1 into a huge index. The pointer leads into `list_`.
const Json* Providers::providerAt(int32_t index) const {
    const bool isThere = index >= 0 && static_cast<size_t>(index) < list_.size();
    return isThere && list_[static_cast<size_t>(index)].is_object() ? &list_[static_cast<size_t>(index)] : nullptr;
}

// A URL is matched with the endpoints of the regions alone. Other texts are tried as an id or path
// of the loaded list, then as an id in `services`, then as a numbered name. The result can
// therefore be an index for which `providerAt` gives null.
int32_t Providers::find(const std::string& idOrPath) const {
    const auto count = static_cast<int32_t>(list_.size());
    if (isWeb(idOrPath)) {
        if (region(9, idOrPath)) return 9;  // private stores (provider 9) come first
        for (int32_t i = 0; i < count; ++i)
            if (region(i, idOrPath)) return i;
        return -1;
    }
    for (int32_t i = 0; i < count; ++i) {
        const Json* one = providerAt(i);
        if (one && (equalNoCase(textIn(*one, "id"), idOrPath) || liesBelow(idOrPath, textIn(*one, "vsipath"))))
            return i;
    }
    // Keeps the named providers known when the list is empty or lacks them.
    if (const Service* known = serviceOf(idOrPath)) return known->index;
    int64_t number = 0;
    // "#provider_12" gives 12. The prefix is tested first, because the second substr throws if the
    // text is shorter than the prefix.
    const bool isNumbered = equalNoCase(std::string_view(idOrPath).substr(0, numberedPrefix.size()), numberedPrefix) &&
                            readInteger(std::string_view(idOrPath).substr(numberedPrefix.size()), number) &&
                            number >= 0;
    // A number that doesn't fit into the index type means "none" instead of wrapping around to
    // another provider.
    return isNumbered && number <= INT32_MAX ? static_cast<int32_t>(number) : -1;
}

// The first match wins. The pointer leads into the provider's list, whose elements `addRegion` can
// move, so don't keep it across such a call.
const Json* Providers::region(int32_t index, const std::string& idOrUrl) const {
    const Json* provider = providerAt(index);
    // An empty text would otherwise equal the empty id or name of a region.
    if (!provider || idOrUrl.empty()) return nullptr;
    for (const Json& one : listIn(*provider, "regions"))
        if (isWeb(idOrUrl) ? isAt(idOrUrl, textIn(one, "endpoint"))
                           : equalNoCase(textIn(one, "id"), idOrUrl) || equalNoCase(textIn(one, "name"), idOrUrl))
            return &one;
    return nullptr;
}

// The endpoint also serves as id and name, so `region` finds the entry by the endpoint's text as
// well as by a URL. An unknown provider is ignored, and so is an endpoint that is already listed
// as an id, whatever its case.
void Providers::addRegion(int32_t index, const std::string& endpoint) {
    if (!providerAt(index) || endpoint.empty()) return;
    Json& provider = list_[static_cast<size_t>(index)];
    // push_back needs an array. A missing member, which operator[] creates as null, is replaced
    // here too.
    if (!provider["regions"].is_array()) provider["regions"] = Json::array();
    for (const Json& one : provider["regions"])
        if (equalNoCase(textIn(one, "id"), endpoint)) return;
    provider["regions"].push_back({{"id", endpoint}, {"endpoint", endpoint}, {"name", endpoint}});
}

Json connectionOf(const Json& info) {
    const std::string text = textIn(info, "connectionString");
    // No text means that the member is an object already, or isn't there.
    if (text.empty()) return objectIn(info, "connectionString");
    try {
        return parseJson(text);
    } catch (const Failure&) {
        return {};  // a format of the provider's own, which has no region or endpoint
    }
}

// The endpoint options are tried in this order for every provider, and the first that isn't empty
// wins. Only provider 9 goes on to the plain "endpoint", first in the description and then in its
// connection string.
std::string ownEndpoint(const Json& info, int32_t provider) {
    const Json& options = objectIn(info, "options");
    if (!options.is_object()) return "";
    for (const char* name : {"CPL_AZURE_ENDPOINT", "AWS_S3_ENDPOINT", "OSS_ENDPOINT"})
        if (const std::string endpoint = textIn(options, name); !endpoint.empty()) return endpoint;
    if (provider != 9) return "";
    const std::string endpoint = textIn(info, "endpoint");
    return endpoint.empty() ? textIn(connectionOf(info), "endpoint") : endpoint;
}

StoreUrls urlsOf(const Json& info, const std::string& provider, const Providers& providers) {
    const Json connection = connectionOf(info);
    const std::string store = textIn(info, "objectStore");
    // Public containers are opened without a connection string.
    std::string account = textIn(connection, "accountName");
    if (account.empty()) account = textIn(objectIn(info, "options"), "AZURE_STORAGE_ACCOUNT");
    const int32_t index = providers.find(provider);
    const Service* service = serviceOf(provider);
    // Used for a provider that the list knows but `services` doesn't. `service` may point to it,
    // so it has to live until the end of the function.
    Service unknownService{"", index, "https://{host}/{store}", "", ""};
    std::string vsi;
    if (!service) {
        const Json* entry = providers.providerAt(index);
        if (!entry || textIn(*entry, "vsipath").empty()) return {};
        vsi = textIn(*entry, "vsipath") + "/{store}";
        service = &unknownService;
    } else vsi = service->vsi;
    // An account is demanded only where the URL pattern contains {account}.
    if (store.empty() || (account.empty() && std::string_view(service->url).find("{account}") != std::string::npos))
        return {};

    std::string region = textIn(connection, "region"), host = textIn(info, "endpoint");
    if (host.empty()) host = textIn(connection, "endpoint");
    if (index == 7) host.clear();  // the configured endpoint is that of the Blob service, not of Data Lake
    // Must precede the lookup of the region and the filling of the host, which becomes
    // "oss-cn-hangzhou.aliyuncs.com" if the list has no such region.
    if (index == 3 && region.empty()) region = "oss-cn-hangzhou";
    if (index == 1 && region.empty()) host = "s3.amazonaws.com";
    // The endpoint of a listed region fills only a gap. It doesn't replace a host that was found
    // before.
    if (const Json* known = providers.region(index, region); known && host.empty()) host = textIn(*known, "endpoint");
    if (host.empty()) host = filled(service->host, {{"{region}", region}});
    while (host.ends_with('/')) host.pop_back();

    const bool secure = isTrue(textIn(objectIn(info, "options"), service->httpsOption));
    // Splits "maps/eu" into the bucket "maps" and the folder "/eu", for patterns that put the
    // bucket into the host name. Without a '/', the whole name is the bucket and the folder is
    // empty.
    const size_t bucketLength = std::min(store.find('/'), store.size());
    StoreUrls urls;
    if (!host.empty() || std::string_view(service->url).find("{host}") == std::string::npos)
        urls.url = filled(service->url, {{"{scheme}", secure ? "https" : "http"},
                                         {"{account}", account},
                                         {"{host}", host},
                                         {"{store}", store},
                                         {"{bucket}", store.substr(0, bucketLength)},
                                         {"{folder}", store.substr(bucketLength)}});
    // An address with /auth/v1.0 is for signing in. It isn't the address of the store.
    if (lowerCase(host).find("/auth/v1.0") != std::string::npos) urls.url.clear();
    while (urls.url.ends_with('/')) urls.url.pop_back();
    // A path that contains the URL can't exist without it. Other paths don't depend on it: a Swift
    // store whose endpoint is a sign-in address has no URL but still gets its "/vsiswift/" path.
    if (vsi.find("{url}") == std::string::npos || !urls.url.empty())
        urls.vsi = filled(vsi, {{"{store}", store}, {"{url}", urls.url}});
    return urls;
}

}  // namespace vexa

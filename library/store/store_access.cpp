/*
 * Turns the "options" of a store's description into a map of GDAL options, and lets through only
 * names that the table `services` lists. Each row is handled by itself: its options are copied
 * group by group, then the keys that were found and the endpoint decide whether gaps are filled
 * with empty values. An option that no row names is dropped silently.
 */
#include "store/store_access.h"

#include "platform/com/text.h"
#include "platform/core/path.h"

#include <nlohmann/json.hpp>

#include <algorithm>
#include <cctype>

namespace vexa {
namespace {

// Each text is a list of option names with spaces between them. The group that a name is in
// decides how its value is checked and whether it is emptied when missing.
struct Service {
    const char* keys;         // any one of these suffices to sign requests
    const char* namesOfKeys;  // identities and other parts that belong to the keys
    const char* places;
    const char* otherOptions;
    const char* unsignedOption = "";
};
// The last row holds general HTTP options. It has neither keys nor places, so its missing options
// are never emptied.
constexpr Service services[] = {
    {"AWS_SECRET_ACCESS_KEY", "AWS_ACCESS_KEY_ID AWS_SESSION_TOKEN", "AWS_S3_ENDPOINT",
     "AWS_HTTPS AWS_REGION AWS_DEFAULT_REGION AWS_PROFILE AWS_VIRTUAL_HOSTING AWS_REQUEST_PAYER",
     "AWS_NO_SIGN_REQUEST"},
    {"AZURE_STORAGE_ACCESS_KEY AZURE_STORAGE_ACCESS_TOKEN AZURE_STORAGE_SAS_TOKEN AZURE_SAS "
     "AZURE_STORAGE_CONNECTION_STRING",
     "", "CPL_AZURE_ENDPOINT", "CPL_AZURE_USE_HTTPS AZURE_STORAGE_ACCOUNT", "AZURE_NO_SIGN_REQUEST"},
    {"GS_SECRET_ACCESS_KEY GS_OAUTH2_REFRESH_TOKEN GS_OAUTH2_PRIVATE_KEY",
     "GS_ACCESS_KEY_ID GS_OAUTH2_CLIENT_ID GS_OAUTH2_CLIENT_SECRET GS_OAUTH2_CLIENT_EMAIL", "CPL_GS_ENDPOINT",
     "GS_USER_PROJECT", "GS_NO_SIGN_REQUEST"},
    {"OSS_SECRET_ACCESS_KEY", "OSS_ACCESS_KEY_ID", "OSS_ENDPOINT", "OSS_HTTPS OSS_REGION OSS_VIRTUAL_HOSTING"},
    {"SWIFT_KEY SWIFT_AUTH_TOKEN OS_PASSWORD OS_APPLICATION_CREDENTIAL_SECRET",
     "SWIFT_USER OS_USERNAME OS_APPLICATION_CREDENTIAL_ID OS_IDENTITY_API_VERSION OS_AUTH_TYPE OS_USER_DOMAIN_NAME "
     "OS_PROJECT_NAME OS_PROJECT_DOMAIN_NAME OS_REGION_NAME",
     "SWIFT_STORAGE_URL SWIFT_AUTH_V1_URL OS_AUTH_URL", ""},
    {"WEBHDFS_DELEGATION", "WEBHDFS_USERNAME", "WEBHDFS_DATANODE_HOST", ""},
    {"", "GDAL_HTTP_USERPWD GDAL_HTTP_HEADERS", "",
     "GDAL_HTTP_AUTH GDAL_HTTP_UNSAFESSL GDAL_HTTP_TIMEOUT GDAL_HTTP_CONNECTTIMEOUT GDAL_HTTP_MAX_RETRY "
     "GDAL_HTTP_RETRY_DELAY GDAL_HTTP_LOW_SPEED_TIME GDAL_HTTP_LOW_SPEED_LIMIT GDAL_HTTP_VERSION GDAL_HTTP_MULTIPLEX "
     "CPL_VSIL_CURL_USE_HEAD CPL_VSIL_CURL_CHUNK_SIZE CPL_VSIL_CURL_CACHE_SIZE "
     "CPL_VSIL_USE_TEMP_FILE_FOR_RANDOM_WRITE GDAL_DISABLE_READDIR_ON_OPEN"},
};

// Regions and similar values become part of the host name. A '/' in them could redirect requests to another host.
bool isWord(const std::string& value) {
    // An empty value passes. The cast is needed because isalnum is undefined for negative
    // characters, such as bytes of UTF-8.
    return std::ranges::all_of(
        value, [](char c) { return std::isalnum(static_cast<uint8_t>(c)) || c == '-' || c == '_' || c == '.'; });
}

}  // namespace

std::map<std::string, std::string> accessTo(const Json& info) {
    const Json& options = objectIn(info, "options");
    std::map<std::string, std::string> access;
    for (const Service& service : services) {
        // Copies the named options whose values pass `fits`. Returns whether any of them was given.
        const auto take = [&](const char* names, auto fits) {
            // An empty value is copied but doesn't count, so an empty key isn't mistaken for a
            // means to sign.
            bool isAnyTaken = false;
            for (const std::string& name : splitList(names, " "))
                for (const auto& [option, value] : options.items()) {
                    // Names match in any case but are stored in the table's spelling. Values must
                    // be texts: "30" is taken, the number 30 isn't.
                    if (!equalNoCase(option, name) || !value.is_string()) continue;
                    const std::string text = value.template get<std::string>();
                    if (!fits(text)) continue;
                    access[name] = text;
                    isAnyTaken = isAnyTaken || !text.empty();
                }
            return isAnyTaken;
        };
        const auto all = [](const std::string&) { return true; };
        take(service.otherOptions, isWord);
        take(service.namesOfKeys, all);
        // Both calls must run, since they also copy the options. Joining them with || would skip
        // the endpoint whenever a key was found.
        const bool hasKeys = take(service.keys, all), isElsewhere = take(service.places, all);
        // With neither keys nor an endpoint of its own, the store leaves the key options unset,
        // and only a request for unsigned access is copied.
        if (!hasKeys && !isElsewhere) {
            take(service.unsignedOption, all);
            continue;
        }
        // Empties the key options that the description doesn't set, so that GDAL doesn't send this machine's own keys.
        for (const char* names : {service.keys, service.namesOfKeys})
            for (const std::string& name : splitList(names, " ")) access.try_emplace(name);
        // With AWS_S3_ENDPOINT alone, the three key options are set to empty texts and
        // AWS_NO_SIGN_REQUEST to "YES". Services without such an option just get the empty keys.
        if (!hasKeys && *service.unsignedOption) access[service.unsignedOption] = "YES";
    }
    return access;
}

}  // namespace vexa

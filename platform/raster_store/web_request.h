// Sends requests to web services, with forms. Only `http` and `https` are allowed, also after redirects. A server that
// doesn't answer in time is given up.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace vexa {

class RasterStatusHelper;

// Percent-encodes a text for URLs and forms.
std::string inUrl(std::string_view text);

struct WebRequest {
    std::string url;
    std::vector<std::pair<std::string, std::string>> form;
    std::string file = {};      // path of a file that is sent as "file"
    std::string token = {};     // bearer token; only sent to the host in `url`, not after a redirect to another one
    size_t maxSize = SIZE_MAX;  // longest answer in bytes; a longer one raises an error
};

// Returns the server's answer. Raises E_FAIL with the reason, or E_CANCELLED when the caller cancels.
std::string fetch(const WebRequest& request, RasterStatusHelper& status);
void fetchFile(const WebRequest& request, const std::string& path, RasterStatusHelper& status);

}  // namespace vexa

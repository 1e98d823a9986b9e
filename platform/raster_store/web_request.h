// Requests to web services, as forms. Only `http` and `https` are spoken, also where a server sends the caller elsewhere; a server
// that doesn't answer is given up after a while.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace vexa {

class RasterStatusHelper;

// What has a meaning in addresses and forms stands there as its code.
std::string inUrl(std::string_view text);

struct WebRequest {
    std::string url;
    std::vector<std::pair<std::string, std::string>> form;
    std::string file = {};   // a path: it is sent along, under the name "file"
    std::string token = {};  // lets the caller in; it goes to this host alone, also where that sends him elsewhere
    size_t most = SIZE_MAX;  // bytes of an answer; a longer one is a failure
};

// What the server answers. Raises E_FAIL with the reason, E_CANCELLED as soon as the caller wants to stop.
std::string fetch(const WebRequest& request, RasterStatusHelper& status);
void fetchFile(const WebRequest& request, const std::string& path, RasterStatusHelper& status);

}  // namespace vexa

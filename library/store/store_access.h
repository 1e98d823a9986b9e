// How a cloud store is reached, as its description says it: a list of GDAL's options. The description may come from a stranger,
// in a connection file: options that name local files, or services that give tokens, aren't taken, and a store with an address
// of its own gets no keys but those that its description brings.
#pragma once

#include "platform/core/json.h"

#include <map>
#include <string>

namespace vexa {

std::map<std::string, std::string> accessTo(const Json& info);

}  // namespace vexa

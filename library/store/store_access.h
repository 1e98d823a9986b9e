// Derives GDAL's configuration options for a cloud store from its description. The description may come from a
// connection file of a stranger. Options that name local files or token services are therefore ignored, and a store
// with an endpoint of its own gets only the keys in its description, never those of this machine.
#pragma once

#include "platform/core/json.h"

#include <map>
#include <string>

namespace vexa {

std::map<std::string, std::string> accessTo(const Json& info);

}  // namespace vexa

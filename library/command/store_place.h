// The real path for a name in a site's store ("/cloudStores/images/a.tif"), as the calling thread knows it. Any other
// path is returned unchanged. Raises E_INVALIDARG for an unknown store, since its name would otherwise be taken for a
// local folder.
#pragma once

#include "platform/com/variant.h"

#include <string>

namespace vexa {

std::string placeOf(const std::string& path);

// Replaces store names by real paths in all texts and lists of texts of a command's argument. Returns the argument
// itself if nothing changes.
Variant withRealPaths(const VARIANT& argument);

}  // namespace vexa

// Where a site's name for a place in a store ("/cloudStores/images/a.tif") really leads, for the calling thread; any other
// path is given back. Raises E_INVALIDARG for a store that nobody registered: its name would pass for a local folder.
#pragma once

#include "platform/com/variant.h"

#include <string>

namespace vexa {

std::string placeOf(const std::string& path);

// A command's argument with the real places in all its texts and lists of texts; itself when there is nothing to change.
Variant withPlaces(const VARIANT& argument);

}  // namespace vexa

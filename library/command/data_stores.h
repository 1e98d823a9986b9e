// Passes the thread's data stores on with a command's argument, so that the process that runs it finds the same data.
// Does nothing if no class for stores is registered.
#pragma once

#include <vexa/commands.h>

#include "platform/com/variant.h"

namespace vexa {

inline constexpr auto dataStoreInfos = "DataStoreInfos";

Variant packDataStores();  // empty if no stores are registered
void takeOverDataStores(const Variant& infos);
void refreshDataStores();  // the site's stores are read again on next use

}  // namespace vexa

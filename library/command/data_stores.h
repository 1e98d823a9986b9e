// The places where data lies, as a thread knows them: they travel in a command's argument, so that whoever runs it finds
// the same. Nothing happens where no class keeps them.
#pragma once

#include <vexa/commands.h>

#include "platform/com/variant.h"

namespace vexa {

inline constexpr auto dataStoreInfos = "DataStoreInfos";

Variant packDataStores();  // empty when there is nothing to take along
void takeOverDataStores(const Variant& infos);
void refreshDataStores();  // the site is asked anew for its own

}  // namespace vexa

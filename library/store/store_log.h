// What happens with stores is told where all else is traced, and in the file log: whoever looks for a store that isn't found
// has nothing else to go by. Descriptions of stores hold secrets and are never told.
#pragma once

#include "platform/core/trace.h"
#include "common/raster_log.h"

#include <string>

namespace vexa {

inline void tellOfStores(int level, const std::string& text) {
    if (traces(level)) writeTrace("RasterStoreHelper", text);
    WriteRasterLog("RasterStoreHelper::" + text);
}

}  // namespace vexa

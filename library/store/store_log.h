// Messages about stores go to the trace and to the file log, because nothing else helps to find out why a store isn't
// found. Descriptions of stores hold secrets and are never logged.
#pragma once

#include "platform/core/trace.h"
#include "common/raster_log.h"

#include <string>

namespace vexa {

inline void logStoreMessage(int level, const std::string& text) {
    if (traces(level)) writeTrace("RasterStoreHelper", text);
    WriteRasterLog("RasterStoreHelper::" + text);
}

}  // namespace vexa

// Tells whether anybody has written to a catalog.
#pragma once

#include "platform/core/file_stamp.h"
#include "platform/raster_store/dataset_files.h"

#include <ctime>

namespace vexa {

// Changes with each write into the catalog's file, or into SQLite's log beside it. SQLite writes a change into the log
// before others can read it. Whoever reads the rows in between would take the old ones for the new, so the state also
// changes 5 ms, 20 ms, 0.2 s and 2 s after the last write.
inline int64_t stateOfCatalog(const std::string& path) {
    const FileStamp log = stampOf(path + "-wal");
    timespec now;
    ::clock_gettime(CLOCK_REALTIME_COARSE, &now);
    const double age = static_cast<double>(now.tv_sec - log.seconds) + 1e-9 * double(now.tv_nsec - log.nanoseconds);
    const int looks = log.size == 0 ? 0 : (age > 0.005) + (age > 0.02) + (age > 0.2) + (age > 2);
    return stampOfAll({stampOf(path), log}) + looks;
}

}  // namespace vexa

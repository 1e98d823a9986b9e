#include "platform/raster_store/gdal_gaps/locked_copy.h"

namespace vexa {

CopyTurn turnOfCopies(std::string_view driver) {
    static std::recursive_mutex& mutex = *new std::recursive_mutex;
    return driver == "netCDF" ? CopyTurn(mutex) : CopyTurn();
}

LockedCopy::LockedCopy(std::string_view driver, int64_t bandBytes) : turn_(turnOfCopies(driver)) {
    if (!turn_) return;
    changes_.emplace(true);
    // GDAL tells the progress after each tenth of a band. The cache gets room for as much, once to be read and once to be
    // written: when it is full, GDAL looks through all blocks for each further one.
    oldRoom_ = GDALGetCacheMax64();
    room_ = oldRoom_ + bandBytes / 4;
    GDALSetCacheMax64(room_);
}

LockedCopy::~LockedCopy() {
    changes_.reset();
    if (turn_ && GDALGetCacheMax64() == room_) GDALSetCacheMax64(oldRoom_);
}

void LockedCopy::makeRoom() const {
    if (!turn_) return;
    while (GDALGetCacheUsed64() > oldRoom_ && GDALRasterBlock::FlushCacheBlock()) {}
}

}  // namespace vexa

#include "platform/raster_store/gdal_gaps/locked_copy.h"

#include <atomic>
#include <map>

namespace vexa {
namespace {

std::atomic<int> smallCopies = 0;

// True for files that have lost changes. GDAL tells an error only once, and it is for those who change the file.
std::map<GDALDataset*, bool>& changedFiles() {
    static std::map<GDALDataset*, bool>& all = *new std::map<GDALDataset*, bool>;
    return all;
}

void writeChanges() {
    const GdalErrors unheard("");
    for (auto& [file, hasLost] : changedFiles())
        for (GDALRasterBand* band : file->GetBands()) hasLost |= band->FlushCache(false) != CE_None;
}

CopyTurn takeTurn(bool isNeeded) {
    static std::recursive_mutex& mutex = *new std::recursive_mutex;
    return isNeeded ? CopyTurn(mutex) : CopyTurn();
}

}  // namespace

CopyTurn turnOfCopies(std::string_view driver) { return takeTurn(driver == "netCDF"); }

void noteChange(GDALDataset& file) { changedFiles().try_emplace(&file); }
void forgetChange(GDALDataset& file) {
    const auto entry = changedFiles().extract(&file);
    if (entry && entry.mapped()) CPLError(CE_Failure, CPLE_FileIO, "Some cells are lost.");
}

LockedCopy::LockedCopy(std::string_view driver, int64_t bandBytes, int64_t bands) {
    const bool hasPages = driver == "MRF" || driver == "NITF";
    isSmall_ = hasPages && bandBytes * bands <= GDALGetCacheMax64() / 16;
    if (isSmall_) {
        ++smallCopies;
        changes_.emplace(true);
        return;
    }
    turn_ = takeTurn(hasPages || driver == "netCDF");
    if (!turn_) return;
    writeChanges();
    changes_.emplace(true);
    // GDAL tells the progress after each tenth of a band. The cache gets room for as much, once to be read and once to be
    // written: when it is full, GDAL looks through all blocks for each further one.
    oldRoom_ = GDALGetCacheMax64();
    room_ = oldRoom_ + bandBytes / 4;
    GDALSetCacheMax64(room_);
}

LockedCopy::~LockedCopy() {
    changes_.reset();
    if (isSmall_) --smallCopies;
    if (turn_ && GDALGetCacheMax64() == room_) GDALSetCacheMax64(oldRoom_);
}

void LockedCopy::makeRoom() const {
    if (!turn_) return;
    while (smallCopies == 0 && GDALGetCacheUsed64() > oldRoom_ && GDALRasterBlock::FlushCacheBlock()) {}
}

}  // namespace vexa

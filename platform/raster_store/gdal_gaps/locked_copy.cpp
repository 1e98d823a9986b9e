#include "platform/raster_store/gdal_gaps/locked_copy.h"

#include <atomic>
#include <map>

namespace vexa {
namespace {

struct Turns {
    const int era = datasetEra();
    std::recursive_mutex mutex;
    // True for files that have lost changes. GDAL tells an error only once, and it is for those who change the file.
    std::map<GDALDataset*, bool> changedFiles;
    std::atomic<int> smallCopies = 0;
};

// A forked process gets new ones: its parent goes on with the files, and the holder of the turn is missing.
Turns& turns() {
    static std::atomic<Turns*>& current = *new std::atomic<Turns*>(new Turns);
    Turns* known = current;
    if (known->era == datasetEra()) return *known;
    Turns* const own = new Turns;
    return current.compare_exchange_strong(known, own) ? *own : *known;
}

void writeChanges() {
    const GdalErrors unheard("");
    for (auto& [file, hasLost] : turns().changedFiles)
        for (GDALRasterBand* band : file->GetBands()) hasLost |= band->FlushCache(false) != CE_None;
}

CopyTurn takeTurn(bool isNeeded) { return isNeeded ? CopyTurn(turns().mutex) : CopyTurn(); }

}  // namespace

bool needsTurn(std::string_view driver) { return driver == "netCDF"; }
CopyTurn turnOfCopies(std::string_view driver) { return takeTurn(needsTurn(driver)); }

void noteChange(GDALDataset& file) { turns().changedFiles.try_emplace(&file); }
void forgetChange(GDALDataset& file) {
    const auto entry = turns().changedFiles.extract(&file);
    if (entry && entry.mapped()) CPLError(CE_Failure, CPLE_FileIO, "Some cells are lost.");
}

LockedCopy::LockedCopy(std::string_view driver, int64_t bandBytes, int64_t bands) {
    const bool hasPages = driver == "MRF" || driver == "NITF";
    if (hasPages && bandBytes * bands <= GDALGetCacheMax64() / 16) {
        smallCopies_ = &turns().smallCopies;
        ++*smallCopies_;
        changes_.emplace(true);
        return;
    }
    turn_ = takeTurn(hasPages || needsTurn(driver));
    if (!turn_) return;
    writeChanges();
    changes_.emplace(true);
    // GDAL tells the progress after each tenth of a band. The cache gets room for as much, once to be read and once to be
    // written: when it is full, GDAL looks through all blocks for each further one. It counts some 300 bytes for a block,
    // which may be a short row.
    oldRoom_ = GDALGetCacheMax64();
    room_ = oldRoom_ + bandBytes / 4 + (1 << 20);
    GDALSetCacheMax64(room_);
}

LockedCopy::~LockedCopy() {
    changes_.reset();
    if (smallCopies_) --*smallCopies_;
    if (turn_ && GDALGetCacheMax64() == room_) GDALSetCacheMax64(oldRoom_);
}

void LockedCopy::makeRoom() const {
    if (!turn_) return;
    while (turns().smallCopies == 0 && GDALGetCacheUsed64() > oldRoom_ && GDALRasterBlock::FlushCacheBlock()) {}
}

}  // namespace vexa

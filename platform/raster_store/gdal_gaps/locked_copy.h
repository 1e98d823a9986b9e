// Keeps GDAL from waiting forever when it copies a raster to a netCDF file. It does so under a lock for all such files, and
// waits for all blocks of the copy before it leaves that. Another thread that had taken out one of them, to make room in
// GDAL's cache, would wait for the lock. So no other thread writes changed blocks meanwhile. This one does, those of all
// rasters, each time that GDAL tells the progress.
//
// The same keeps the cells of copies to MRF and NITF files. GDAL writes a page with the bands that are in its cache, and loses
// the others, or tiles of which it has copied some rows. Other threads take out such blocks to make room, or before they read a
// JPEG 2000 file. Small copies are made side by side: the cache holds them until they are complete.
#pragma once

#include "platform/raster_store/gdal_gaps/held_blocks.h"

#include <atomic>
#include <mutex>
#include <optional>
#include <string_view>

namespace vexa {

using CopyTurn = std::unique_lock<std::recursive_mutex>;
// Whoever changes such a file, or reads one that is being changed, has to hold this turn: GDAL needs its lock for that, too.
CopyTurn turnOfCopies(std::string_view driver);  // empty for other formats
bool needsTurn(std::string_view driver);
// The next copy first writes the changed blocks of these files. Call it within the turn.
void noteChange(GDALDataset& file);
void forgetChange(GDALDataset& file);  // before the file is closed; tells GDAL's error handler if changes were lost

class LockedCopy {
public:
    LockedCopy(std::string_view driver, int64_t bandBytes, int64_t bands);  // other formats are left alone
    ~LockedCopy();
    LockedCopy(const LockedCopy&) = delete;

    void makeRoom() const;  // call it from GDAL's progress function

private:
    std::atomic<int>* smallCopies_ = nullptr;  // counts this copy if it is small
    CopyTurn turn_;
    std::optional<KeptChanges> changes_;
    int64_t oldRoom_ = 0, room_ = 0;  // the size of GDAL's cache
};

}  // namespace vexa

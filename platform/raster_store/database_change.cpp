#include "platform/raster_store/database_change.h"

#include "platform/com/error.h"
#include "platform/raster_store/gdal.h"
#include "platform/tables/patience.h"

namespace vexa {
namespace {

int refuse(void*) { return 1; }

}  // namespace

DatabaseChange::DatabaseChange(GDALDataset& dataset) : dataset_(dataset) {
    if (!canHold(dataset.GetDriverName())) return;
    const GdalErrors errors(dataset.GetDescription());
    database_ = static_cast<sqlite3*>(dataset.GetInternalHandle("SQLITE_HANDLE"));
    if (!database_ || dataset.StartTransaction() != OGRERR_NONE) errors.raise("can't be changed");
    waitForWriters(database_);
    // GDAL's transaction takes the lock with its first change only, which fails if others have written since it began.
    // GDAL gives the database a small cache: once it is full, others couldn't read until the end.
    const char* const begin = "COMMIT; PRAGMA cache_size = -262144; BEGIN IMMEDIATE";
    if (sqlite3_exec(database_, begin, nullptr, nullptr, nullptr) != SQLITE_OK)
        fail(STG_E_ACCESSDENIED, std::string(errors.name()) + " is being written by somebody else.");
    // On a full disk SQLite ends the transaction by itself. What GDAL still writes then must not take effect alone.
    sqlite3_commit_hook(database_, &refuse, nullptr);
}

void DatabaseChange::commit() {
    if (!database_) return;
    const GdalErrors errors(dataset_.GetDescription());
    dataset_.FlushCache(true);
    errors.check("can't be written");
    if (sqlite3_get_autocommit(database_))
        fail(STG_E_MEDIUMFULL, std::string(errors.name()) + " can't be written: the disk is full.");
    sqlite3_commit_hook(database_, nullptr, nullptr);
    if (dataset_.CommitTransaction() == OGRERR_NONE) return;
    sqlite3_commit_hook(database_, &refuse, nullptr);
    errors.raise("can't be written", STG_E_ACCESSDENIED);  // others read it all the time
}

}  // namespace vexa

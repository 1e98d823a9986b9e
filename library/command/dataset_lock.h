// Keeps the workers of one job from writing the same file beside a dataset at once. The lock is a file named after the
// dataset and the job's tag ("a.tif.w3.ovr.lock"), which exists while a worker holds it. Without a tag there is no
// lock.
#pragma once

#include <vexa/raster_dataset.h>

#include "platform/core/file.h"

#include <optional>
#include <string>

namespace vexa {

std::string completeName(IRasterDataset* dataset);

// The existing file in which a path lies: for an image of a catalog, the catalog's file.
std::string fileOf(std::string path);

class DatasetLock {
public:
    // `ending` is ".ovr.lock" or ".aux.xml.lock".
    DatasetLock(IRasterDataset* dataset, const std::string& tag, const char* ending);
    explicit operator bool() const { return !lock_ || *lock_; }  // false: another worker has the lock

private:
    std::optional<FileLock> lock_;
};

// Deletes locks of this kind in the dataset's folder that are no longer held; false if one can't be deleted.
bool removeStaleLocks(IRasterDataset* dataset, const std::string& ending);

}  // namespace vexa

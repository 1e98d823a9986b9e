// Keeps workers of one job off the files beside a dataset that another of them is writing: a claim named after the
// dataset and the job's tag ("a.tif.w3.ovr.lock"), which is there only as long as somebody is at it. Without a tag nobody
// is kept off.
#pragma once

#include <vexa/raster_dataset.h>

#include "platform/core/file.h"

#include <optional>
#include <string>

namespace vexa {

std::string completeName(IRasterDataset* dataset);

// The dataset's file; parts of one (subdatasets) have their own names in its folder.
std::string fileNameFor(IRasterDataset* dataset);

class DatasetLock {
public:
    // `ending` is ".ovr.lock" or ".aux.xml.lock".
    DatasetLock(IRasterDataset* dataset, const std::string& tag, const char* ending);
    explicit operator bool() const { return !lock_ || *lock_; }  // false: another one is at it

private:
    std::optional<FileLock> lock_;
};

// Takes away the locks of this kind in the dataset's folder that nobody holds any more; false when one resists.
bool removeStaleLocks(IRasterDataset* dataset, const std::string& ending);

}  // namespace vexa

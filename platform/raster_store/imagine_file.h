// Statistics and histograms that programs keep inside of IMAGINE files. GDAL reads them and can't take them out, so their
// entries are unlinked from the tree that such a file is. Nobody may have the file open for changes meanwhile.
#pragma once

#include <string>

namespace vexa {

// True when there were any; false also for files of other formats.
bool dropImagineStatistics(const std::string& path);

}  // namespace vexa

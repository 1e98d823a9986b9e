// What GDAL doesn't do with IMAGINE files, which are trees of entries.
#pragma once

#include <cstdint>
#include <string>

namespace vexa {

// Takes out statistics and histograms that programs keep inside. True when there were any; false also for files of other
// formats. Nobody may have the file open for changes meanwhile.
bool dropImagineStatistics(const std::string& path);

// Where the last pixels end: in the file itself, and in the one beside it that large rasters have them in. 0 without any.
struct ImagineEnds {
    uint64_t inside = 0, beside = 0;
};
ImagineEnds endsOfImagine(const std::string& path);

}  // namespace vexa

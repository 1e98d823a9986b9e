// What GDAL doesn't do with IMAGINE files, which are trees of entries.
#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

namespace vexa {

// Takes out statistics and histograms that programs keep inside. True when there were any; false also for files of other
// formats. Nobody may have the file open for changes meanwhile.
bool dropImagineStatistics(const std::string& path);

// Such a file names itself for its pyramids, or NAME.rrd, and NAME.ige for its pixels when it is large. Under another name it would
// go on to name what belongs to the old one, and GDAL shows, fills and removes whatever is named. So the names inside follow that of
// the file: when it is copied or moved, and before GDAL changes one that others have copied.
class ImagineNames {
public:
    // Writes the names for its next place behind its end, where nobody looks.
    ImagineNames(const std::string& path, const std::string& next);
    void take(const std::string& path) const;  // by now they count; that needs no room on the disk

private:
    struct Words {
        uint32_t entry, data, size;
    };
    std::vector<Words> words_;
};
// Before the file is opened for changes. What it shares with another raster beside it is copied. Gives the name to open it by: through
// a link GDAL may take the raster itself for another one, or not find its pyramids.
std::string ownImagineFiles(const std::string& path);

// Where the last pixels end: in the file itself, and in the one beside it that large rasters have them in. 0 without any.
struct ImagineEnds {
    uint64_t inside = 0, beside = 0;
};
ImagineEnds endsOfImagine(const std::string& path);

// Where the blocks of a packed file lie before somebody writes. One that has grown goes to the end of the file, and the old one is
// still where it was.
class ImagineBlocks {
public:
    explicit ImagineBlocks(const std::string& path);
    void takeBack(const std::string& path) const;  // all that have moved

private:
    std::vector<std::pair<uint32_t, std::string>> tables_;  // with their places in the file
};

}  // namespace vexa

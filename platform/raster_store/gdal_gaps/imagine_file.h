// Operations on IMAGINE files (.img) that GDAL doesn't have. Such a file is a tree of entries.
#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

namespace vexa {

// Deletes statistics and histograms inside of the file. True if there were any; false for other formats. The file must
// not be open for changes.
bool dropImagineStatistics(const std::string& path);

// The WKT of the reference that other programs write beside the file's own description; empty if there is none. Only it
// has the heights, and GDAL doesn't read it for maps with a code: before release 3.10 for a few, then for all.
std::string imagineReference(const std::string& path);

// Changes the names that an IMAGINE file contains. It names the file of its pyramids (itself or NAME.rrd), and for
// large rasters the file of its pixels (NAME.ige). After a copy or move, these would still be the old raster's files,
// which GDAL reads, changes and deletes. So the names must be changed when a file is copied or moved, and before GDAL
// changes a file that another program has copied.
class ImagineNames {
public:
    // Appends the names for the new path `next` to the file, where they have no effect yet.
    ImagineNames(const std::string& path, const std::string& next);
    void take(const std::string& path) const;  // makes the new names valid, which needs no disk space

private:
    struct Words {
        uint32_t entry, data, size;
    };
    std::vector<Words> words_;
};
// Call it before the file is opened for changes. Copies companions that it shares with another raster. Returns the path
// by which to open it: through a symbolic link, GDAL may take it for another raster or not find its pyramids.
std::string ownImagineFiles(const std::string& path);

// The end of the last pixels, in the file itself and in the .ige file of a large raster. 0 if there are none.
struct ImagineEnds {
    uint64_t ownEnd = 0, igeEnd = 0;
};
ImagineEnds endsOfImagine(const std::string& path);

// The positions of a compressed file's blocks before it is changed. A block that has grown is written to the end of the
// file, and its old version stays where it was.
class ImagineBlocks {
public:
    explicit ImagineBlocks(const std::string& path);
    void takeBack(const std::string& path) const;  // restores the old positions of all blocks that have moved

private:
    std::vector<std::pair<uint32_t, std::string>> tables_;  // each with its offset in the file
};

}  // namespace vexa

// Reads and changes the structure of a TIFF file, for operations that GDAL doesn't have. The file is a chain of
// directories, each of which ends with the position of the next one. No other code may have unwritten changes of the
// file.
#pragma once

#include <cpl_vsi.h>

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

class GDALDataset;

namespace vexa {

class TiffFile {
public:
    explicit TiffFile(const std::string& path);
    explicit operator bool() const { return isWhole_ && placeWidth_ > 0; }  // false: another format, or truncated

    size_t placeWidth() const { return placeWidth_; }  // in bytes
    std::string bytes(uint64_t place, size_t count);
    uint64_t number(uint64_t place, size_t width) { return numberIn(bytes(place, width), 0, width); }
    uint64_t numberIn(const std::string& bytes, size_t first, size_t width) const;
    std::string asBytes(uint64_t number, size_t width) const;
    std::string placeAsBytes(uint64_t place) const { return asBytes(place, placeWidth_); }

    static constexpr uint64_t noDirectory = 0;
    uint64_t linkToFirst() const { return placeWidth_; }
    uint64_t entriesOf(uint64_t directory) { return number(directory, countWidth()); }
    uint64_t entryOf(uint64_t directory, uint64_t i) const { return directory + countWidth() + i * entryWidth(); }
    size_t entryWidth() const { return placeWidth_ == 8 ? 20 : 12; }
    uint64_t linkBehind(uint64_t directory) { return entryOf(directory, entriesOf(directory)); }

    // Where a directory has the number of a tag: its position and width. Both are 0 without the tag.
    std::pair<uint64_t, size_t> numberOf(uint64_t directory, uint64_t tag);
    // The number that says whether the directory's image is a reduced one, as a pyramid level.
    std::pair<uint64_t, size_t> kindOf(uint64_t directory) { return numberOf(directory, 254); }

    // Writes all parts, or raises STG_E_WRITEFAULT.
    void write(const std::vector<std::pair<uint64_t, std::string>>& parts);
    void close() { file_.reset(); }  // numberIn and asBytes still work

private:
    struct Closer {
        void operator()(VSILFILE* file) const { VSIFCloseL(file); }
    };
    size_t countWidth() const { return placeWidth_ == 8 ? 8 : 2; }

    std::string path_;
    std::unique_ptr<VSILFILE, Closer> file_;
    size_t placeWidth_ = 0;
    bool isBigEndian_ = false, isWhole_ = true;
};

// The number of a tag in the directory of a TIFF raster, if it has this tag.
std::optional<uint64_t> numberOfTag(GDALDataset& dataset, uint64_t tag);
// True for LZW compression in reverse bit order, as programs before 1990 wrote it. GDAL can read it, but writes new
// blocks in today's order, and no program can read a file with both.
bool hasOldLzw(GDALDataset& dataset);
// True for a compressed image of many rows in a single strip if GDAL reads it row by row. It can't write such rows: with
// one band of bytes, release 3.10 reports success, but the file is destroyed.
bool isInOneStrip(GDALDataset& dataset);

}  // namespace vexa

// A TIFF file as it lies on the disk, for what GDAL doesn't do with it: a chain of directories, each of which ends with the place
// of the next one. Nobody may have changes of the file that aren't written yet.
#pragma once

#include <cpl_vsi.h>

#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

class GDALDataset;

namespace vexa {

class TiffFile {
public:
    explicit TiffFile(const std::string& path);
    explicit operator bool() const { return isWhole_ && wide_ > 0; }  // no: another format, or it ends too early

    size_t placeWidth() const { return wide_; }  // in bytes
    std::string bytes(uint64_t place, size_t count);
    uint64_t number(uint64_t place, size_t width) { return numberIn(bytes(place, width), 0, width); }
    uint64_t numberIn(const std::string& bytes, size_t first, size_t width) const;
    std::string asBytes(uint64_t number, size_t width) const;
    std::string placeAsBytes(uint64_t place) const { return asBytes(place, wide_); }

    static constexpr uint64_t noDirectory = 0;
    uint64_t linkToFirst() const { return wide_; }
    uint64_t entriesOf(uint64_t directory) { return number(directory, countWidth()); }
    uint64_t entryOf(uint64_t directory, uint64_t i) const { return directory + countWidth() + i * entryWidth(); }
    size_t entryWidth() const { return wide_ == 8 ? 20 : 12; }
    uint64_t linkBehind(uint64_t directory) { return entryOf(directory, entriesOf(directory)); }

    // All of it, or raises STG_E_WRITEFAULT.
    void write(const std::vector<std::pair<uint64_t, std::string>>& parts);
    void close() { file_.reset(); }  // numbers are still understood

private:
    struct Closer {
        void operator()(VSILFILE* file) const { VSIFCloseL(file); }
    };
    size_t countWidth() const { return wide_ == 8 ? 8 : 2; }

    std::string path_;
    std::unique_ptr<VSILFILE, Closer> file_;
    size_t wide_ = 0;
    bool isBigEndian_ = false, isWhole_ = true;
};

// Programs of before 1990 put the bits of LZW the other way round. GDAL reads that, but writes today's into the same file, and
// nobody can read such a mixture.
bool hasOldLzw(GDALDataset& dataset);

}  // namespace vexa

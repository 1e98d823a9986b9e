// The catalogue of raster formats as plain values: records out of a data file, and the keys by which a path or a driver
// finds its record. Keys are names, extensions and aliases in any letter case; a later record takes over the keys that
// it shares with an earlier one.
//
// The data file has one format a line: its name, its extension, the pattern of its files, and "writable" or "folder" or
// both:
//     TIFF; TIF; *.tif; writable
#pragma once

#include <vexa/pixel_type.h>

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vexa {

struct FormatRecord {
    std::string name, extension, pattern;
    bool isWritable = false, isFolder = false;
    bool isComplete() const { return !name.empty(); }  // a line without a format names nothing that a path could be
};
FormatRecord parseFormat(std::string_view line);

class FormatCatalog {
public:
    static constexpr size_t most = 512;

    // In place of the records that are there; aliases and the keys of other formats stay.
    void load(std::string_view text);
    bool add(FormatRecord record);  // false when the catalogue is full
    bool addAlias(std::string_view name, std::string_view alias);

    size_t size() const { return count_; }
    const FormatRecord& operator[](size_t index) const { return records_[index]; }  // the first is always there

    // Looks into the file only when its extension doesn't tell enough.
    std::optional<size_t> find(const std::string& path) const;

private:
    std::optional<size_t> findKey(std::string_view key) const;
    void setKey(std::string_view key, size_t index);

    std::vector<FormatRecord> records_ = std::vector<FormatRecord>(1);
    size_t count_ = 0;  // of those that are listed; others are still found by their keys
    std::map<std::string, size_t, std::less<>> keys_;
};

// The requested type when the format stores it, else the next larger one that it does. `toCreate`: the format must be
// able to begin with nothing but the type.
std::optional<rstPixelType> storedPixelType(std::string_view format, rstPixelType type, int32_t bands, bool toCreate);

}  // namespace vexa

// The catalogue of raster formats as plain values: records from a data file, and keys by which a path or a driver finds
// its record. Keys are names, extensions and aliases in any letter case. A later record takes over the keys that it
// shares with an earlier one.
//
// The data file has one format a line: name, extension, file pattern, and "writable" or "folder" or both:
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
    bool isComplete() const { return !name.empty(); }  // a record without a name matches no path
};
FormatRecord parseFormat(std::string_view line);

class FormatCatalog {
public:
    static constexpr size_t maxFormats = 512;

    // Replaces the current records; aliases and the keys of formats that aren't in the text stay.
    void load(std::string_view text);
    bool add(FormatRecord record);  // false when the catalogue is full
    bool addAlias(std::string_view name, std::string_view alias);

    size_t size() const { return count_; }
    const FormatRecord& operator[](size_t index) const { return records_[index]; }  // the first is always there

    // Reads the file only when its extension leaves the format open.
    std::optional<size_t> find(const std::string& path) const;

private:
    std::optional<size_t> findKey(std::string_view key) const;
    void setKey(std::string_view key, size_t index);

    std::vector<FormatRecord> records_ = std::vector<FormatRecord>(1);
    size_t count_ = 0;  // of the listed records; those beyond can still be found by key
    std::map<std::string, size_t, std::less<>> keys_;
};

// The requested type if the format stores it, else the next larger type that it does. `toCreate`: the format must also
// be able to create an empty file of this type.
std::optional<rstPixelType> storedPixelType(std::string_view format, rstPixelType type, int32_t bands, bool toCreate);

}  // namespace vexa

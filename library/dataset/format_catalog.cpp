/*
 * Finds the format record that belongs to a path, and the pixel type with which a format can store
 * given data. Loading parses the text line by line into records and enters names, extensions and
 * driver names as upper-case keys that lead to record indexes. A search tries the extension first
 * and asks the driver only when that doesn't settle the format. The choice of a pixel type uses a
 * fixed table and is independent of the loaded records.
 */
#include "dataset/format_catalog.h"

#include "platform/com/text.h"
#include "platform/core/file.h"
#include "platform/core/path.h"
#include "platform/raster_store/formats.h"
#include "platform/raster_store/path_tests.h"

#include <algorithm>

namespace vexa {
namespace {

// Changes ASCII letters only, whatever the locale; other bytes stay as they are.
std::string upperCase(std::string_view text) {
    std::string upper(text);
    for (char& c : upper)
        if (c >= 'a' && c <= 'z') c = static_cast<char>(c - 32);
    return upper;
}

// The driver's name for the format of an extension.
struct DriverName {
    // Extensions are compared with upper-case text, so they must be written in upper case here.
    // Where several share a driver, as DT0, DT1 and DT2 do, the one loaded last gets the driver's
    // key.
    std::string_view extension, driver;
};
constexpr DriverName driverNames[] = {
    {"JPG", "JFIF"}, {"JP2", "JP2KAK"}, {"TIF", "GTIFF"},    {"IMG", "HFA"},     {"PIX", "PCIDSK"},
    {"GN1", "RPF"},  {"DDF", "SDTS"},   {"BIL", "EHDR"},     {"DEM", "USGSDEM"}, {"DT0", "DTED"},
    {"DT1", "DTED"}, {"DT2", "DTED"},   {"MAP", "PCRASTER"}, {"ASC", "AAIGRID"},
};

// Extensions to which a driver is restricted: these drivers would open any file that looks like theirs.
struct OwnExtensions {
    // The driver's name is compared exactly, letter case included.
    std::string_view driver, extensions;
};
constexpr OwnExtensions ownExtensions[] = {{"EHdr", "BIL BIP BSQ"}, {"GTiff", "TIFF TFF"}, {"HFA", "IMG"}};

// Turns "a.tif" into "TIF". Without an extension, the file itself decides between a grid, a cache
// and "<>" for anything else; if there is no such file, the key is empty.
std::string keyOf(const std::string& path) {
    const std::string extension = extensionOf(path);
    if (extension.size() >= 2) {
        const std::string key = upperCase(extension.substr(1));
        return key == "XYZ" ? "" : key;
    }
    if (!fileExists(path)) return "";
    return IsVexaGrid(path) ? "GRID" : IsVEXACacheDataset(path) ? "CACHE" : "<>";
}

enum : uint8_t { oneBand = 1, threeBands = 2, otherBands = 4, creatable = 8, all = 15 };

// What a format can do with a range of pixel types.
struct Capability {
    std::string_view format;
    rstPixelType firstType, lastType;
    uint8_t can;
};
// A format may have several rows, and the first that fits wins, so its rows must go from smaller
// to larger types. With the F32 row of RST first, a request for PT_U8 would get PT_F32.
constexpr Capability capabilities[] = {
    {"IMG", PT_U1, PT_CF64, all},
    {"TIF", PT_U1, PT_CS32, all},
    {"GRID", PT_U1, PT_F32, all},
    {"BMP", PT_U8, PT_U8, oneBand | threeBands | creatable},
    {"JPG", PT_U8, PT_S16, oneBand | threeBands},
    {"JP2", PT_U1, PT_F32, oneBand | threeBands | otherBands},
    {"GIF", PT_U8, PT_U8, oneBand},
    {"PNG", PT_U8, PT_U16, oneBand | threeBands | otherBands},
    {"RST", PT_U8, PT_S16, oneBand | threeBands | creatable},
    {"RST", PT_F32, PT_F32, oneBand | threeBands | creatable},
    {"HDF", PT_U8, PT_F64, all},
    {"BIL", PT_U1, PT_F32, all},
    {"BSQ", PT_U1, PT_F64, all},
    {"BIP", PT_U8, PT_F64, all},
    {"ASC", PT_U1, PT_S16, oneBand},
    {"ASC", PT_S32, PT_F32, oneBand},
    {"NTF", PT_U8, PT_CF32, all},
    {"DT0", PT_S16, PT_S16, oneBand},
    {"DT1", PT_S16, PT_S16, oneBand},
    {"DT2", PT_S16, PT_S16, oneBand},
    {"DAT", PT_U1, PT_F64, all},
    {"TIFF", PT_U1, PT_CS32, all},
    {"JPEG", PT_U8, PT_U16, oneBand | threeBands},
    {"JPEG2000", PT_U8, PT_S16, oneBand | threeBands | otherBands},
    {"NITF", PT_U8, PT_F64, all},
    {"MRF", PT_U1, PT_F64, all},
    {"CRF", PT_U1, PT_CS32, all},
    {"CACHE", PT_U1, PT_CS32, all},
    {"MEM", PT_U1, PT_CS32, all},
    {"IMAGINE Image", PT_U1, PT_CF64, all},
    {"DTED", PT_S16, PT_S16, oneBand},
    {"ENVI", PT_U1, PT_F64, all},
    {"COG", PT_U1, PT_CS32, all},
    {"JXL", PT_U8, PT_F32, all},
    {"WEBP", PT_U8, PT_S8, all},
    {"AVIF", PT_U8, PT_U16, all},
};

}  // namespace

FormatRecord parseFormat(std::string_view line) {
    const std::vector<std::string> parts = splitList(line, ";");
    // A line with too few parts gives a record without a name, which gets no keys.
    if (parts.size() < 3) return {};
    FormatRecord record{parts[0], parts[1], parts[2]};
    for (const std::string& word : splitList(parts.size() > 3 ? parts[3] : "", " ")) {
        record.isWritable |= word == "writable";
        record.isFolder |= word == "folder";
    }
    return record;
}

void FormatCatalog::load(std::string_view text) {
    // Only the count is reset. The old records stay in place so that keys which lead beyond the
    // new count remain valid.
    count_ = 0;
    while (!text.empty()) {
        const size_t end = std::min(text.find('\n'), text.size());
        const FormatRecord record = parseFormat(text.substr(0, end));
        text.remove_prefix(std::min(end + 1, text.size()));
        // Incomplete lines are added, too, so the index of a record is the number of its line,
        // counted from 0.
        if (!add(record)) return;
        const std::string extension = upperCase(record.extension);
        // For these two the file extension is taken from the pattern: "*.abc" gives the key ABC.
        if ((extension == "ENVI" || extension == "INGR") && record.pattern.size() > 2)
            setKey(record.pattern.substr(2), count_ - 1);
        for (const DriverName& one : driverNames)
            if (one.extension == extension) setKey(one.driver, count_ - 1);
    }
}

bool FormatCatalog::add(FormatRecord record) {
    if (count_ == maxFormats) return false;
    if (count_ == records_.size()) records_.emplace_back();
    // Removes the keys of another format that had this index before.
    if (!equalNoCase(records_[count_].name, record.name))
        std::erase_if(keys_, [&](const auto& key) { return key.second == count_; });
    // The name of the old record is compared before this line replaces it. A format that keeps its
    // index thereby keeps its aliases.
    records_[count_] = std::move(record);
    ++count_;
    if (records_[count_ - 1].isComplete()) {
        setKey(records_[count_ - 1].name, count_ - 1);
        setKey(records_[count_ - 1].extension, count_ - 1);
    }
    return true;
}

bool FormatCatalog::addAlias(std::string_view name, std::string_view alias) {
    const std::optional<size_t> known = findKey(name);
    // Unlike setKey, this leaves an existing key alone. The result tells whether the name is
    // known, not whether the alias was entered.
    if (known) keys_.try_emplace(upperCase(alias), *known);
    return known.has_value();
}

std::optional<size_t> FormatCatalog::findKey(std::string_view key) const {
    const auto found = keys_.find(upperCase(key));
    return found == keys_.end() ? std::nullopt : std::optional(found->second);
}
void FormatCatalog::setKey(std::string_view key, size_t index) { keys_[upperCase(key)] = index; }

std::optional<size_t> FormatCatalog::find(const std::string& path) const {
    // A companion file of a raster may have the extension of a raster format by chance.
    if (fileExists(path) && !isRasterPath(path)) return std::nullopt;
    const std::string key = keyOf(path);
    const std::optional<size_t> byExtension = findKey(key);
    // These two extensions don't settle the format even when they are known, so the driver has to
    // look at the file.
    if (byExtension && key != "IMG" && key != "RAW") return byExtension;

    const std::string driver = driverOf(path);
    if (driver.empty()) return byExtension;
    std::optional<size_t> byDriver = findKey(driver);
    // The driver's short name failed, so its long format name gets a try.
    if (!byDriver) byDriver = findKey(formatNameOf(driver));
    if (!byDriver) {
        const std::optional<size_t> anyText = findKey("XYZ");
        return anyText ? anyText : byExtension;
    }
    for (const OwnExtensions& own : ownExtensions)
        if (own.driver == driver && own.extensions.find(key) == std::string_view::npos) return std::nullopt;
    return byDriver;
}

std::optional<rstPixelType> storedPixelType(std::string_view format, rstPixelType type, int32_t bands, bool toCreate) {
    if (type < PT_U1 || type > PT_CS32) return std::nullopt;
    // A count of zero or less asks for no band ability, so rows aren't ruled out by bands.
    const int forBands = bands == 1 ? oneBand : bands == 3 ? threeBands : bands > 0 ? otherBands : 0;
    const int needed = forBands | (toCreate ? creatable : 0);
    for (const Capability& row : capabilities) {
        if (!equalNoCase(row.format, format) || (row.can & needed) != needed) continue;
        // Raises the type to the start of the row: JPG turns PT_U1 into PT_U8. For RST, PT_S32
        // lies beyond the first row and becomes PT_F32 in the second.
        rstPixelType found = std::max(type, row.firstType);
        if (type == PT_U8 && found == PT_S8) ++found;  // as signed bytes, values above 127 would be lost
        if (found <= row.lastType) return found;
    }
    return std::nullopt;
}

}  // namespace vexa

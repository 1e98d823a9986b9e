/*
 * Edits single values in header files as text and leaves the rest as it is. Each function derives
 * the header's path from the raster's, reads the file whole, and replaces it only once the line
 * has been found and needs the change. They share nothing but the files, so a second call with the
 * same arguments finds nothing left to do.
 */
#include "platform/raster_store/gdal_gaps/plain_header.h"

#include "platform/com/numbers.h"
#include "platform/core/file.h"
#include "platform/core/path.h"

#include <cmath>

namespace vexa {
namespace {

struct Header {
    const char *extension, *name;  // of the value
};
constexpr Header headers[] = {{"hdr", "NODATA "}, {"rdc", "flag value  :"}, {"ers", "NullCellValue\t="}};

}  // namespace

bool correctNoData(const std::string& raster, double value, bool replacesOthers) {
    for (const auto& [extension, name] : headers) {
        const std::string path = withExtension(raster, extension);
        std::string text;
        const bool isHeaderItself = hasExtension(raster, ".ers");
        // A raster that ends with .ers is its own header, and no other is tried for it. For
        // others, a path equal to the raster's is skipped, so that cells are never edited as text.
        if ((path == raster) != isHeaderItself || !readFileIfThere(path, text)) continue;
        const size_t word = text.find(name);
        // The name must begin a line or follow a tab; otherwise it is the end of a longer one.
        if (word == std::string::npos || (word > 0 && text[word - 1] != '\n' && text[word - 1] != '\t')) continue;
        const size_t start = word + std::string_view(name).size(),
                     end = std::min(text.find_first_of("\r\n", start), text.size());
        // For -2147483648 the tolerance is about 2147, so -2147483600 is corrected and -9999
        // stays, unless `replacesOthers` is set. For a value of 0 the tolerance is 0.
        double told = 0;
        if (!readNumber(text.substr(start, end - start), told) || told == value ||
            !(replacesOthers || std::abs(told - value) <= 1e-6 * std::abs(value)))
            continue;
        text.replace(start, end - start, " " + numberText(value));
        replaceFile(path, text);
        return true;
    }
    return false;
}

bool dropNoData(const std::string& raster) {
    const std::string path = withExtension(raster, "hdr");
    std::string text;
    if (path == raster || !readFileIfThere(path, text)) return false;
    const size_t line = text.find(text.starts_with("ENVI") ? "\ndata ignore value =" : "\nNODATA ");
    if (line == std::string::npos) return false;
    // Erases the break before the line but keeps the one after it. If there is none, the text is
    // erased to its end.
    replaceFile(path, text.erase(line, text.find('\n', line + 1) - line));
    return true;
}

bool correctFeet(const std::string& raster, double metres) {
    constexpr std::string_view feet = "units=Feet}", surveyFeet = "units=US Survey Feet}";
    const std::string path = withExtension(raster, "hdr");
    std::string text;
    // The two feet differ by about 6e-7 metres, so the tolerance of 1e-9 tells them apart.
    if (path == raster || std::abs(metres - 1200.0 / 3937) > 1e-9 || !readFileIfThere(path, text)) return false;
    const size_t line = text.find("\nmap info ="), unit = text.find(feet, line);
    // The unit must be in the line of the map info, not in a later one.
    if (!text.starts_with("ENVI") || unit == std::string::npos || unit > text.find('\n', line + 1)) return false;
    replaceFile(path, text.replace(unit, feet.size(), surveyFeet));
    return true;
}

}  // namespace vexa

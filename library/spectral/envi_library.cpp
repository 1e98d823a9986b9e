/*
 * Turns a binary file of spectra and the text header beside it into an EnviLibrary. The header is
 * located first and parsed into a map with lower-case keys, and its dimensions are checked before
 * the binary file is read. The data type code then selects the C++ type with which the values are
 * decoded, one after the other, into doubles. Problems found here raise E_FAIL, so a caller gets a
 * complete library or none.
 */
#include "spectral/envi_library.h"

#include "platform/com/numbers.h"
#include "platform/com/text.h"
#include "platform/core/file.h"
#include "platform/core/path.h"
#include "platform/raster_core/plane_view.h"
#include "spectral/readable_text.h"
#include "spectral/wavelengths.h"

#include <algorithm>

namespace vexa {
namespace {

std::string_view trimmed(std::string_view text) {
    constexpr std::string_view blanks = " \t\r\n";
    // For text of blanks only, `first` becomes the size, and npos + 1 wraps to 0. The length wraps
    // as well, but substr at the very end still gives an empty view.
    const size_t first = std::min(text.find_first_not_of(blanks), text.size());
    return text.substr(first, text.find_last_not_of(blanks) + 1 - first);
}

// Parses "key = value" lines. A value in braces may continue over several lines.
class Header {
public:
    explicit Header(const std::string& path) {
        // `all` must outlive the loop, because `text` is only a view that shrinks from the front.
        const std::string all = readableText(readFile(path));
        std::string_view text = all;
        if (!text.starts_with("ENVI")) fail(E_FAIL, path + " is no ENVI header.");
        while (!text.empty()) {
            const size_t lineEnd = std::min(text.find('\n'), text.size()), equals = text.find('=');
            // Lines without "=" are skipped, among them the leading "ENVI" line and whatever
            // follows a closing brace. `equals` is searched in the whole rest, so it may lie on a
            // later line or be npos; both are at least `lineEnd`.
            if (equals >= lineEnd || text.front() == ';') {
                text.remove_prefix(std::min(lineEnd + 1, text.size()));
                continue;
            }
            const std::string key = lowerCase(trimmed(text.substr(0, equals)));
            text.remove_prefix(equals + 1);
            // Line breaks don't count as blanks here. Otherwise an empty value would take the next
            // line as its own.
            const size_t brace = std::min(text.find_first_not_of(" \t"), text.size());
            const bool list = text.substr(brace).starts_with('{');
            // Without a closing brace, the list extends to the end of the text.
            const size_t end = std::min(text.find(list ? '}' : '\n', brace), text.size());
            // A key that occurs again replaces the earlier value.
            values_[key] = trimmed(list ? text.substr(brace + 1, end - brace - 1) : text.substr(0, end));
            text.remove_prefix(std::min(end + 1, text.size()));
        }
    }

    bool has(const char* key) const { return values_.contains(key); }
    std::string text(const char* key) const {
        const auto found = values_.find(key);
        return found == values_.end() ? std::string() : found->second;
    }
    int64_t integer(const char* key, int64_t otherwise) const { return has(key) ? parseInteger(text(key)) : otherwise; }
    int64_t integer(const char* key) const {
        if (!has(key)) fail(E_FAIL, std::string("The header doesn't tell the ") + key + ".");
        return parseInteger(text(key));
    }
    std::vector<std::string> list(const char* key) const {
        if (!has(key)) fail(E_FAIL, std::string("The header doesn't tell the ") + key + ".");
        std::vector<std::string> items;
        const std::string all = text(key);
        // A trailing comma adds no item, but an empty place between two commas does: "a,,b," gives
        // "a", "" and "b".
        for (std::string_view rest = all; !trimmed(rest).empty();) {
            const size_t comma = std::min(rest.find(','), rest.size());
            items.emplace_back(trimmed(rest.substr(0, comma)));
            rest.remove_prefix(std::min(comma + 1, rest.size()));
        }
        return items;
    }

private:
    std::map<std::string, std::string> values_;
};

std::string headerOf(const std::string& path) {
    // For "x.sli" this tries "x.hdr", "x.sli.hdr" and "x.HDR". A candidate equal to the path
    // itself is passed over, so that a data file is never taken for its own header.
    for (const std::string& header : {withExtension(path, ".hdr"), path + ".hdr", withExtension(path, ".HDR")})
        if (header != path && fileExists(header)) return header;
    fail(E_FAIL, "There is no header beside " + path + ".");
}

// Calls work(std::type_identity<T>{}) with the type for a header's type code.
template<class Work> void visitType(int64_t code, Work&& work) {
    switch (code) {
        case 1: return work(std::type_identity<uint8_t>{});
        case 2: return work(std::type_identity<int16_t>{});
        case 3: return work(std::type_identity<int32_t>{});
        case 4: return work(std::type_identity<float>{});
        case 5: return work(std::type_identity<double>{});
        case 12: return work(std::type_identity<uint16_t>{});
        case 13: return work(std::type_identity<uint32_t>{});
        case 14: return work(std::type_identity<int64_t>{});
        case 15: return work(std::type_identity<uint64_t>{});
        default: fail(E_FAIL, "Spectra of data type " + std::to_string(code) + " can't be read.");
    }
}

// The bytes are copied first, since a header offset may leave them unaligned for T. Reversing
// big-endian bytes presumes a little-endian machine. 64-bit integers beyond 2^53 are rounded to
// the nearest double.
template<class T> double numberAt(const char* bytes, bool bigEndian) {
    char own[sizeof(T)];
    std::copy_n(bytes, sizeof(T), own);
    if (bigEndian) std::reverse(own, own + sizeof(T));
    T value;
    std::memcpy(&value, own, sizeof(T));
    return static_cast<double>(value);
}

}  // namespace

EnviLibrary readEnviLibrary(const std::string& path) {
    const Header header(headerOf(path));
    EnviLibrary library;
    for (const std::string& item : header.list("wavelength")) library.wavelengths.push_back(parseNumber(item));
    const bool hasUnits = header.has("wavelength units");
    // With neither units nor wavelengths the default stays, but such a header fails the channel
    // check below anyway.
    if (hasUnits || !library.wavelengths.empty())
        library.units = unitsOf(hasUnits ? header.text("wavelength units") : "", library.wavelengths);
    const std::vector<std::string> names = header.list("spectra names");

    // The library is laid out like an image of one band: a line is a spectrum, and a sample is a
    // channel.
    const int64_t channels = header.integer("samples"), spectra = header.integer("lines");
    const int64_t offset = header.integer("header offset", 0);
    if (header.integer("bands", 1) != 1 || header.integer("file compression", 0) != 0)
        fail(E_FAIL, path + " isn't stored as spectral libraries are.");
    // This also rules out zero and negative channel counts, which the division in the size check
    // below relies on.
    if (channels != static_cast<int64_t>(library.wavelengths.size()) || channels == 0)
        fail(E_FAIL, "The header has " + std::to_string(library.wavelengths.size()) + " wavelengths for " +
                         std::to_string(channels) + " channels.");

    const std::string content = readFile(path);
    const auto size = static_cast<int64_t>(content.size());
    const bool bigEndian = header.integer("byte order", 0) == 1;
    visitType(header.integer("data type"), [&](auto type) {
        using T = typename decltype(type)::type;
        // Dividing the size avoids the overflow that multiplying large header values could cause.
        // With 100 bytes, no offset, 4-byte floats and 5 channels, 100 / 4 / 5 allows up to 5
        // spectra. Surplus bytes at the end are ignored.
        if (spectra < 0 || offset < 0 || offset > size ||
            (size - offset) / static_cast<int64_t>(sizeof(T)) / channels < spectra)
            fail(E_FAIL, path + " is shorter than its header says.");
        const char* next = content.data() + offset;
        for (size_t i = 0; i < static_cast<size_t>(spectra); ++i) {
            auto& spectrum = library.spectra.emplace_back();
            // Spectra beyond the list of names keep an empty name, and surplus names are ignored.
            if (i < names.size()) spectrum.name = names[i];
            for (int64_t channel = 0; channel < channels; ++channel, next += sizeof(T))
                spectrum.values.push_back(numberAt<T>(next, bigEndian));
        }
    });
    return library;
}

}  // namespace vexa

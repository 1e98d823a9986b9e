/*
 * Builds spectra and band sets from USGS records, combining what the file's name tells with what
 * its lines hold. The name goes through partsOf, which finds the library's prefix and splits the
 * rest at underscores. The text goes through parseRecord, whose title still points into the string
 * that the caller keeps. The readEntryFile functions then move the numbers into the entry and take
 * the record number from the title. A spectrum is named without opening its file, while a band set
 * needs the numbers for its count and range.
 */
#include "spectral/record_file.h"

#include "platform/com/error.h"
#include "platform/core/file.h"
#include "platform/core/path.h"
#include "spectral/readable_text.h"
#include "spectral/usgs_names.h"

#include <charconv>

namespace vexa {
namespace {

// The number at the start of a line, ignoring what follows; 0 if there is none.
double leadingNumber(std::string_view line) {
    // In a line of blanks nothing is found, and min turns npos into the line's length, so that
    // remove_prefix stays within the line.
    line.remove_prefix(std::min(line.find_first_not_of(" \t\v\f\r"), line.size()));
    // from_chars accepts a minus sign but no plus sign.
    if (line.starts_with('+')) line.remove_prefix(1);
    double number = 0;
    // Leaves the number at 0 if it can't be read or is out of range. A carriage return after the
    // digits just ends the number.
    std::from_chars(line.data(), line.data() + line.size(), number);
    return number;
}

struct Record {
    std::string_view title;
    std::vector<double> numbers;
};

// The title refers to `text`, which must outlive the record.
Record parseRecord(std::string_view text) {
    text = text.substr(0, text.find_last_not_of(" \t\v\f\r\n") + 1);  // ignores empty lines at the end
    // Text of blanks ends here too, since npos + 1 is 0 in the line above.
    if (text.empty()) fail(E_FAIL, "The file is empty.");
    Record record;
    const auto nextLine = [&] {
        const size_t end = std::min(text.find('\n'), text.size());
        const std::string_view line = text.substr(0, end);
        // The last line may have no line break; then end is the size, and end + 1 would be past
        // the end of the text.
        text.remove_prefix(std::min(end + 1, text.size()));
        return line;
    };
    record.title = nextLine();
    while (!text.empty()) record.numbers.push_back(leadingNumber(nextLine()));
    return record;
}

// Takes "1234" from "splib07a Record=1234: Stone X1". If the colon comes before the equals sign,
// the number runs to the end of the title.
void takeRecordNumber(SpectralEntry& entry, std::string_view title) {
    const size_t equals = title.find('='), colon = title.find(':');
    if (equals == std::string_view::npos || colon == std::string_view::npos)
        fail(E_FAIL, "The title line doesn't tell the record's number.");
    entry.characteristics["Record"] =
        colon > equals ? title.substr(equals + 1, colon - equals - 1) : title.substr(equals + 1);
}

struct NameParts {
    const FilePrefix* prefix;
    std::vector<std::string> parts;
};
// The stem "splib07a_Stone_X1_BECKa_AREF" gives Stone, X1, BECKa and AREF, as the prefix includes
// its underscore.
NameParts partsOf(const std::string& path) {
    const std::string stem = stemOf(path);
    const FilePrefix* prefix = FindFilePrefix(stem);
    if (!prefix) fail(E_FAIL, stem + " isn't named like a file of the library.");
    return {prefix, SplitString(std::string_view(stem).substr(prefix->text.size()), "_")};
}
void addCharacteristics(SpectralEntry& entry, const std::string& path, const FilePrefix& prefix) {
    entry.characteristics["Source"] = path;
    entry.characteristics["FilePrefix"] = prefix.text;
    entry.characteristics["SpectralType"] = std::to_string(static_cast<int>(prefix.set));
}

void nameEntry(BandSet& bands, const std::string& path, const Record& record) {
    const auto [prefix, parts] = partsOf(path);
    if (parts.size() < (prefix->bySpectrometer() ? 2 : 1)) fail(E_FAIL, "The file's name doesn't tell a sensor.");
    bands.measure(record.numbers);
    addCharacteristics(bands, path, *prefix);
    std::string_view name = prefix->sensor;
    if (prefix->bySpectrometer()) {
        bands.characteristics["Spectrometer"] = parts[1];
        name = spectrometerName(parts[1]);
    }
    // Without a known sensor name the entry keeps the name it had.
    if (!name.empty()) bands.name = name;
}

}  // namespace

// Wavelengths that isMeasured rejects are counted as bands but don't affect the range. Both limits
// stay -1 if none is measured.
void BandSet::measure(const std::vector<double>& all) {
    count = static_cast<int32_t>(all.size());
    minimum = maximum = -1;
    bool first = true;
    for (double wavelength : all) {
        if (!isMeasured(wavelength)) continue;
        minimum = first ? wavelength : std::min(minimum, wavelength);
        maximum = first ? wavelength : std::max(maximum, wavelength);
        first = false;
    }
}

void nameEntry(Spectrum& spectrum, const std::string& path) {
    const auto [prefix, parts] = partsOf(path);
    if (parts.size() < 2) fail(E_FAIL, "The file's name tells neither spectrometer nor measurement.");
    spectrum.name.clear();
    for (const std::string& part : parts) spectrum.name += (spectrum.name.empty() ? "" : " ") + part;
    spectrum.name = readableText(spectrum.name);
    addCharacteristics(spectrum, path, *prefix);
    spectrum.characteristics["Chapter"] = std::to_string(GetChapterNumber(splitPath(path).folder));
    // Found from the end, because the specimen's title before it can have several parts.
    const auto spectrometer = SplitSpectrometerCode(parts[parts.size() - 2]);
    if (!spectrometer) fail(E_FAIL, "The spectrometer " + parts[parts.size() - 2] + " isn't known.");
    spectrum.characteristics["Spectrometer"] = spectrometer->code;
    spectrum.characteristics["SpectralPurity"] = spectrometer->purity;
    if (measurementOf(parts.back()) != parts.back()) fail(E_FAIL, "The measurement " + parts.back() + " isn't known.");
    spectrum.characteristics["MeasurementType"] = parts.back();
}

void readEntryFile(Spectrum& spectrum, const std::string& path) {
    nameEntry(spectrum, path);
    const std::string text = readFile(path);
    Record record = parseRecord(text);
    spectrum.values = std::move(record.numbers);
    takeRecordNumber(spectrum, record.title);
}

void nameEntry(BandSet& bands, const std::string& path) {
    const std::string text = readFile(path);
    nameEntry(bands, path, parseRecord(text));
}

void readEntryFile(BandSet& bands, const std::string& path) {
    const std::string text = readFile(path);
    Record record = parseRecord(text);
    // Must come before the numbers are moved away, since it measures them.
    nameEntry(bands, path, record);
    bands.wavelengths = std::move(record.numbers);
    takeRecordNumber(bands, record.title);
}

}  // namespace vexa

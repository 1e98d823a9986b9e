/*
 * Converts spectra and band sets to and from JSON objects. The writers set their members in the
 * target one by one and leave its other members alone. The readers fetch each member through
 * helpers that raise an error with the member's name, fill a new entry, and move it to the
 * caller's only at the end, so that a failure leaves the caller's entry as it was.
 */
#include "spectral/entry_json.h"

#include "platform/com/activation.h"
#include "platform/com/numbers.h"
#include "platform/com/text.h"

#include <nlohmann/json.hpp>

#include <optional>

namespace vexa {
namespace {

// Indexed by the unit's constant, so the order must match the values of Micrometers and
// Nanometers.
constexpr const char* unitNames[] = {"Micrometers", "Nanometers"};

Json numberJson(double value) { return std::isfinite(value) ? Json(value) : Json(numberText(value)); }
// An empty result means that the item is neither a number, null nor readable text. The caller
// decides what follows: a single member is refused, an item of a list is skipped.
std::optional<double> numberOf(const Json& json) {
    double value = std::nan("");
    if (json.is_number()) return json.get<double>();
    if (json.is_null() || (json.is_string() && readNumber(json.get_ref<const std::string&>(), value))) return value;
    return std::nullopt;
}

// The reference points into `source`, which must outlive it.
const Json& member(const Json& source, const char* name) {
    const auto found = source.find(name);
    if (found == source.end()) fail(E_FAIL, std::string("The member ") + name + " is missing.");
    return *found;
}
[[noreturn]] void refuse(const char* name) { fail(E_FAIL, std::string("The member ") + name + " can't be read."); }

std::string textOf(const Json& source, const char* name) {
    const Json& text = member(source, name);
    if (!text.is_string()) refuse(name);
    return text.get<std::string>();
}
Guid idOf(const Json& source, const char* name) {
    Guid id;
    if (!parseGuid(textOf(source, name), id)) refuse(name);
    return id;
}
double numberOf(const Json& source, const char* name) {
    const std::optional<double> number = numberOf(member(source, name));
    if (!number) refuse(name);
    return *number;
}
// Null keeps its place as not-a-number, while unreadable items are left out: [1, null, true] gives
// two numbers.
std::vector<double> numbersOf(const Json& source, const char* name) {
    const Json& list = member(source, name);
    if (!list.is_array()) refuse(name);
    std::vector<double> numbers;
    numbers.reserve(list.size());
    for (const Json& item : list)
        if (const std::optional<double> number = numberOf(item)) numbers.push_back(*number);
    return numbers;
}
Json listOf(const std::vector<double>& numbers) {
    Json list = Json::array();
    for (double number : numbers) list.push_back(numberJson(number));
    return list;
}

void writeCharacteristics(Json& target, const SpectralEntry& entry) {
    Json& texts = target["Characteristics"] = Json::object();
    for (const auto& [name, text] : entry.characteristics) texts[name] = text;
}
void readCommon(const Json& source, const char* idName, SpectralEntry& entry) {
    entry.id = idOf(source, idName);
    // An entry must have an ID of its own, so all zeros are refused here, though they are allowed
    // for the sensor of a sample.
    if (entry.id == Guid{}) refuse(idName);
    entry.name = textOf(source, "Name");
    const auto texts = source.find("Characteristics");
    // Characteristics are optional, so their absence is no error.
    if (texts == source.end() || !texts->is_object()) return;
    for (const auto& [name, text] : texts->items())
        if (!name.empty() && text.is_string()) entry.characteristics[name] = text.get<std::string>();
}

}  // namespace

void writeEntry(Json& target, const Spectrum& spectrum, bool characteristics) {
    target["SampleId"] = toText(spectrum.id);
    target["Name"] = spectrum.name;
    target["SensorId"] = toText(spectrum.sensorId);
    target["ReflectanceData"] = listOf(spectrum.values);
    target["ScaleFactor"] = numberJson(spectrum.scaleFactor);
    if (characteristics) writeCharacteristics(target, spectrum);
}

void readEntry(const Json& source, Spectrum& spectrum) {
    Spectrum read;
    readCommon(source, "SampleId", read);
    read.sensorId = idOf(source, "SensorId");  // all zeros if the sample has no sensor
    read.values = numbersOf(source, "ReflectanceData");
    read.scaleFactor = numberOf(source, "ScaleFactor");
    spectrum = std::move(read);
}

void writeEntry(Json& target, const BandSet& bands, bool characteristics) {
    target["SensorId"] = toText(bands.id);
    target["Name"] = bands.name;
    target["Wavelengths"] = listOf(bands.wavelengths);
    target["MinWavelength"] = numberJson(bands.minimum);
    target["MaxWavelength"] = numberJson(bands.maximum);
    target["WavelengthCount"] = bands.count;
    // Any unit other than Micrometers is written as Nanometers.
    target["WavelengthUnits"] = unitNames[bands.units != Micrometers];
    if (characteristics) writeCharacteristics(target, bands);
}

void readEntry(const Json& source, BandSet& bands) {
    BandSet newBands;
    readCommon(source, "SensorId", newBands);
    newBands.wavelengths = numbersOf(source, "Wavelengths");
    const std::string units = textOf(source, "WavelengthUnits");
    // Whatever isn't nanometers is first taken for micrometers, and the next line then compares
    // the name. So "nanometers" passes in any case of letters, while "Feet" is refused.
    newBands.units = equalNoCase(units, unitNames[Nanometers]) ? Nanometers : Micrometers;
    if (!equalNoCase(units, unitNames[newBands.units])) refuse("WavelengthUnits");
    newBands.minimum = numberOf(source, "MinWavelength");
    newBands.maximum = numberOf(source, "MaxWavelength");
    const double count = numberOf(source, "WavelengthCount");
    // Written as a negated range so that not-a-number is refused, too. Converting such a value or
    // one out of range to an integer would be undefined. A fraction is cut off: 7.9 becomes 7.
    if (!(count >= INT32_MIN && count <= INT32_MAX)) refuse("WavelengthCount");
    newBands.count = static_cast<int32_t>(count);
    bands = std::move(newBands);
}

}  // namespace vexa

/*
 * Joins two stores into one set of typed properties: the raster's metadata, which holds plain
 * texts, and a JSON list in the companion file. Reading starts from the metadata and lets the list
 * convert or replace what it found. Writing splits a value the other way and keeps both stores in
 * step, so that no old spelling or type of the same name is left behind in either.
 */
#include "platform/raster_store/key_properties.h"

#include "platform/com/text.h"
#include "platform/core/fields.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_store/aux_file.h"
#include "platform/raster_store/path_tests.h"
#include "platform/raster_store/products/radar_properties.h"

#include <nlohmann/json.hpp>
#include <pugixml.hpp>

#include <sstream>

namespace vexa {
namespace {

constexpr auto elementName = "KeyProperties";

// The element in the companion holds a JSON array with entries like {"band": 1, "name": "Wavelength", "type": 5}.
// Entries for values that aren't texts or numbers have a "value" instead of a type. What is damaged counts as missing.
Json storedIn(const std::string& path) {
    const std::optional<std::string> element = auxElement(path, elementName);
    pugi::xml_document document;
    Json entries = Json::array();
    if (!element || !document.load_string(element->c_str())) return entries;
    try {
        // `value` of a JSON object raises if the member has another type than the default.
        // Checking both members here lets `isOf` read them without that. An entry without a band
        // passes and counts as band 0.
        for (Json& entry : parseJson(document.document_element().text().get()))
            if (entry.is_object() && entry.value("name", Json()).is_string() &&
                entry.value("band", Json(0)).is_number())
                entries.push_back(std::move(entry));
    } catch (const Failure&) {}
    return entries;
}

void store(const std::string& path, const Json& list) {
    // An empty list removes the element instead of leaving an empty array in the companion.
    if (list.empty()) return setAuxElement(path, elementName, std::nullopt);
    pugi::xml_document document;
    document.append_child(elementName).text().set(list.dump().c_str());
    std::ostringstream text;
    document.save(text, "", pugi::format_raw | pugi::format_no_declaration);
    setAuxElement(path, elementName, text.str());
}

bool isOf(const Json& entry, const std::string& name, int32_t band) {
    return entry.value("band", 0) == band && equalNoCase(entry.value("name", ""), name);
}

// JSON values and cell coordinates (IPnt) can't be stored as objects, so they have forms of their own here.
Json toJson(const Variant& value) {
    Json result = Json::object();
    if (const auto object = value.object<IJSONObject>()) result["json"] = jsonOf(object.get());
    else if (const auto array = value.object<IJSONArray>()) result["json"] = jsonOf(array.get());
    else if (const auto point = value.object<IPnt>()) {
        const auto [x, y] = coordsOf(point.get());
        result["point"] = {x, y};
    } else {
        JsonElement element(result);
        storeText(element, "Value", value);
    }
    return result;
}
Variant fromJson(Json stored) {
    if (stored.contains("json") && stored["json"].is_array()) return newJsonArray(stored["json"]);
    if (stored.contains("json")) return newJsonObject(stored["json"]);
    if (stored.contains("point")) return newPnt(stored["point"].at(0), stored["point"].at(1));
    Variant value;
    const JsonElement element(stored);
    loadText(element, "Value", value);
    return value;
}

struct LessNoCase {
    bool operator()(const std::string& a, const std::string& b) const { return lowerCase(a) < lowerCase(b); }
};

}  // namespace

std::map<std::string, Variant> keyProperties(const RasterSource& source, int32_t band) {
    std::map<std::string, Variant, LessNoCase> properties;
    for (const auto& [name, value] : source.metadata("", band)) properties.emplace(name, Variant(value));
    // `emplace` doesn't replace, so a text in the metadata wins over a radar property of the same
    // name.
    if (band == 0)
        for (const auto& [name, value] : radarProperties(source)) properties.emplace(name, value);
    for (const Json& entry : storedIn(source.path())) {
        const std::string name = entry.value("name", "");
        if (!isOf(entry, name, band)) continue;
        const auto text = properties.find(name);
        // A stored value wins over the metadata, but the map keeps the spelling of a name it
        // already has. An entry with only a type needs a text to convert: "0.1" with type 5
        // (VT_R8) becomes the number 0.1. If the text is gone, the entry has no effect.
        if (entry.contains("value")) properties.insert_or_assign(name, fromJson(entry["value"]));
        else if (text != properties.end()) {
            Variant number;  // stays empty if another program has changed the text to one that is no number
            if (VariantChangeType(number.out(), &text->second.get(), entry.value("type", VARTYPE{VT_BSTR})) == S_OK)
                text->second = number;
        }
    }
    // The result is an ordinary map that does tell letter case apart, which is why `keyProperty`
    // compares the names one by one.
    return {properties.begin(), properties.end()};
}

std::optional<Variant> keyProperty(const RasterSource& source, const std::string& name, int32_t band) {
    for (auto& [known, value] : keyProperties(source, band))
        if (equalNoCase(known, name)) return value;
    return std::nullopt;
}

void setKeyProperty(RasterSource& source, const std::string& name, const std::optional<Variant>& value, int32_t band) {
    const bool isPart = IsSubDataset(source.path());  // the metadata of a part of a file can't be changed
    const bool asText = value && !isPart && !value->isArray() && (value->type() == VT_BSTR || value->isNumber());
    Json entry{{"band", band}, {"name", name}};
    if (asText) entry["type"] = value->type();
    else if (value) entry["value"] = toJson(*value);

    // Removes the name in other spellings, and in its own too unless a text is about to overwrite
    // it. Setting "wavelength" thus drops "Wavelength" first. For a part with a new value the
    // metadata stays, and the entry in the companion hides it.
    for (const auto& [known, text] : source.metadata("", band))
        if (equalNoCase(known, name) && !(asText && known == name) && !(isPart && value))
            source.setMetadata(known, std::nullopt, band);
    if (asText) source.setMetadata(name, value->text(), band);

    const Json before = storedIn(source.path());
    Json list = Json::array();
    for (const Json& other : before)
        if (!isOf(other, name, band)) list.push_back(other);
    // A text in the metadata needs no entry, as it is read back as a text. A number adds its type,
    // and other values, or any value of a part, are stored here whole.
    if (value && (isPart || value->type() != VT_BSTR)) list.push_back(std::move(entry));
    if (list != before) store(source.path(), list);
}

void copyKeyProperties(const std::string& from, const std::string& to) {
    // Without an element in `from`, the one in `to` stays as it is.
    if (const auto element = auxElement(from, elementName)) setAuxElement(to, elementName, element);
}

}  // namespace vexa

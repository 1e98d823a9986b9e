// JsonElement is a JSON object with the same operations as XmlElement (xml.h), so that one field list serves both.
// Names are those of the XML form, with a small first letter in the text ("PixelType" becomes "pixelType"). Numbers are
// written so that they can be read back exactly; infinite and not-a-number are texts.
#pragma once

#include <vexa/text_forms.h>
#include <vexa/ref.h>

#include <nlohmann/json_fwd.hpp>

#include <span>
#include <string>
#include <vector>

namespace vexa {

using Json = nlohmann::ordered_json;

class JsonElement {
public:
    // The options are passed on to all objects below.
    explicit JsonElement(Json& value, IPropertySet* options = nullptr) : json_(&value), options_(options) {}
    vexaQuorinVersion version() const { return currentDocumentVersion; }
    bool option(std::string_view name) const;

    std::string typeName() const;
    void setTypeName(std::string_view type);

    void set(std::string_view name, bool value);
    void set(std::string_view name, int64_t value);
    void set(std::string_view name, double value);
    void set(std::string_view name, std::string_view text);
    void set(std::string_view name, std::span<const double> numbers);
    void set(std::string_view name, std::span<const int64_t> numbers);
    void set(std::string_view name, std::span<const std::string> texts);
    void set(std::string_view name, IUnknown* object);
    JsonElement add(std::string_view name);  // adds an object to the array of this name

    bool get(std::string_view name, bool& value) const;
    bool get(std::string_view name, int64_t& value) const;
    bool get(std::string_view name, double& value) const;
    bool get(std::string_view name, std::string& text) const;
    bool get(std::string_view name, std::vector<double>& numbers) const;
    bool get(std::string_view name, std::vector<int64_t>& numbers) const;
    bool get(std::string_view name, std::vector<std::string>& texts) const;
    bool get(std::string_view name, Ref<IUnknown>& object, std::string_view defaultType = {}) const;
    std::vector<JsonElement> children(std::string_view name) const;

    Ref<IUnknown> object(std::string_view defaultType = {}) const;
    void setObject(IUnknown* object);

private:
    Json* json_;
    IPropertySet* options_;
};

// The JSON value inside a JSONObject or JSONArray. Hosts can create these objects by their class ids, too.
Json& jsonOf(IJSONObject* object);
Json& jsonOf(IJSONArray* array);
Ref<IJSONObject> newJsonObject(Json value);
Ref<IJSONArray> newJsonArray(Json value);

std::string toJson(IUnknown* object, IPropertySet* options = nullptr);
Ref<IUnknown> fromJson(std::string_view text, std::string_view defaultType = {});
Json parseJson(std::string_view text);  // refuses texts that are nested too deeply
std::string asJsonName(std::string_view name);

// Read members of JSON from outside, where a member may be missing or of any type.
std::string textIn(const Json& object, const char* member);    // empty where there is no such text
const Json& objectIn(const Json& object, const char* member);  // null where there is no such object
const Json& listIn(const Json& object, const char* member);    // empty where there is no such array

}  // namespace vexa

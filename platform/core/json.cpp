/*
 * Wraps JSON values in COM objects, and turns other objects into JSON and back. To write an
 * object, JsonElement::setObject hands an empty JSONObject or JSONArray to the object's own
 * serializer and then moves the filled value out. To read one, JsonElement::object creates it by
 * its type name and lets it read a wrapped copy of the JSON. Both may be entered again for nested
 * objects. Inside, jsonOf reaches the value of a wrapper through a private interface, and errors
 * are raised as exceptions, which the interface methods catch with `guarded`.
 */
#include "platform/core/json.h"

#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/core/containers.h"
#include "platform/core/depth.h"
#include "platform/com/numbers.h"

#include <nlohmann/json.hpp>

#include <cmath>

namespace vexa {
namespace {

// A private interface that gives access to the value inside a JSON object of this library.
struct IJsonValue : IUnknown {
    static constexpr Guid iid{"D0B5D7C2-4D40-4D0F-9B4C-0A6B8E7A2F11"};
    // Gives the value itself and no copy: changes reach the object, and the reference is valid
    // only while the object lives.
    virtual Json& json() = 0;
};

// Invalid UTF-8 can't stand in JSON; it is written as the replacement character.
std::string textOf(const Json& json) { return json.dump(-1, ' ', false, Json::error_handler_t::replace); }

// JSON has no notation for infinity or NaN, and the library would write null. They are kept as
// text, which GetDouble and numberOf pass to parseNumber.
Json fromNumber(double value) { return std::isfinite(value) ? Json(value) : Json(numberText(value)); }

Json fromVariant(const VARIANT& value);
void toVariant(const Json& json, VARIANT* value);

// The common part of JSONArray and JSONObject. `Lead` is the public interface, and `kind` is the
// type that `value` has to keep, as the methods append to it or look up names in it.
template<class Lead> struct JsonValue : Lead, IJsonValue {
    OBJECT_PART(Lead, IJsonValue);
    Json& json() override { return value; }
    HRESULT ToString(BSTR* text) override {
        return guarded([&] { return give(text, textOf(value)); });
    }
    HRESULT ParseString(BSTR text) override {
        return guarded([&] {
            // Parsed and checked before `value` is touched, so a failure leaves the old content.
            // The text "[1]" is refused by a JSONObject, for example.
            Json parsed = parseJson(bstrToUtf8(text));
            if (parsed.type() != kind) fail(E_FAIL, std::string("The JSON text is no ") + Json(kind).type_name() + ".");
            value = std::move(parsed);
        });
    }
    HRESULT get_Count(int32_t* count) override { return give(count, value.size()); }

    static constexpr auto kind = std::is_same_v<Lead, IJSONArray> ? Json::value_t::array : Json::value_t::object;
    Json value;
};

class JSONArray final : public Object<JSONArray, JsonValue<IJSONArray>> {
public:
    static constexpr Guid clsid = classes::JSONArray;
    static constexpr auto className = "JSONArray";
    // A default Json is null, which ToString would write as "null" instead of "[]".
    explicit JSONArray(Json array = Json::array()) { value = std::move(array); }

    HRESULT GetValue(int32_t index, VARIANT* out) override {
        if (!out) return E_POINTER;
        if (index < 0 || static_cast<size_t>(index) >= value.size()) return E_INVALIDARG;
        // A nested object or array comes out as a new wrapper around a copy, so changing it
        // doesn't change this array.
        return guarded([&] { toVariant(value[static_cast<size_t>(index)], out); });
    }
    HRESULT AddValue(const VARIANT* item) override {
        if (!item) return E_POINTER;
        return guarded([&] { value.push_back(fromVariant(*item)); });
    }
    HRESULT AddObject(IJSONObject* item) override {
        // Stores a copy of the item's present value; later changes of `item` aren't seen here. A
        // null item raises E_POINTER.
        return guarded([&] { value.push_back(jsonOf(item)); });
    }
    HRESULT AddArray(IJSONArray* item) override {
        return guarded([&] { value.push_back(jsonOf(item)); });
    }
};
REGISTER_CLASS(JSONArray);

class JSONObject final : public Object<JSONObject, JsonValue<IJSONObject>> {
public:
    static constexpr Guid clsid = classes::JSONObject;
    static constexpr auto className = "JSONObject";
    explicit JSONObject(Json object = Json::object()) { value = std::move(object); }

    HRESULT GetMember(int32_t index, BSTR* name, VARIANT* out) override {
        if (index < 0 || static_cast<size_t>(index) >= value.size()) return E_INVALIDARG;
        // Members can't be reached by number, so this steps there from the first one. Visiting all
        // members by index takes a time that grows with the square of their count.
        const auto member = std::next(value.begin(), index);
        return guarded([&] {
            // The caller may ask for the name alone or the value alone by passing null for the
            // other.
            if (name) *name = Bstr(member.key()).detach();
            if (out) toVariant(*member, out);
        });
    }

    HRESULT GetValue(BSTR name, VARIANT* out, VARIANT_BOOL* found) override {
        // Accepts every kind. A member that is null counts as found and gives VT_NULL, unlike a
        // missing one.
        return read(
            name, out, found, [](const Json&) { return true; }, [&](const Json& member) { toVariant(member, out); });
    }
    HRESULT GetBoolean(BSTR name, VARIANT_BOOL* out, VARIANT_BOOL* found) override {
        return read(name, out, found, &Json::is_boolean, [&](const Json& member) { give(out, member.get<bool>()); });
    }
    HRESULT GetLong(BSTR name, int32_t* out, VARIANT_BOOL* found) override {
        return read(name, out, found, &Json::is_number, [&](const Json& member) {
            // A double holds every 32-bit integer exactly. 2.7 is accepted and cut to 2, while
            // 2147483648 must be refused before the cast, whose result would be undefined.
            const double number = member.get<double>();
            if (!(number >= INT32_MIN && number <= INT32_MAX)) fail(DISP_E_OVERFLOW, "The number doesn't fit 32 bits.");
            *out = static_cast<int32_t>(number);
        });
    }
    HRESULT GetDouble(BSTR name, double* out, VARIANT_BOOL* found) override {
        // No kind is refused beforehand, because infinity and NaN are stored as text. For anything
        // but text and numbers, get<double>() throws.
        return read(
            name, out, found, [](const Json&) { return true; },
            [&](const Json& member) {
                *out = member.is_string() ? parseNumber(member.get<std::string>()) : member.get<double>();
            });
    }
    HRESULT GetString(BSTR name, BSTR* out, VARIANT_BOOL* found) override {
        return read(name, out, found, &Json::is_string,
                    [&](const Json& member) { give(out, member.get<std::string>()); });
    }
    HRESULT GetObject(BSTR name, IJSONObject** out, VARIANT_BOOL* found) override {
        // The caller gets a copy. After changing it, SetObject has to put it back.
        return read(name, out, found, &Json::is_object, [&](const Json& member) { give(out, newJsonObject(member)); });
    }
    HRESULT GetArray(BSTR name, IJSONArray** out, VARIANT_BOOL* found) override {
        return read(name, out, found, &Json::is_array, [&](const Json& member) { give(out, newJsonArray(member)); });
    }

    HRESULT SetValue(BSTR name, const VARIANT* item) override {
        if (!item) return E_POINTER;
        return write(name, [&] { return fromVariant(*item); });
    }
    HRESULT SetBoolean(BSTR name, VARIANT_BOOL item) override {
        return write(name, [&] { return Json(item != 0); });
    }
    HRESULT SetLong(BSTR name, int32_t item) override {
        return write(name, [&] { return Json(item); });
    }
    HRESULT SetDouble(BSTR name, double item) override {
        return write(name, [&] { return fromNumber(item); });
    }
    HRESULT SetString(BSTR name, BSTR item) override {
        return write(name, [&] { return Json(bstrToUtf8(item)); });
    }
    HRESULT SetObject(BSTR name, IJSONObject* item) override {
        // The lambda returns by value, so the member is a copy. Even an object set as a member of
        // itself only receives its former content, and no cycle can arise.
        return write(name, [&] { return jsonOf(item); });
    }
    HRESULT SetArray(BSTR name, IJSONArray* item) override {
        return write(name, [&] { return jsonOf(item); });
    }
    HRESULT Remove(BSTR name) override {
        // Removing a name that isn't there is no failure but gives S_FALSE.
        return guarded([&] { return value.erase(bstrToUtf8(name)) > 0 ? S_OK : S_FALSE; });
    }

private:
    // Finds a member, tests its kind with `is` and lets `take` store it in `out`. A missing member
    // gives S_FALSE and leaves `out` as it was; one of another kind is a failure, and so is null
    // where a certain kind is asked for. `isFound` may be null. It becomes true only after `take`
    // has succeeded, so it is false after every failure.
    template<class Out, class Is, class Take>
    HRESULT read(BSTR name, Out* out, VARIANT_BOOL* isFound, Is is, Take take) {
        if (isFound) *isFound = VARIANT_FALSE;
        if (!out) return E_POINTER;
        return guarded([&] {
            const auto member = value.find(bstrToUtf8(name));
            if (member == value.end()) return S_FALSE;
            // `is` may be a lambda or a member function such as &Json::is_string; std::invoke
            // calls either.
            if (!std::invoke(is, *member))
                fail(DISP_E_TYPEMISMATCH, "The member " + member.key() + " is of another kind.");
            take(*member);
            if (isFound) *isFound = VARIANT_TRUE;
            return S_OK;
        });
    }
    template<class Make> HRESULT write(BSTR name, Make make) {
        // The right side of an assignment is evaluated first. If `make` throws, no member is
        // created and an existing one keeps its value.
        return guarded([&] { value[bstrToUtf8(name)] = make(); });
    }
};
REGISTER_CLASS(JSONObject);

class JSONObjectConverter final : public Object<JSONObjectConverter, IObjectJSONConverter> {
public:
    static constexpr Guid clsid = classes::JSONObjectConverter;
    static constexpr auto className = "JSONObjectConverter";

    HRESULT WriteObject(IJSONObject* target, BSTR name, IUnknown* object) override {
        return guarded([&] {
            Json json = Json::object();
            // The JSON is finished before the target is touched, so an object that can't be
            // written leaves the target's member as it was.
            JsonElement(json, options_.get()).setObject(object);
            jsonOf(target)[bstrToUtf8(name)] = std::move(json);
        });
    }
    HRESULT ReadObject(IJSONObject* source, BSTR name, BSTR defaultType, IUnknown** object) override {
        if (!object) return E_POINTER;
        return guarded([&] {
            Json& json = jsonOf(source);
            const auto member = json.find(bstrToUtf8(name));
            // A missing member and null are treated alike: S_FALSE, with `*object` left unset.
            if (member == json.end() || member->is_null()) return S_FALSE;
            return give(object, JsonElement(*member, options_.get()).object(bstrToUtf8(defaultType)));
        });
    }
    HRESULT ToJSONObject(IUnknown* object, IJSONObject** json) override {
        return guarded([&] {
            Json value = Json::object();
            JsonElement(value, options_.get()).setObject(object);
            return give(json, newJsonObject(std::move(value)));
        });
    }
    HRESULT FromJSONObject(IJSONObject* json, BSTR defaultType, IUnknown** object) override {
        return guarded(
            [&] { return give(object, JsonElement(jsonOf(json), options_.get()).object(bstrToUtf8(defaultType))); });
    }
    HRESULT putref_Options(IPropertySet* options) override {
        options_ = Ref(options);
        return S_OK;
    }

private:
    Ref<IPropertySet> options_;
};
REGISTER_CLASS(JSONObjectConverter);

// Several types share one JSON form, so a value may come back with another type: VT_EMPTY as
// VT_NULL, VT_I2 as VT_I4, and VT_DATE as VT_R8, since a date is stored as its plain number.
Json fromVariant(const VARIANT& value) {
    switch (value.vt) {
        case VT_EMPTY:
        case VT_NULL: return nullptr;
        case VT_BOOL: return value.boolean != 0;
        case VT_BSTR: return bstrToUtf8(value.text);
        case VT_UNKNOWN: {
            if (!value.unknown) return nullptr;
            // Objects of this library give a copy of the value they hold. All others have to write
            // themselves, here without options.
            if (const auto json = queryAs<IJsonValue>(value.unknown)) return json->json();
            Json object = Json::object();
            JsonElement(object).setObject(value.unknown);
            return object;
        }
        case VT_I1: return value.i1;
        case VT_UI1: return value.u1;
        case VT_I2: return value.i2;
        case VT_UI2: return value.u2;
        case VT_I4:
        case VT_INT:
        case VT_ERROR: return value.i4;
        case VT_UI4:
        case VT_UINT: return value.u4;
        case VT_I8: return value.i8;
        case VT_UI8: return value.u8;
        case VT_R4: return fromNumber(value.r4);
        case VT_R8:
        case VT_DATE: return fromNumber(value.r8);
        default: fail(DISP_E_TYPEMISMATCH, "The value has no JSON form.");
    }
}

// Chooses the narrowest of three integer types: 5 gives VT_I4, 3000000000 gives VT_I8, and 2^63
// gives VT_UI8. The unsigned case has to come first, because is_number_integer() is true for
// unsigned numbers too and such a large one would turn negative as int64_t. The result is
// assembled in a local, so `*value` is unchanged if something throws.
void toVariant(const Json& json, VARIANT* value) {
    VARIANT result;
    if (json.is_boolean()) {
        result.vt = VT_BOOL;
        result.boolean = json.get<bool>() ? VARIANT_TRUE : VARIANT_FALSE;
    } else if (json.is_number_unsigned() && json.get<uint64_t>() > INT64_MAX) {
        result.vt = VT_UI8;
        result.u8 = json.get<uint64_t>();
    } else if (json.is_number_integer()) {
        result.vt = VT_I8;
        result.i8 = json.get<int64_t>();
        if (result.i8 >= INT32_MIN && result.i8 <= INT32_MAX) {
            result.vt = VT_I4;
            result.i4 = json.get<int32_t>();
        }
    } else if (json.is_number()) {
        result.vt = VT_R8;
        result.r8 = json.get<double>();
    } else if (json.is_string()) {
        result.vt = VT_BSTR;
        // After detach() the string belongs to whoever receives the VARIANT, and so does the
        // object below.
        result.text = Bstr(json.get<std::string>()).detach();
    } else if (json.is_object() || json.is_array()) {
        result.vt = VT_UNKNOWN;
        result.unknown = json.is_object() ? static_cast<IUnknown*>(newJsonObject(json).detach())
                                          : static_cast<IUnknown*>(newJsonArray(json).detach());
    } else {
        result.vt = VT_NULL;
    }
    *value = result;
}

// Raises E_POINTER for null, and E_INVALIDARG for an implementation of the interface that isn't
// from this library. The reference stays valid only as long as the caller keeps `object` alive.
template<class I> Json& jsonInside(I* object) {
    const auto value = queryAs<IJsonValue>(object);
    if (!value) fail(object ? E_INVALIDARG : E_POINTER);
    return value->json();
}

template<class T> void setList(Json& json, std::string_view name, std::span<const T> values) {
    // Replaces a former member of this name. No values give an empty list, not a missing member.
    Json& list = json[asJsonName(name)] = Json::array();
    for (const T& value : values) {
        if constexpr (std::is_same_v<T, double>) list.push_back(fromNumber(value));
        else list.push_back(value);
    }
}

// Accepts whole numbers in any notation, such as "3.0".
int64_t wholeOf(const Json& json) {
    // 2^63 is the first double beyond int64_t, and converting it would be undefined. Smaller
    // fractions are cut towards zero: 3.7 gives 3.
    if (json.is_number_float() && !(std::abs(json.get<double>()) < 0x1p63))
        fail(E_FAIL, "The number " + json.dump() + " is too large.");
    return json.get<int64_t>();
}
double numberOf(const Json& json) {
    // Text is accepted because fromNumber writes infinity and NaN that way.
    return json.is_string() ? parseNumber(json.get<std::string>()) : json.get<double>();
}

// Treats null like a missing member, so the getters built on this keep their default for both. The
// pointer leads into `json` and is valid only until that changes.
const Json* member(const Json& json, std::string_view name) {
    if (!json.is_object()) return nullptr;
    const auto found = json.find(asJsonName(name));
    return found == json.end() || found->is_null() ? nullptr : &*found;
}

// Returns whether the member exists. `value` is assigned only after `take` has succeeded, so it
// keeps the caller's default when the member is missing or of the wrong kind.
template<class T, class Take> bool getOne(const Json& json, std::string_view name, T& value, Take take) {
    const Json* element = member(json, name);
    try {
        if (element) value = take(*element);
    } catch (const Json::type_error&) {
        // The library's own message wouldn't name the member. Errors that `take` raises with
        // fail() aren't type errors and pass through.
        fail(E_FAIL, "The member " + asJsonName(name) + " is of another kind.");
    }
    return element != nullptr;
}
template<class T, class Take> bool getList(const Json& json, std::string_view name, std::vector<T>& values, Take take) {
    return getOne(json, name, values, [&](const Json& list) {
        if (!list.is_array()) fail(E_FAIL, "The member " + asJsonName(name) + " is no array.");
        // Collected apart from `values`, so one bad item doesn't leave the caller with half a
        // list. Its type error is caught in getOne, which names the list.
        std::vector<T> read;
        for (const Json& item : list) read.push_back(take(item));
        return read;
    });
}

// A number is given in its JSON notation, so 4326 is read as "4326". Other kinds, such as true,
// throw a type error.
std::string textOrNumberIn(const Json& json) { return json.is_number() ? json.dump() : json.get<std::string>(); }

}  // namespace

std::string asJsonName(std::string_view name) {
    std::string text(name);
    // Only a first letter from A to Z changes: "XMin" becomes "xMin". JsonElement applies this to
    // the names it is given for reading and writing, whereas the methods of JSONObject use names
    // exactly as given.
    if (!text.empty() && text[0] >= 'A' && text[0] <= 'Z') text[0] = static_cast<char>(text[0] + 32);
    return text;
}

// Counts the brackets before the text is parsed: a parser that asks at each of them takes a time that grows with the
// square of a list's length.
static void checkNesting(std::string_view text) {
    int depth = 0;
    for (size_t i = 0; i < text.size(); ++i) {
        const char c = text[i];
        if (c == '"') {
            // Brackets inside a string don't count. The character after a backslash is skipped, so
            // the quote in "a\"[" doesn't end the string. If the closing quote is missing, this
            // runs to the end and the parser reports the error.
            while (++i < text.size() && text[i] != '"')
                if (text[i] == '\\') ++i;
        } else if (c == '[' || c == '{') {
            // 1000 open brackets pass and the next one fails. Functions that walk a value
            // recursively, such as dump(), could otherwise use up the stack.
            if (++depth > 1000) fail(E_FAIL, "The JSON text nests too deeply.");
        } else if (c == ']' || c == '}') {
            // May fall below 0 for text such as "]", which the parser then refuses.
            --depth;
        }
    }
}

Json parseJson(std::string_view text) {
    checkNesting(text);
    try {
        return Json::parse(text);
    } catch (const Json::parse_error& wrong) {
        fail(E_FAIL, "The text is no JSON: it can't be read at byte " + std::to_string(wrong.byte) + ".");
    } catch (const Json::out_of_range&) {
        // Such as 1e999, which is well formed but exceeds every double.
        fail(E_FAIL, "The JSON text has a number that is too large.");
    }
}

Json& jsonOf(IJSONObject* object) { return jsonInside(object); }
Json& jsonOf(IJSONArray* array) { return jsonInside(array); }
Ref<IJSONObject> newJsonObject(Json value) { return make<JSONObject>(std::move(value)); }
Ref<IJSONArray> newJsonArray(Json value) { return make<JSONArray>(std::move(value)); }

bool JsonElement::option(std::string_view name) const { return vexa::option(options_, name); }

// Empty when there is no type, or when it is null. A type that isn't text is a failure.
std::string JsonElement::typeName() const {
    std::string type;
    getOne(*json_, "type", type, [](const Json& found) { return found.get<std::string>(); });
    return type;
}
void JsonElement::setTypeName(std::string_view type) { (*json_)["type"] = type; }

void JsonElement::set(std::string_view name, bool value) { (*json_)[asJsonName(name)] = value; }
void JsonElement::set(std::string_view name, int64_t value) { (*json_)[asJsonName(name)] = value; }
void JsonElement::set(std::string_view name, double value) { (*json_)[asJsonName(name)] = fromNumber(value); }
void JsonElement::set(std::string_view name, std::string_view text) { (*json_)[asJsonName(name)] = text; }
void JsonElement::set(std::string_view name, std::span<const double> numbers) { setList(*json_, name, numbers); }
void JsonElement::set(std::string_view name, std::span<const int64_t> numbers) { setList(*json_, name, numbers); }
void JsonElement::set(std::string_view name, std::span<const std::string> texts) { setList(*json_, name, texts); }
void JsonElement::set(std::string_view name, IUnknown* object) {
    // Leaves the member out instead of writing null; reading treats both the same.
    if (!object) return;
    Json json = Json::object();
    // Filled apart from this element, so that a failing serializer leaves no unfinished member
    // behind.
    JsonElement(json, options_).setObject(object);
    (*json_)[asJsonName(name)] = std::move(json);
}
JsonElement JsonElement::add(std::string_view name) {
    // The first call creates the member as null, which emplace_back turns into an array. The
    // element returned points into that array, and a further add() of the same name may move its
    // items, so fill each element before adding the next.
    Json& list = (*json_)[asJsonName(name)];
    return JsonElement(list.emplace_back(Json::object()), options_);
}

bool JsonElement::get(std::string_view name, bool& value) const {
    return getOne(*json_, name, value, [](const Json& found) { return found.get<bool>(); });
}
bool JsonElement::get(std::string_view name, int64_t& value) const { return getOne(*json_, name, value, wholeOf); }
bool JsonElement::get(std::string_view name, std::string& text) const {
    return getOne(*json_, name, text, textOrNumberIn);
}
bool JsonElement::get(std::string_view name, double& value) const { return getOne(*json_, name, value, numberOf); }
bool JsonElement::get(std::string_view name, std::vector<double>& numbers) const {
    return getList(*json_, name, numbers, numberOf);
}
bool JsonElement::get(std::string_view name, std::vector<int64_t>& numbers) const {
    return getList(*json_, name, numbers, wholeOf);
}
bool JsonElement::get(std::string_view name, std::vector<std::string>& texts) const {
    return getList(*json_, name, texts, [](const Json& item) { return item.get<std::string>(); });
}
bool JsonElement::get(std::string_view name, Ref<IUnknown>& object, std::string_view defaultType) const {
    const Json* found = member(*json_, name);
    // JsonElement takes a changeable reference, but object() only reads from it.
    if (found) object = JsonElement(const_cast<Json&>(*found), options_).object(defaultType);
    return found != nullptr;
}
// Gives no elements when the member is missing or isn't a list. The elements point into this JSON,
// which has to outlive them and must not change its list meanwhile.
std::vector<JsonElement> JsonElement::children(std::string_view name) const {
    std::vector<JsonElement> all;
    if (const Json* list = member(*json_, name); list && list->is_array())
        for (const Json& item : *list) all.emplace_back(const_cast<Json&>(item), options_);
    return all;
}

void JsonElement::setObject(IUnknown* object) {
    // Serializers come back here for the objects inside them, so objects that contain each other
    // would recurse without end. Each level holds a guard.
    const DepthGuard here;
    // An object that supports both forms is written as an array, since this is asked first.
    if (const auto array = queryAs<IJSONArraySerialize>(object)) {
        const Ref<IJSONArray> made = newJsonArray(Json::array());
        // The serializer fills a wrapper of its own, and this element is replaced only after it
        // has succeeded. The value is then moved out, so a serializer must not count on the
        // wrapper's content later.
        check(array->SerializeJSONArray(options_, made.get()));
        *json_ = std::move(jsonOf(made.get()));
        return;
    }
    const auto form = queryAs<IJSONObjectSerialize>(object);
    if (!form) fail(E_FAIL, "The object has no JSON form.");
    const Ref<IJSONObject> newObject = newJsonObject(Json::object());
    // Only these objects get their type name written here, before their members. Others must write
    // a type themselves or be read with a default type.
    if (const auto typed = form.query<IJSONRasterSerialize>()) {
        Bstr type;
        check(typed->get_TypeName(type.out()));
        JsonElement(jsonOf(newObject.get())).setTypeName(type.str());
    }
    check(form->SerializeJSONObject(options_, newObject.get()));
    *json_ = std::move(jsonOf(newObject.get()));
}

Ref<IUnknown> JsonElement::object(std::string_view defaultType) const {
    const DepthGuard here;
    // A JSON array has no place for a type name, so `defaultType` alone decides what is created.
    // It may be a class id or a type name.
    if (json_->is_array()) {
        Guid classId;  // stands in place of the type where a VARIANT holds a list
        const Ref<IUnknown> object =
            parseGuid(defaultType, classId) ? create<IUnknown>(classId) : newOfType(defaultType);
        const auto array = object.query<IJSONArraySerialize>();
        if (!array) fail(E_FAIL, "The type " + std::string(defaultType) + " isn't written as a JSON array.");
        check(array->DeserializeJSONArray(options_, newJsonArray(*json_).get()));
        return object;
    }
    const std::string own = typeName();
    // The type in the JSON takes precedence; `defaultType` serves only when there is none.
    const Ref<IUnknown> object = newOfType(own.empty() ? defaultType : std::string_view(own));
    const auto form = object.query<IJSONObjectSerialize>();
    if (!form) fail(E_FAIL, "The type " + own + " has no JSON form.");
    // The object reads from a copy, so whatever it does to the wrapper leaves this JSON unchanged.
    check(form->DeserializeJSONObject(options_, newJsonObject(*json_).get()));
    return object;
}

std::string toJson(IUnknown* object, IPropertySet* options) {
    // Only a place for the result: setObject replaces it, with an array if the object is written
    // as one.
    Json json = Json::object();
    JsonElement(json, options).setObject(object);
    return textOf(json);
}

Ref<IUnknown> fromJson(std::string_view text, std::string_view defaultType) {
    Json json = parseJson(text);
    return JsonElement(json).object(defaultType);
}

HRESULT ToJSON(IUnknown* object, BSTR* text) {
    if (!object || !text) return E_POINTER;
    return guarded([&] { return give(text, toJson(object)); });
}
HRESULT FromJSON(BSTR text, IUnknown** object) {
    if (!object) return E_POINTER;
    return guarded([&] { return give(object, fromJson(bstrToUtf8(text))); });
}

namespace {

// Gives the member if it has exactly this type, and otherwise a shared null value. As a null value
// has no members either, look-ups can be chained, as in listIn(objectIn(json, "a"), "b"), without
// testing each step. Names are taken literally here, without asJsonName.
const Json& memberOf(const Json& object, const char* name, Json::value_t type) {
    static const Json* const none = new Json;  // never destroyed: threads may outlive the end of main
    const auto found = object.is_object() ? object.find(name) : object.end();
    return found != object.end() && found->type() == type ? *found : *none;
}

}  // namespace

// A member of another kind counts as missing: the number 5 gives an empty text, not "5".
std::string textIn(const Json& object, const char* member) {
    const Json& text = memberOf(object, member, Json::value_t::string);
    return text.is_null() ? "" : text.get<std::string>();
}
const Json& objectIn(const Json& object, const char* member) { return memberOf(object, member, Json::value_t::object); }
// Looping over the result runs zero times when the list is missing. The reference may lead into
// `object`, which therefore must outlive it.
const Json& listIn(const Json& object, const char* member) { return memberOf(object, member, Json::value_t::array); }

}  // namespace vexa

// The field list: a persisted class names its fields once, and the list writes and reads every stored form.
//
//     struct State {
//         double minimum = 0, maximum = 0;
//         std::vector<double> gammas;
//         Ref<ISpatialReference> reference;
//         bool exact = false;
//         void fields(auto& a) {
//             a("Min", minimum);
//             a("Max", maximum);
//             a("Gammas", gammas);                            // a 32-bit count, then the numbers
//             a("Exact", as<int16_t>(exact), {.since = 2});   // stored as 16 bits, and only from version 2 of the class on
//             a("SpatialReference", reference, {.shared = true});
//         }
//     };
//
// The order is that of the stream form. XML and JSON find their elements by name (in JSON it starts with a small
// letter) and leave a field alone that isn't there. Where one form differs the list may ask: a.reading, a.stream,
// a.text, a.version. A type of your own becomes storable by a `fields` of its own, or by `storeValue` and `loadValue`
// beside it (and `storeText`, `loadText` for XML and JSON). Plain structs go into streams as they lie in memory.
#pragma once

#include "platform/core/depth.h"
#include "platform/core/json.h"
#include "platform/core/stream.h"
#include "platform/core/xml.h"

#include <algorithm>
#include <array>
#include <initializer_list>

namespace vexa {

enum FieldForms : unsigned { inStream = 1, inText = 2, everywhere = 3 };

struct FieldOptions {
    int since = 0;  // the version of the class that has the field
    unsigned forms = everywhere;
    bool shared = false;    // a clone keeps the very object instead of a copy
    const char* type = "";  // of an object in texts that don't name it
};

// A value stored as another type than it has: as<int16_t>(flag) writes -1 or 0.
template<class Wire, class T> struct As { T& value; };
template<class Wire, class T> As<Wire, T> as(T& value) { return {value}; }

// A value of any type in a text: its type code beside it, so that it comes back as the same.
template<class Element> void storeText(Element& element, const char* name, const Variant& value) {
    Element place = element.add(name);
    place.set("Kind", static_cast<int64_t>(value.type()));
    const auto kind = static_cast<VARTYPE>(value.type() & ~VT_ARRAY);
    const bool real = kind == VT_R4 || kind == VT_R8 || kind == VT_DATE;
    const bool worded = kind == VT_BSTR || kind == VT_UI8;  // numbers in texts are signed
    if (value.empty()) return;
    if (kind == VT_VARIANT)
        for (size_t i = 0; i < countOf(value.get()); ++i) storeText(place, "Items", elementOf(value.get(), i));
    else if (kind == VT_UNKNOWN && value.isArray())
        fail(E_FAIL, "An array of objects has no text form; use an Array object.");
    else if (kind == VT_UNKNOWN) place.set("Object", value.object().get());
    else if (worded && value.isArray()) {
        std::vector<std::string> texts;
        for (size_t i = 0; i < countOf(value.get()); ++i) texts.push_back(elementOf(value.get(), i).text());
        place.set("Texts", std::span<const std::string>(texts));
    } else if (worded) place.set("Text", std::string_view(value.text()));
    else if (value.isArray() && real) place.set("Numbers", std::span<const double>(value.list<double>()));
    else if (value.isArray()) place.set("Numbers", std::span<const int64_t>(value.list<int64_t>()));
    else if (real) place.set("Number", value.as<double>());
    else place.set("Number", value.as<int64_t>());
}

template<class Element> Variant textValue(const Element& place) {
    const Deeper here;
    int64_t code = VT_EMPTY;
    place.get("Kind", code);
    const auto type = static_cast<VARTYPE>(code), kind = static_cast<VARTYPE>(code & ~VT_ARRAY);
    const bool real = kind == VT_R4 || kind == VT_R8 || kind == VT_DATE;
    const auto arrayOf = [&](const auto& values) {
        SafeArray array(SafeArrayCreateVector(kind, 0, static_cast<uint32_t>(values.size())));
        if (!array) fail(E_FAIL, "The stored value is of an unknown type.");
        for (size_t i = 0; i < values.size(); ++i) {
            VARIANT item = Variant(values[i]).to(kind).detach();
            std::memcpy(static_cast<uint8_t*>(array.get()->data) + i * array.get()->elementSize, &item.i8,
                        array.get()->elementSize);
        }
        return Variant(std::move(array));
    };
    std::string text;
    double number = 0;
    int64_t whole = 0;
    Ref<IUnknown> object;
    std::vector<std::string> texts;
    std::vector<double> numbers;
    std::vector<int64_t> wholes;
    if (type == VT_EMPTY || type == VT_NULL) return {};
    if (kind == VT_VARIANT) {
        const std::vector<Element> items = place.children("Items");
        SafeArray array(SafeArrayCreateVector(VT_VARIANT, 0, static_cast<uint32_t>(items.size())));
        for (size_t i = 0; i < items.size(); ++i)
            static_cast<VARIANT*>(array.get()->data)[i] = textValue(items[i]).detach();
        return Variant(std::move(array));
    }
    if (kind == VT_UNKNOWN) return place.get("Object", object), Variant(object);
    if (place.get("Texts", texts)) return arrayOf(texts);
    if (place.get("Text", text)) return Variant(text).to(type);
    if (type & VT_ARRAY)
        return real ? (place.get("Numbers", numbers), arrayOf(numbers))
                    : (place.get("Numbers", wholes), arrayOf(wholes));
    return real ? (place.get("Number", number), Variant(number).to(type))
                : (place.get("Number", whole), Variant(whole).to(type));
}

template<class Element> bool loadText(const Element& element, const char* name, Variant& value) {
    const std::vector<Element> found = element.children(name);
    if (!found.empty()) value = textValue(found.front());
    return !found.empty();
}

// What a field list meets when it is only asked whether it is one.
struct FieldProbe {
    static constexpr bool reading = false, stream = false, text = false;
    int version = 0;
    template<class T> void operator()(const char*, T&&, FieldOptions = {}) {}
};
template<class T>
concept Fielded = requires(T& value, FieldProbe& any) {
    value.fields(any);
};

template<class T> inline constexpr bool isList = false;
template<class T> inline constexpr bool isList<std::vector<T>> = true;
template<class T> inline constexpr bool isRow = std::is_array_v<T>;
template<class T, size_t N> inline constexpr bool isRow<std::array<T, N>> = true;
template<class T> inline constexpr bool isRef = false;
template<class I> inline constexpr bool isRef<Ref<I>> = true;
template<class T> inline constexpr bool isAs = false;
template<class W, class T> inline constexpr bool isAs<As<W, T>> = true;
template<class T>
concept Number = std::is_arithmetic_v<T> || std::is_enum_v<T>;

struct StreamSaver {
    static constexpr bool reading = false, stream = true, text = false;
    StreamWriter& out;
    int version;

    template<class T> void operator()(const char*, T&& value, FieldOptions options = {}) {
        if ((options.forms & inStream) && version >= options.since) store(value);
    }
    template<class T> void store(T& value) {
        if constexpr (Fielded<T>) {
            value.fields(*this);
        } else if constexpr (isList<T>) {
            out.count(value.size());
            storeItems(value);
        } else if constexpr (isRow<T>) {
            storeItems(value);
        } else if constexpr (isRef<T>) {
            out.object(value.get());
        } else if constexpr (std::is_same_v<T, std::string>) {
            out.text(value);
        } else if constexpr (std::is_same_v<T, Variant>) {
            out.variant(value);
        } else if constexpr (Plain<T>) {
            out.put(value);
        } else {
            storeValue(out, value);
        }
    }
    template<class W, class T> void store(As<W, T>& as) {
        if constexpr (std::is_same_v<T, bool>)
            out.put(static_cast<W>(!as.value ? 0 : std::is_same_v<W, int16_t> ? -1 : 1));
        else out.put(static_cast<W>(as.value));
    }

private:
    template<class T> void storeItems(T& values) {
        using Item = std::remove_reference_t<decltype(*std::begin(values))>;
        if constexpr (Number<Item>) out.bytes(std::data(values), std::size(values) * sizeof(Item));
        else
            for (Item& item : values) store(item);
    }
};

struct StreamLoader {
    static constexpr bool reading = true, stream = true, text = false;
    StreamReader& in;
    int version;

    template<class T> void operator()(const char*, T&& value, FieldOptions options = {}) {
        if ((options.forms & inStream) && version >= options.since) load(value);
    }
    template<class T> void load(T& value) {
        if constexpr (Fielded<T>) {
            value.fields(*this);
        } else if constexpr (isList<T>) {
            using Item = typename T::value_type;
            if constexpr (Number<Item>) {
                value = in.list<Item>(in.get<int32_t>());
            } else {
                value.clear();
                for (size_t left = in.count(1); left > 0; --left) load(value.emplace_back());
            }
        } else if constexpr (isRow<T>) {
            for (auto& item : value) load(item);
        } else if constexpr (isRef<T>) {
            value = loadRef(value);
        } else if constexpr (std::is_same_v<T, std::string>) {
            value = in.text();
        } else if constexpr (std::is_same_v<T, Variant>) {
            value = in.variant();
        } else if constexpr (std::is_same_v<T, bool>) {
            value = in.get<uint8_t>() != 0;
        } else if constexpr (Plain<T>) {
            value = in.get<T>();
        } else {
            loadValue(in, value);
        }
    }
    template<class W, class T> void load(As<W, T>& as) {
        const W stored = in.get<W>();
        if constexpr (std::is_same_v<T, bool>) as.value = stored != 0;
        else as.value = static_cast<T>(stored);
    }

private:
    template<class I> Ref<I> loadRef(const Ref<I>&) { return in.object<I>(); }
};

// XML and JSON alike; Element is XmlElement or JsonElement.
template<class Element> struct TextSaver {
    static constexpr bool reading = false, stream = false, text = true;
    Element element;
    int version;

    template<class T> void operator()(const char* name, T&& value, FieldOptions options = {}) {
        if ((options.forms & inText) && version >= options.since) store(name, value);
    }
    template<class T> void store(const char* name, T& value) {
        if constexpr (isAs<T>) {
            store(name, value.value);
        } else if constexpr (Fielded<T>) {
            TextSaver inner{element.add(name), version};
            value.fields(inner);
        } else if constexpr (isList<T> || isRow<T>) {
            using Item = std::remove_cvref_t<decltype(*std::begin(value))>;
            if constexpr (std::is_floating_point_v<Item>) {
                const std::vector<double> numbers(std::begin(value), std::end(value));
                element.set(name, std::span(numbers));
            } else if constexpr (Number<Item>) {
                std::vector<int64_t> numbers;
                for (const Item item : value) numbers.push_back(static_cast<int64_t>(item));
                element.set(name, std::span<const int64_t>(numbers));
            } else if constexpr (std::is_same_v<Item, std::string>) {
                element.set(name, std::span<const std::string>(std::data(value), std::size(value)));
            } else {
                for (auto& item : value) storeItem(name, item);
            }
        } else if constexpr (isRef<T>) {
            element.set(name, value.get());
        } else if constexpr (std::is_same_v<T, std::string>) {
            element.set(name, std::string_view(value));
        } else if constexpr (std::is_same_v<T, bool>) {
            element.set(name, value);
        } else if constexpr (std::is_floating_point_v<T>) {
            element.set(name, static_cast<double>(value));
        } else if constexpr (Number<T>) {
            element.set(name, static_cast<int64_t>(value));
        } else {
            storeText(element, name, value);
        }
    }

private:
    template<class T> void storeItem(const char* name, T& item) {
        if constexpr (isRef<T>) {
            if (item) element.add(name).setObject(item.get());  // a list of objects in a text has no empty places
        } else {
            store(name, item);
        }
    }
};

template<class Element> struct TextLoader {
    static constexpr bool reading = true, stream = false, text = true;
    Element element;
    int version;

    template<class T> void operator()(const char* name, T&& value, FieldOptions options = {}) {
        if (options.forms & inText) load(name, value, options.type);
    }
    template<class T> bool load(const char* name, T& value, const char* type) {
        if constexpr (isAs<T>) {
            return load(name, value.value, type);
        } else if constexpr (Fielded<T>) {
            const std::vector<Element> found = element.children(name);
            if (found.empty()) return false;
            TextLoader inner{found.front(), version};
            value.fields(inner);
            return true;
        } else if constexpr (isList<T> || isRow<T>) {
            using Item = std::remove_cvref_t<decltype(*std::begin(value))>;
            if constexpr (std::is_floating_point_v<Item>) return loadNumbers<double>(name, value);
            else if constexpr (Number<Item>) return loadNumbers<int64_t>(name, value);
            else if constexpr (std::is_same_v<Item, std::string>) return element.get(name, value);
            else return loadItems(name, value, type);
        } else if constexpr (isRef<T>) {
            return loadRef(name, value, type);
        } else if constexpr (std::is_same_v<T, std::string> || std::is_same_v<T, bool> || std::is_same_v<T, double>) {
            return element.get(name, value);
        } else if constexpr (std::is_floating_point_v<T>) {
            double number;
            return element.get(name, number) && (value = static_cast<T>(number), true);
        } else if constexpr (Number<T>) {
            int64_t number;
            if (!element.get(name, number)) return false;
            value = fitted<T>(name, number);
            return true;
        } else {
            return loadText(element, name, value);
        }
    }

private:
    template<class Stored, class T> bool loadNumbers(const char* name, T& value) {
        std::vector<Stored> numbers;
        if (!element.get(name, numbers)) return false;
        if constexpr (isList<T>) value.resize(numbers.size());
        else if (numbers.size() != std::size(value)) fail(E_FAIL, std::string(name) + " has a wrong count of values.");
        std::transform(numbers.begin(), numbers.end(), std::begin(value), [&](Stored number) {
            return fitted<std::remove_cvref_t<decltype(*std::begin(value))>>(name, number);
        });
        return true;
    }
    template<class T, class Stored> static T fitted(const char* name, Stored number) {
        const T value = static_cast<T>(number);
        if constexpr (std::is_integral_v<Stored>)
            if (static_cast<Stored>(value) != number) fail(E_FAIL, std::string(name) + " is out of its range.");
        return value;
    }
    template<class T> bool loadItems(const char* name, T& values, const char* type) {
        const std::vector<Element> found = element.children(name);
        if (found.empty()) return false;
        values.clear();
        for (const Element& item : found) {
            if constexpr (Fielded<typename T::value_type>) {
                TextLoader inner{item, version};
                values.emplace_back().fields(inner);
            } else if constexpr (std::is_same_v<typename T::value_type, Variant>) {
                values.push_back(textValue(item));
            } else {
                values.push_back(refOf<typename T::value_type>(item.object(type)));
            }
        }
        return true;
    }
    template<class I> bool loadRef(const char* name, Ref<I>& value, const char* type) {
        Ref<IUnknown> object;
        if (!element.get(name, object, type)) return false;
        value = refOf<Ref<I>>(object);
        return true;
    }
    template<class R> static R refOf(const Ref<IUnknown>& object) {
        R wanted = object.query<std::remove_reference_t<decltype(*std::declval<R>())>>();
        if (object && !wanted) fail(E_NOINTERFACE, "The stored object is of another kind than expected here.");
        return wanted;
    }
};

// Turns a plain copy of a state into an independent one: its objects become copies, too, but for the shared ones.
struct Separator {
    static constexpr bool reading = false, stream = false, text = false;
    int version = 0;

    template<class T> void operator()(const char*, T&& value, FieldOptions options = {}) {
        if (!options.shared) separate(value);
    }
    template<class T> void separate(T& value) {
        if constexpr (Fielded<T>) {
            value.fields(*this);
        } else if constexpr (isRef<T>) {
            value = copyOf(value);
        } else if constexpr (std::is_same_v<T, Variant>) {
            if (const Ref<IUnknown> object = value.object()) value = copyOfObject(object.get());
        } else if constexpr (isList<T> || isRow<T>) {
            using Item = std::remove_cvref_t<decltype(*std::begin(value))>;
            if constexpr (isRef<Item> || Fielded<Item> || std::is_same_v<Item, Variant>)
                for (auto& item : value) separate(item);
        }
    }
};

// The versions of a class, by the version of the document: Versions{-1, -1, 1, 2} can't be stored in documents 0 and 1,
// is at version 1 in document 2 and at version 2 in all that follow. Versions::from(320) starts with that document.
class Versions {
public:
    constexpr Versions(std::initializer_list<int> table) : count_(table.size()) {
        std::copy(table.begin(), table.end(), table_.begin());
    }
    static constexpr Versions from(vexaQuorinVersion first, int version = 1) {
        Versions all{version};
        all.first_ = first;
        return all;
    }
    constexpr int at(vexaQuorinVersion document) const {
        if (document < first_) return -1;
        return table_[std::min<size_t>(static_cast<size_t>(document - first_), count_ - 1)];
    }
    constexpr bool supports(vexaQuorinVersion document) const { return at(document) >= 1; }
    constexpr int newest() const { return table_[count_ - 1]; }
    constexpr vexaQuorinVersion firstDocument() const {
        vexaQuorinVersion document = first_;
        while (!supports(document)) ++document;
        return document;
    }

private:
    std::array<int, 24> table_{};
    size_t count_;
    vexaQuorinVersion first_ = 0;
};

}  // namespace vexa

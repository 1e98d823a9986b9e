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
//             a("Exact", as<int16_t>(exact), {.since = 2});   // as 16 bits, from version 2 of the class on
//             a("SpatialReference", reference, {.shared = true});
//         }
//     };
//
// The order of fields is that of the stream form. XML and JSON find fields by their name (in JSON it starts with a
// small letter), and leave a missing field unchanged. To make a type of your own storable, give it a `fields` function,
// or the free functions `storeValue` and `loadValue` (and `storeText` and `loadText` for XML and JSON). Plain structs
// are written to streams as raw memory.
//
// Most lists need no more. For special stored forms there are these options:
//
//         auto count = static_cast<int32_t>(points.size());   // written from the list, read from the stream
//         a("Count", count, {.forms = inStream});
//         a("Terms", terms, {.since = 2, .until = 9});        // not in version 10 and later
//         a("Points", counted(points, count));                // no count in front of them
//         a(a.json ? "shift" : "Offset", shift);              // also a.reading, a.stream, a.xml, a.text,
//         if (fitted) a("Residuals", residuals);              // a.version (of the class), a.document
//         if (a.option("NoPoints")) ...                       // a switch that the caller has set
//
// Clones are made by the same list, with none of the forms set. Therefore an object that only one form holds is listed
// with .forms, not under an `if (a.stream)`.
#pragma once

#include <vexa/geometry.h>

#include "platform/core/containers.h"
#include "platform/core/depth.h"
#include "platform/core/json.h"
#include "platform/core/stream.h"
#include "platform/core/variant_text.h"
#include "platform/core/versions.h"
#include "platform/core/xml.h"

#include <algorithm>
#include <array>
#include <climits>

namespace vexa {

enum FieldForms : unsigned { inStream = 1, inXml = 2, inJson = 4, inText = inXml | inJson, everywhere = 7 };

struct FieldOptions {
    int since = 0;  // first and last version of the class that has the field
    int until = INT_MAX;
    unsigned forms = everywhere;
    bool shared = false;    // a clone refers to the same object instead of a copy
    const char* type = "";  // type of an object, for texts that don't name it
};

// Stores a value as another type: as<int16_t>(flag) writes -1 or 0.
template<class Wire, class T> struct As { T& value; };
template<class Wire, class T> As<Wire, T> as(T& value) { return {value}; }

// A list whose length is stored elsewhere in the stream. In XML and JSON it is an ordinary list, and `count` isn't
// used.
template<class T> struct Counted {
    std::vector<T>& list;
    int64_t count;
};
template<class T> Counted<T> counted(std::vector<T>& list, int64_t count) { return {list, count}; }

// Properties of the form that a field list is reading or writing.
template<bool Reading, unsigned Form> struct FormFacts {
    static constexpr bool reading = Reading, stream = Form == inStream, xml = Form == inXml, json = Form == inJson,
                          text = xml || json;
    int version = 0;  // version of the class
    vexaQuorinVersion document = currentDocumentVersion;

protected:
    bool has(const FieldOptions& options) const {
        return (options.forms & Form) && version >= options.since && version <= options.until;
    }
};

// Stands for a form when the compiler checks whether a type has a field list.
struct FieldProbe : FormFacts<false, 0> {
    template<class T> bool operator()(const char*, T&&, FieldOptions = {}) { return true; }
    bool option(const char*) const { return false; }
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
template<class T> inline constexpr bool isCounted = false;
template<class T> inline constexpr bool isCounted<Counted<T>> = true;
template<class T>
concept Number = std::is_arithmetic_v<T> || std::is_enum_v<T>;
template<class T>  // texts contain the coordinates in a row, also for lists of points
concept WksPoint = std::is_same_v<T, WKSPoint> || std::is_same_v<T, WKSPointZ> ||
    (std::is_aggregate_v<T> && sizeof(T) == sizeof(WKSPoint) && requires(T point) {
        { point.x } -> std::same_as<double&>;
        { point.y } -> std::same_as<double&>;
    });
template<class T>
concept Flat = Number<T> || WksPoint<T>;

// The calls answer whether the field was there.
struct StreamSaver : FormFacts<false, inStream> {
    StreamWriter& out;

    StreamSaver(StreamWriter& writer, int classVersion)
        : FormFacts{classVersion, documentVersionOf(writer.stream())}, out(writer) {}
    bool option(const char* name) const { return threadOption(name); }

    template<class T> bool operator()(const char*, T&& value, FieldOptions options = {}) {
        return has(options) && (store(value), true);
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
    template<class T> void store(Counted<T>& counted) {
        if (counted.count != static_cast<int64_t>(counted.list.size()))
            fail(E_FAIL, "A list to be stored has another length than announced.");
        storeItems(counted.list);
    }

private:
    template<class T> void storeItems(T& values) {
        using Item = std::remove_reference_t<decltype(*std::begin(values))>;
        if constexpr (Flat<Item>) out.bytes(std::data(values), std::size(values) * sizeof(Item));
        else
            for (Item& item : values) store(item);
    }
};

struct StreamLoader : FormFacts<true, inStream> {
    StreamReader& in;

    StreamLoader(StreamReader& from, int classVersion)
        : FormFacts{classVersion, documentVersionOf(from.stream())}, in(from) {}
    bool option(const char* name) const { return threadOption(name); }

    template<class T> bool operator()(const char*, T&& value, FieldOptions options = {}) {
        return has(options) && (load(value), true);
    }
    template<class T> void load(T& value) {
        if constexpr (Fielded<T>) {
            value.fields(*this);
        } else if constexpr (isList<T>) {
            loadItems(value, in.get<int32_t>());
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
    template<class T> void load(Counted<T>& counted) { loadItems(counted.list, counted.count); }

private:
    template<class T> void loadItems(std::vector<T>& values, int64_t count) {
        if constexpr (Flat<T>) {
            values = in.list<T>(count);
        } else {
            values.clear();
            for (size_t left = in.checkedCount(count, 1); left > 0; --left) load(values.emplace_back());
        }
    }
    template<class I> Ref<I> loadRef(const Ref<I>&) { return in.object<I>(); }
};

// Serves XML and JSON alike; Element is XmlElement or JsonElement.
template<class Element> constexpr unsigned formOf = std::is_same_v<Element, JsonElement> ? inJson : inXml;

template<class Element> struct TextSaver : FormFacts<false, formOf<Element>> {
    Element element;

    TextSaver(Element place, int classVersion)
        : FormFacts<false, formOf<Element>>{classVersion, place.version()}, element(place) {}
    bool option(const char* name) const { return element.option(name); }

    template<class T> bool operator()(const char* name, T&& value, FieldOptions options = {}) {
        return this->has(options) && (store(name, value), true);
    }
    template<class T> void store(const char* name, T& value) {
        if constexpr (isAs<T>) {
            store(name, value.value);
        } else if constexpr (isCounted<T>) {
            store(name, value.list);
        } else if constexpr (Fielded<T>) {
            TextSaver inner(element.add(name), this->version);
            value.fields(inner);
        } else if constexpr (WksPoint<T>) {
            storePoints(name, std::span<const T>(&value, 1));
        } else if constexpr (isList<T> || isRow<T>) {
            using Item = std::remove_cvref_t<decltype(*std::begin(value))>;
            if constexpr (WksPoint<Item>) {
                storePoints(name, std::span<const Item>(value));
            } else if constexpr (std::is_floating_point_v<Item>) {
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
    template<class P> void storePoints(const char* name, std::span<const P> points) {
        element.set(name, std::span(reinterpret_cast<const double*>(points.data()), points.size_bytes() / 8));
    }
    template<class T> void storeItem(const char* name, T& item) {
        if constexpr (isRef<T>) {
            if (item) element.add(name).setObject(item.get());  // null objects aren't written to lists in texts
        } else {
            store(name, item);
        }
    }
};

// Ignores the versions of fields: texts name their fields, so each is read wherever it is found.
template<class Element> struct TextLoader : FormFacts<true, formOf<Element>> {
    Element element;

    TextLoader(Element place, int classVersion)
        : FormFacts<true, formOf<Element>>{classVersion, place.version()}, element(place) {}
    bool option(const char* name) const { return element.option(name); }

    template<class T> bool operator()(const char* name, T&& value, FieldOptions options = {}) {
        return (options.forms & formOf<Element>)&&load(name, value, options.type);
    }
    template<class T> bool load(const char* name, T& value, const char* type) {
        if constexpr (isAs<T>) {
            return load(name, value.value, type);
        } else if constexpr (isCounted<T>) {
            return load(name, value.list, type);
        } else if constexpr (Fielded<T>) {
            const std::vector<Element> found = element.children(name);
            if (found.empty()) return false;
            TextLoader inner(found.front(), this->version);
            value.fields(inner);
            return true;
        } else if constexpr (WksPoint<T>) {
            std::array<T, 1> one;
            return loadPoints(name, one) && (value = one[0], true);
        } else if constexpr (isList<T> || isRow<T>) {
            using Item = std::remove_cvref_t<decltype(*std::begin(value))>;
            if constexpr (WksPoint<Item>) return loadPoints(name, value);
            else if constexpr (std::is_floating_point_v<Item>) return loadNumbers<double>(name, value);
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
            value = checkedNumber<T>(name, number);
            return true;
        } else {
            return loadText(element, name, value);
        }
    }

private:
    template<class T> bool loadPoints(const char* name, T& points) {
        constexpr size_t each = sizeof(*std::data(points)) / sizeof(double);
        std::vector<double> numbers;
        if (!element.get(name, numbers)) return false;
        if constexpr (isList<T>) points.resize(numbers.size() / each);
        if (numbers.size() != std::size(points) * each)
            fail(E_FAIL, std::string(name) + " has a wrong count of values.");
        std::copy(numbers.begin(), numbers.end(), reinterpret_cast<double*>(std::data(points)));
        return true;
    }
    template<class Stored, class T> bool loadNumbers(const char* name, T& value) {
        std::vector<Stored> numbers;
        if (!element.get(name, numbers)) return false;
        if constexpr (isList<T>) value.resize(numbers.size());
        else if (numbers.size() != std::size(value)) fail(E_FAIL, std::string(name) + " has a wrong count of values.");
        std::transform(numbers.begin(), numbers.end(), std::begin(value), [&](Stored number) {
            return checkedNumber<std::remove_cvref_t<decltype(*std::begin(value))>>(name, number);
        });
        return true;
    }
    template<class T, class Stored> static T checkedNumber(const char* name, Stored number) {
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
                TextLoader inner(item, this->version);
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

// Turns a shallow copy of a state into an independent one by copying its objects, except those marked as shared.
struct Separator : FormFacts<false, 0> {
    bool option(const char*) const { return false; }

    template<class T> bool operator()(const char*, T&& value, FieldOptions options = {}) {
        if (!options.shared) separate(value);
        return true;
    }
    template<class T> void separate(T& value) {
        if constexpr (Fielded<T>) {
            value.fields(*this);
        } else if constexpr (isCounted<T>) {
            separate(value.list);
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

}  // namespace vexa

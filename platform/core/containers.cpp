/*
 * Implements the arrays of objects, texts, numbers and variants, the property set and the UID
 * object, along with functions by which other C++ code creates and reads them. The arrays share
 * one template that converts between the interface's types and owning C++ types, so the stored
 * items free themselves. Property sets ignore case in names and keep their order; large ones add
 * an index, which has to follow each change of the list. The reading functions accept any
 * implementation of the interfaces and take a shortcut for number arrays of the classes defined
 * here.
 */
#include "platform/core/containers.h"

#include <vexa/environment.h>

#include "platform/core/depth.h"
#include "platform/core/persisted.h"

#include <algorithm>
#include <unordered_map>

namespace vexa {
namespace {

constexpr Versions always{1};

// How an array stores its elements, and how it converts them from and to the interface's type.
template<class In> struct Kept { using type = In; };
// Items are kept in types that own their content, so an array never depends on a text or object
// that its caller may release. Texts become UTF-8.
template<> struct Kept<BSTR> { using type = std::string; };
template<> struct Kept<VARIANT> { using type = Variant; };
template<> struct Kept<IUnknown*> { using type = Ref<IUnknown>; };

std::string keep(BSTR text) { return bstrToUtf8(text); }
Variant keep(const VARIANT& value) { return Variant(value); }
Ref<IUnknown> keep(IUnknown* object) { return Ref(object); }
// Numbers own nothing and are kept as they come.
template<Number T> T keep(T value) { return value; }

// The common part of all arrays. `In` is the type in the interface's methods, and `Self` supplies
// `itemName`, under which the items are stored. Indices start at 0, and wrong ones give
// E_INVALIDARG.
template<class Self, class ISomeArray, class In> struct Sequence : ISomeArray, PersistedInText<Self> {
    OBJECT_PART(ISomeArray, PersistedInText<Self>);
    static constexpr Versions versions = always;

    struct State {
        std::vector<typename Kept<In>::type> items;
        void fields(auto& a) {
            if (a.reading) items.clear();  // a text without items is an empty array
            a(Self::itemName, items);
        }
    };
    State state;

    HRESULT get_Count(int32_t* count) override { return give(count, state.items.size()); }
    HRESULT get_Element(int32_t index, In* value) override {
        if (!value) return E_POINTER;
        // `give` turns the kept item back into the interface's type, the opposite way to `keep`.
        return has(index) ? give(value, state.items[static_cast<size_t>(index)]) : E_INVALIDARG;
    }
    HRESULT put_Element(int32_t index, In value) override {
        if (!has(index)) return E_INVALIDARG;
        return guarded([&] { state.items[static_cast<size_t>(index)] = keep(value); });
    }
    HRESULT Add(In value) override {
        return guarded([&] { state.items.push_back(keep(value)); });
    }
    HRESULT Insert(int32_t index, In value) override {
        // The count itself is allowed and appends: with 3 items, 0 to 3 are valid. A negative
        // index becomes a huge number in the conversion, so it can't equal the count.
        if (!has(index) && static_cast<size_t>(index) != state.items.size()) return E_INVALIDARG;
        return guarded([&] { state.items.insert(state.items.begin() + index, keep(value)); });
    }
    HRESULT Remove(int32_t index) override {
        if (!has(index)) return E_INVALIDARG;
        state.items.erase(state.items.begin() + index);
        return S_OK;
    }
    HRESULT RemoveAll() override {
        state.items.clear();
        return S_OK;
    }

private:
    // The sign is tested first, since the conversion would turn -1 into a huge number.
    bool has(int32_t index) const { return index >= 0 && static_cast<size_t>(index) < state.items.size(); }
};

// Defines and registers one array class. The name must also exist in `classes`, as it supplies the
// class ID. `item` is part of the stored form, so texts already written depend on it.
#define VEXA_ARRAY_CLASS(Name, Interface, In, item)                         \
    class Name final : public Object<Name, Sequence<Name, Interface, In>> { \
    public:                                                                 \
        static constexpr Guid clsid = classes::Name;                        \
        static constexpr auto className = #Name;                            \
        static constexpr auto itemName = item;                              \
    };                                                                      \
    REGISTER_CLASS(Name)

VEXA_ARRAY_CLASS(Array, IArray, IUnknown*, "Items");
// Behaves like Array and differs from it only in class name and ID.
VEXA_ARRAY_CLASS(ArgumentArray, IArray, IUnknown*, "Items");
VEXA_ARRAY_CLASS(UnknownArray, IUnknownArray, IUnknown*, "Items");
VEXA_ARRAY_CLASS(StringArray, IStringArray, BSTR, "Strings");
VEXA_ARRAY_CLASS(LongArray, ILongArray, int32_t, "Ints");
VEXA_ARRAY_CLASS(DoubleArray, IDoubleArray, double, "Doubles");
VEXA_ARRAY_CLASS(VariantArray, IVariantArray, VARIANT, "Values");

// Named values in the order in which they were first set. Setting an existing name replaces its
// value in place, and the name keeps the spelling it had first.
class PropertySet final : public Object<PropertySet, IPropertySet2, PersistedInText<PropertySet>> {
public:
    static constexpr Guid clsid = classes::PropertySet;
    static constexpr auto className = "PropertySet";
    static constexpr Versions versions = always;

    struct Property {
        std::string name;
        Variant value;
        void fields(auto& a) {
            a("Name", name);
            a("Value", value);
        }
    };
    struct State {
        std::vector<Property> properties;
        // The keys are in lower case. An empty map means that there is no index, and `find` then
        // searches the list.
        std::unordered_map<std::string, size_t> places;  // index by name; only for large sets, others are searched
        // The number of properties that were removed since the index was built. A property lies at most this many
        // places before the place in the index.
        size_t gone = 0;
        void fields(auto& a) {
            // a text without properties is an empty set
            if (a.reading) {
                properties.clear();
                places.clear();
            }
            a("Properties", properties);
            // The index isn't stored, so it is built anew from the properties just read.
            if (a.reading) findPlaces();
        }
        // Must run whenever places have changed in a way that `gone` doesn't describe. Below 50
        // properties it only drops the index.
        void findPlaces() {
            places.clear();
            gone = 0;
            if (properties.size() < minIndexedCount) return;
            // Keeps the first of several equal names, which is also the one that a search through
            // the list finds.
            for (size_t i = 0; i < properties.size(); ++i) places.try_emplace(lowerCase(properties[i].name), i);
        }
        // The index isn't rebuilt for every removal, as that would take quadratic time.
        size_t remove(std::string_view name) {
            const size_t removed =
                std::erase_if(properties, [&](const Property& property) { return equalNoCase(property.name, name); });
            // With 160 properties removed one by one, the ninth gives 144 against 151 left, and
            // the tenth gives 160 against 150 and rebuilds the index. So `gone` stays small, and
            // with it the search in `find`. Without an index nothing is erased from the map, and
            // `gone` isn't touched.
            if (removed > 0 && places.erase(lowerCase(name)) > 0 && 16 * (gone += removed) > properties.size())
                findPlaces();
            return removed;
        }
    };
    // Also the count at which `set` builds the index for the first time.
    static constexpr size_t minIndexedCount = 50;
    State state;

    // The result points into the list, so it holds only until a property is added or removed.
    const Variant* find(std::string_view name) const {
        if (!state.places.empty()) {
            const auto found = state.places.find(lowerCase(name));
            if (found == state.places.end()) return nullptr;
            // Starts at the earliest possible place and walks on to the name. If place 3 was
            // removed, `gone` is 1: a property indexed at 10 is found at 9 at once, one indexed at
            // 2 after a step from 1. The minimum keeps the start from falling below 0. The walk
            // ends because each name in the index is still in the list.
            size_t place = found->second - std::min(found->second, state.gone);
            while (!equalNoCase(state.properties[place].name, name)) ++place;
            return &state.properties[place].value;
        }
        for (const Property& property : state.properties)
            if (equalNoCase(property.name, name)) return &property.value;
        return nullptr;
    }
    void set(std::string_view name, Variant value) {
        // `find` is const for its readers; the set itself isn't const here, so the value may be
        // replaced. No place changes, and the index stays valid.
        if (const Variant* found = find(name)) return void(const_cast<Variant&>(*found) = std::move(value));
        state.properties.push_back({std::string(name), std::move(value)});
        // The new property is last, and its exact place goes into the index. That agrees with
        // `gone`, which only says how far before the indexed place a property may lie.
        if (!state.places.empty()) state.places.emplace(lowerCase(name), state.properties.size() - 1);
        else if (state.properties.size() == minIndexedCount) state.findPlaces();
    }

    HRESULT get_Count(int32_t* count) override { return give(count, state.properties.size()); }
    HRESULT GetProperty(BSTR name, VARIANT* value) override {
        if (!value) return E_POINTER;
        *value = {};
        return vexa::guarded([&] {
            const Variant* found = find(bstrToUtf8(name));
            // A missing property is a failure, unlike one that exists with an empty value.
            // `findProperty` relies on this difference.
            return found ? give(value, *found) : E_FAIL;
        });
    }
    HRESULT GetAllProperties(VARIANT* names, VARIANT* values) override {
        if (!names || !values) return E_POINTER;
        return guarded([&] {
            const auto count = static_cast<uint32_t>(state.properties.size());
            // Both arrays are filled before either result is written, so a failure hands out
            // nothing and the destructors free what was made.
            SafeArray allNames(SafeArrayCreateVector(VT_BSTR, 0, count)),
                allValues(SafeArrayCreateVector(VT_VARIANT, 0, count));
            if (!allNames || !allValues) fail(E_OUTOFMEMORY);
            for (uint32_t i = 0; i < count; ++i) {
                // `detach` passes ownership to the array, which frees the texts when it is
                // destroyed. Name and value of a property have the same index in the two arrays.
                static_cast<BSTR*>(allNames.get()->data)[i] = Bstr(state.properties[i].name).detach();
                static_cast<VARIANT*>(allValues.get()->data)[i] = Variant(state.properties[i].value).detach();
            }
            *names = Variant(std::move(allNames)).detach();
            *values = Variant(std::move(allValues)).detach();
        });
    }
    HRESULT SetProperty(BSTR name, VARIANT value) override {
        return guarded([&] { set(bstrToUtf8(name), Variant(value)); });
    }
    HRESULT SetProperties(VARIANT names, VARIANT values) override {
        return guarded([&] {
            const size_t count = countOf(names);
            // Compared before the first property is set, so unequal numbers change nothing. A
            // failure later on leaves the earlier properties set, and of repeated names the last
            // value stays.
            if (countOf(values) != count) fail(E_INVALIDARG, "The numbers of names and values differ.");
            for (size_t i = 0; i < count; ++i) set(elementOf(names, i).text(), elementOf(values, i));
        });
    }
    HRESULT RemoveProperty(BSTR name) override {
        return guarded([&] { return state.remove(bstrToUtf8(name)) > 0 ? S_OK : S_FALSE; });
    }

    // Two sets are equal when they hold the same properties, in whatever order.
    HRESULT IsEqual(IPropertySet* other, VARIANT_BOOL* equal) override {
        if (!equal) return E_POINTER;
        *equal = VARIANT_FALSE;
        if (!other) return S_OK;
        return guarded([&] {
            int32_t count = 0;
            check(other->get_Count(&count));
            // With equal counts and no repeated names it is enough to look up this set's
            // properties in the other: an extra name there would leave one of these without a
            // partner.
            give(equal,
                 static_cast<size_t>(count) == state.properties.size() &&
                     std::all_of(state.properties.begin(), state.properties.end(), [&](const Property& property) {
                         // Asks through the interface, as the other set may be of a different
                         // class. A name that is missing there makes the sets unequal.
                         const std::optional<Variant> found = findProperty(other, property.name);
                         return found && equalValues(*found, property.value);
                     }));
        });
    }
    HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override {
        // An object without IPropertySet gives null here, and the other overload then answers
        // false instead of failing.
        const auto set = queryAs<IPropertySet>(other);
        return IsEqual(set.get(), equal);
    }

private:
    // Goes down into arrays element by element and lets objects compare themselves. As values can
    // be nested, and a property set within a set leads back here, each level has a guard.
    static bool equalValues(const Variant& a, const Variant& b) {
        const DepthGuard here;
        if (a == b) return true;
        // Only arrays of the same type are compared by element; different lengths end the
        // comparison before the first one.
        if (a.isArray() && a.type() == b.type()) {
            const size_t count = countOf(a);
            bool equal = count == countOf(b);
            for (size_t i = 0; equal && i < count; ++i) equal = equalValues(elementOf(a, i), elementOf(b, i));
            return equal;
        }
        // Objects without IClone on both sides, and plain values that differ, keep the answer
        // false.
        const auto one = a.object<IClone>(), two = b.object<IClone>();
        VARIANT_BOOL equal = VARIANT_FALSE;
        if (one && two) check(one->IsEqual(two.get(), &equal));
        return equal != VARIANT_FALSE;
    }
};
REGISTER_CLASS(PropertySet);

// Holds a single GUID as an object, so that it can be passed and stored where an object is needed.
class UID final : public Object<UID, IUID, Persisted<UID>> {
public:
    static constexpr Guid clsid = classes::UID;
    static constexpr auto className = "UID";
    static constexpr Versions versions = always;
    struct State {
        Guid value;
        void fields(auto& a) { a("Value", value, {.forms = inStream}); }
    };
    State state;
    HRESULT get_Value(Guid* value) override { return give(value, state.value); }
    HRESULT put_Value(const Guid& value) override {
        // Hosts in other languages pass a pointer, which may be null. `volatile` keeps the compiler from removing the
        // check, as it assumes that references are never null.
        const Guid* volatile given = &value;
        const Guid* id = given;
        if (!id) return E_POINTER;
        state.value = *id;
        return S_OK;
    }
};
REGISTER_CLASS(UID);

// Fills the new object's list directly, without a call and a check for each value. `Class` must
// keep its items in a type that can be made from `T`.
template<class Class, class I, class T> Ref<I> newArrayOf(std::span<const T> values) {
    const Ref<Class> made = make<Class>();
    made->state.items.assign(values.begin(), values.end());
    return made;
}

// Reads through the interface, since hosts may pass arrays of their own classes.
template<class I, class Read> auto itemsOf(I* array, Read&& read) {
    int32_t count = 0;
    // A null array is read as an empty one. A failing call raises, here and in `read`.
    if (array) check(array->get_Count(&count));
    std::vector<decltype(read(0))> items;
    for (int32_t i = 0; i < count; ++i) items.push_back(read(i));
    return items;
}
// An array of the class `Own` has its list copied at once. For others each value costs a call
// through the interface.
template<class Own, class T> std::vector<T> numbersOf(ISequence<T>* array) {
    if (const auto own = implementation<Own>(array)) return own->state.items;
    return itemsOf(array, [&](int32_t i) {
        T value;
        check(array->get_Element(i, &value));
        return value;
    });
}

}  // namespace

Ref<IUID> newUID(const Guid& value) {
    const Ref<UID> made = make<UID>();
    made->state.value = value;
    return made;
}
Ref<IPropertySet> newPropertySet() { return make<PropertySet>(); }

// Tells a missing property from an empty one. Any failure of the set counts as missing, and so
// does a null set.
std::optional<Variant> findProperty(IPropertySet* set, std::string_view name) {
    Variant value;
    if (!set || failed(set->GetProperty(Bstr(name), value.out()))) return std::nullopt;
    return value;
}
// For callers to whom a missing property and an empty one mean the same.
Variant property(IPropertySet* set, std::string_view name) { return findProperty(set, name).value_or(Variant()); }
void setProperty(IPropertySet* set, std::string_view name, const Variant& value) {
    // Unlike the reading functions, this one raises for a null set, as the value would otherwise
    // be lost unnoticed.
    check(set ? set->SetProperty(Bstr(name), value.get()) : E_POINTER);
}
bool option(IPropertySet* set, std::string_view name, bool otherwise) {
    const Variant value = property(set, name);
    // The default applies to a null set, a missing property and an empty value alike.
    return value.empty() ? otherwise : value.as<bool>();
}

// Reads a setting of the raster environment. Whatever is absent on the way, be it class, object,
// property or value, makes the answer false; the chain stops there, so later steps can rely on the
// earlier ones.
bool threadOption(std::string_view name) {
    const Ref<IClassFactory> factory = loadedClass(classes::RasterEnvironment);  // without it there are no settings
    Ref<IRasterEnvironment> environment;
    Variant value;
    return factory &&
           factory->CreateInstance(nullptr, IRasterEnvironment::iid, reinterpret_cast<void**>(environment.out())) >=
               0 &&
           environment->GetProperty(Bstr(name), value.out()) == S_OK && !value.empty() && value.as<bool>();
}

Ref<IDoubleArray> newDoubleArray(std::span<const double> values) {
    return newArrayOf<DoubleArray, IDoubleArray>(values);
}
Ref<ILongArray> newLongArray(std::span<const int32_t> values) { return newArrayOf<LongArray, ILongArray>(values); }
Ref<IStringArray> newStringArray(std::span<const std::string> values) {
    return newArrayOf<StringArray, IStringArray>(values);
}
Ref<IArray> newArray() { return make<Array>(); }
// The class named here is the one whose arrays take the shortcut in `numbersOf`.
std::vector<double> valuesOf(IDoubleArray* array) { return numbersOf<DoubleArray>(array); }
std::vector<int32_t> valuesOf(ILongArray* array) { return numbersOf<LongArray>(array); }
std::vector<std::string> valuesOf(IStringArray* array) {
    // Each text arrives as a BSTR that `text` owns and frees, and goes on as UTF-8.
    return itemsOf(array, [&](int32_t i) {
        Bstr text;
        check(array->get_Element(i, text.out()));
        return text.str();
    });
}

}  // namespace vexa

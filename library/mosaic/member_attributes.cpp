/*
 * Turns loosely typed attributes into lists with one value for each member, and those lists into
 * the dimensions of slices. argumentsIn fills a property set from JSON, memberAttributes
 * normalises such a set for a number of members, attributesMoved keeps its lists in step when a
 * member comes or goes, and slicesOf and slicesAlong read dimensions from it. The functions build
 * new sets and leave the given ones unchanged. The length of a list decides whether it belongs to
 * the members.
 */
#include "mosaic/member_attributes.h"

#include "platform/com/numbers.h"
#include "platform/com/text.h"
#include "platform/core/containers.h"
#include "platform/core/date.h"
#include "platform/core/json.h"
#include "platform/core/path.h"
#include "platform/core/properties_in.h"
#include "platform/raster_store/raster_input.h"

#include <nlohmann/json.hpp>

#include <algorithm>
#include <cmath>
#include <numeric>

namespace vexa {
namespace {

bool isOneOf(std::string_view name, std::initializer_list<std::string_view> names) {
    return std::ranges::any_of(names, [&](std::string_view one) { return equalNoCase(name, one); });
}
bool isTime(std::string_view name) {
    return isOneOf(name, {"StdTime", "Time", "Date", "AcquisitionDate", "acquisition_date"});
}

// Whether each member has a value, so that the list can be a dimension.
bool isDimension(std::span<const double> values, size_t members) {
    // A single not-a-number rules a list out. attributesMoved inserts one for a new member, so
    // such a list is no dimension while that value is unset.
    return values.size() == members && std::ranges::none_of(values, [](double value) { return std::isnan(value); });
}

// Three members get 1, 2 and 3.
SliceDimension numberedDimension(size_t members) {
    std::vector<double> numbers(members);
    std::iota(numbers.begin(), numbers.end(), 1);
    return {"ID", std::move(numbers)};
}

}  // namespace

std::optional<std::vector<double>> MemberAttribute::numbers() const {
    const auto array = value.object<IDoubleArray>();
    return array ? std::optional(valuesOf(array.get())) : std::nullopt;
}
std::optional<std::vector<std::string>> MemberAttribute::texts() const {
    const auto array = value.object<IStringArray>();
    return array ? std::optional(valuesOf(array.get())) : std::nullopt;
}
// A member beyond the end of a list gets an empty value, while a value that is no list holds for
// every member. The whole list is copied on each call, so loops over many members do better with
// numbers() or texts().
Variant MemberAttribute::of(size_t member) const {
    if (const auto all = numbers()) return member < all->size() ? Variant((*all)[member]) : Variant();
    if (const auto all = texts()) return member < all->size() ? Variant((*all)[member]) : Variant();
    return value;
}

std::vector<MemberAttribute> attributesIn(IPropertySet* set) {
    std::vector<MemberAttribute> all;
    // Besides "Variable", empty names and names of a single character are left out.
    for (const auto& [name, value] : propertiesIn(set))
        if (name.size() > 1 && !equalNoCase(name, "Variable")) all.push_back({name, value});
    return all;
}

// An empty key means "Variable". Of a list of texts the first one counts; an empty list, or a
// value that is neither text nor texts, gives "value".
std::string variableIn(IPropertySet* set, std::string_view key) {
    const Variant value = property(set, key.empty() ? "Variable" : key);
    if (const auto names = MemberAttribute{"", value}.texts()) return names->empty() ? "value" : names->front();
    return value.type() == VT_BSTR ? value.text() : "value";
}

Ref<IPropertySet> memberAttributes(IPropertySet* given, size_t members) {
    const auto newAttributes = newPropertySet();
    setProperty(newAttributes.get(), "Variable", Variant(variableIn(given)));
    bool hasDimension = false;
    for (const auto& [name, value] : attributesIn(given)) {
        const MemberAttribute attribute{name, value};
        Variant storedValue = value;
        if (isTime(name) && value.type() == VT_UNKNOWN) {
            // An attribute holds either numbers or texts, so only one of the two sources fills
            // `times`. A text that can't be read is dropped and shows up in the length check:
            // three members with one bad date leave two times, which raises the error.
            std::vector<double> times = attribute.numbers().value_or(std::vector<double>());
            for (const std::string& text : attribute.texts().value_or(std::vector<std::string>()))
                if (double time; readDate(text, time)) times.push_back(time);
            if (times.size() != members) fail(E_INVALIDARG, "Invalid time values: " + name);
            storedValue = Variant(newDoubleArray(times));
        }
        setProperty(newAttributes.get(), name, storedValue);
        // Looks at the stored value, not the given one, so that times converted from texts count
        // as a dimension too.
        const auto numbers = MemberAttribute{name, storedValue}.numbers();
        hasDimension |= numbers && numbers->size() == members;
    }
    if (!hasDimension && members > 0)
        setProperty(newAttributes.get(), "ID", Variant(newDoubleArray(numberedDimension(members).values)));
    return newAttributes;
}

// `members` is the count before the change. `place` may equal it when inserting, but must be below
// it when removing.
Ref<IPropertySet> attributesMoved(IPropertySet* attributes, size_t members, size_t place, int by) {
    if (!attributes) return nullptr;
    const auto moved = [&](auto list, auto unknown) {
        // A list of another length doesn't belong to the members one by one, so it stays as it is.
        if (list.size() != members) return list;
        const auto at = list.begin() + static_cast<ptrdiff_t>(place);
        // At place 1, the numbers 5, 7, 9 become 5, not-a-number, 7, 9 when inserting, and 5, 9
        // when removing.
        if (by > 0) list.insert(at, unknown);
        else list.erase(at);
        return list;
    };
    auto newAttributes = newPropertySet();
    // attributesIn leaves the variable out, so it is carried over separately.
    setProperty(newAttributes.get(), "Variable", property(attributes, "Variable"));
    for (const auto& [name, value] : attributesIn(attributes)) {
        const MemberAttribute attribute{name, value};
        if (const auto numbers = attribute.numbers())
            setProperty(newAttributes.get(), name, newDoubleArray(moved(*numbers, NAN)));
        else if (const auto texts = attribute.texts())
            setProperty(newAttributes.get(), name, newStringArray(moved(*texts, "")));
        else setProperty(newAttributes.get(), name, value);
    }
    return newAttributes;
}

Slices slicesOf(IPropertySet* attributes, size_t members) {
    Slices slices{variableIn(attributes), {}};
    for (const MemberAttribute& attribute : attributesIn(attributes))
        if (auto numbers = attribute.numbers(); numbers && isDimension(*numbers, members))
            slices.dimensions.push_back({attribute.name, std::move(*numbers)});
    // Members always get at least one dimension, even if each list of numbers has gaps or another
    // length.
    if (slices.dimensions.empty() && members > 0) slices.dimensions.push_back(numberedDimension(members));
    return slices;
}

// The dimensions come from the first source that names some: the argument, the set's "Dimensions",
// then a list called ID, OBJECTID or OID in this order, and finally the counted numbers. Unlike
// slicesOf, this raises an error for a named list that doesn't fit instead of passing over it.
Slices slicesAlong(IPropertySet* attributes, size_t members, std::string_view variableKey, std::string dimensions) {
    Slices slices{variableIn(attributes, variableKey), {}};
    const std::vector<MemberAttribute> attributeList = attributesIn(attributes);
    if (const Variant named = property(attributes, "Dimensions"); dimensions.empty() && named.type() == VT_BSTR)
        dimensions = named.text();
    // Once a name is found, `dimensions` is no longer empty, so the later names are passed over.
    for (const std::string_view name : {"ID", "OBJECTID", "OID"})
        if (dimensions.empty() && property(attributes, name).type() == VT_UNKNOWN) dimensions = name;
    if (dimensions.empty()) {
        slices.dimensions.push_back(numberedDimension(members));
        return slices;
    }
    for (const std::string& name : splitList(dimensions, ",")) {
        const auto attribute = std::ranges::find_if(
            attributeList, [&](const MemberAttribute& one) { return equalNoCase(one.name, name); });
        if (attribute == attributeList.end()) fail(E_INVALIDARG, "Invalid dimension: " + name);
        std::vector<double> values = attribute->numbers().value_or(std::vector<double>());
        // Texts that are no numbers are dropped, so the list becomes too short and isDimension
        // refuses it. With two members, "10" and "x" leave one value.
        for (const std::string& text : attribute->texts().value_or(std::vector<std::string>()))
            if (double number; readNumber(text, number)) values.push_back(number);
        if (!isDimension(values, members)) fail(E_INVALIDARG, "Invalid dimension: " + name);
        // Any of the time names becomes "StdTime", so a dimension asked for as "AcquisitionDate"
        // is found under that name in the slices. Others keep the spelling of the set, not that of
        // the request.
        slices.dimensions.push_back({isTime(name) ? "StdTime" : attribute->name, std::move(values)});
    }
    if (slices.dimensions.empty()) fail(E_INVALIDARG, "Invalid dimension: " + dimensions);
    return slices;
}

// Goes by names alone, not by values, and is also true for slices without any dimension.
bool areNumbered(const Slices& slices) {
    return std::ranges::all_of(slices.dimensions, [](const SliceDimension& dimension) {
        return isOneOf(dimension.name, {"ID", "OBJECTID", "OID"});
    });
}

MosaicArguments argumentsIn(IJSONObject* object) {
    MosaicArguments arguments{{}, newPropertySet()};
    for (auto& [name, value] : jsonOf(object).items()) {
        const auto set = [&](const Variant& given) { setProperty(arguments.attributes.get(), name, given); };
        const auto areAll = [&](auto is) { return std::ranges::all_of(value, is); };
        // Null, an empty text and an empty list count as not given. An empty "rasters" therefore
        // leaves arguments.rasters null, and areAll, which would be true for an empty list, never
        // sees one.
        if (name.empty() || value.is_null() || value == "" || (value.is_array() && value.empty())) continue;
        if (isOneOf(name, {"raster", "rasters"}) && value.is_array()) {
            arguments.rasters = newArray();
            for (Json& one : value) {
                // A text is opened as a dataset; anything else is read as an object in its JSON
                // form.
                const Ref<IUnknown> raster =
                    one.is_string() ? openDataset(one.get<std::string>()) : JsonElement(one, nullptr).object();
                check(arguments.rasters->Add(raster.get()));
            }
        } else if (value.is_array() && areAll([](const Json& one) { return one.is_number(); })) {
            set(Variant(newDoubleArray(value.get<std::vector<double>>())));
        } else if (value.is_array() && areAll([](const Json& one) { return one.is_string(); })) {
            set(Variant(newStringArray(value.get<std::vector<std::string>>())));
        } else if (value.is_string()) {
            set(Variant(value.get<std::string>()));
        } else if (value.is_boolean()) {
            set(Variant(value.get<bool>()));
        } else if (value.is_number()) {
            set(Variant(value.get<double>()));
        } else {
            // Objects end here, and so do lists that mix types, such as [1, "a"].
            fail(E_INVALIDARG, "A mosaic's values are numbers and texts: " + name);
        }
    }
    return arguments;
}

}  // namespace vexa

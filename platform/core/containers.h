// Helpers that make, fill and read property sets and arrays with the types of the standard library, without BSTRs.
#pragma once

#include <vexa/containers.h>

#include "platform/com/variant.h"

#include <optional>

namespace vexa {

Ref<IUID> newUID(const Guid& value);
Ref<IPropertySet> newPropertySet();
// `property` gives an empty value when there is no set or no such property; `findProperty` tells a missing property
// from an empty one.
Variant property(IPropertySet* set, std::string_view name);
std::optional<Variant> findProperty(IPropertySet* set, std::string_view name);
void setProperty(IPropertySet* set, std::string_view name, const Variant& value);
bool option(IPropertySet* set, std::string_view name, bool otherwise = false);
bool threadOption(std::string_view name);  // a switch of the calling thread's raster environment
template<class T> T property(IPropertySet* set, std::string_view name, T otherwise) {
    const Variant value = property(set, name);
    return value.empty() ? otherwise : value.as<T>();
}

Ref<IDoubleArray> newDoubleArray(std::span<const double> values = {});
Ref<ILongArray> newLongArray(std::span<const int32_t> values = {});
Ref<IStringArray> newStringArray(std::span<const std::string> values = {});
Ref<IArray> newArray();

std::vector<double> valuesOf(IDoubleArray* array);  // empty for a null array
std::vector<int32_t> valuesOf(ILongArray* array);
std::vector<std::string> valuesOf(IStringArray* array);
template<class I> std::vector<Ref<I>> objectsOf(IArray* array) {
    std::vector<Ref<I>> objects;
    int32_t count = 0;
    if (array) check(array->get_Count(&count));
    for (int32_t i = 0; i < count; ++i) {
        Ref<IUnknown> object;
        check(array->get_Element(i, object.out()));
        objects.push_back(object.query<I>());
    }
    return objects;
}

}  // namespace vexa

// What is said of a mosaic's members beside their pixels: a set of named lists with a value for each of them. Those of numbers
// are dimensions along which the members lie; "Variable" names what all of them show.
#pragma once

#include <vexa/text_forms.h>

#include "platform/com/variant.h"
#include "platform/raster_store/slices/slices.h"

#include <optional>
#include <utility>

namespace vexa {

struct MemberAttribute {
    std::string name;
    Variant value;  // an IDoubleArray or an IStringArray with a value for each member, or one value for all

    std::optional<std::vector<double>> numbers() const;
    std::optional<std::vector<std::string>> texts() const;
    Variant of(size_t member) const;
};
std::vector<MemberAttribute> attributesIn(IPropertySet* set);                  // without the variable's name
std::string variableIn(IPropertySet* set, std::string_view key = "Variable");  // "value" unless it has one

// A set of one's own, in which texts that are times have become numbers. Members without any dimension get their numbers from
// 1 on, named "ID". Raises E_INVALIDARG for times that can't be read, or not one for each member.
Ref<IPropertySet> memberAttributes(IPropertySet* given, size_t members);
// After a member came to a place (by 1) or went (-1). Of a new one nothing is known: a number that is none, an empty text.
Ref<IPropertySet> attributesMoved(IPropertySet* attributes, size_t members, size_t place, int by);
Slices slicesOf(IPropertySet* attributes, size_t members);
// Along these dimensions alone, which may also be texts that are numbers. None: those that the set names under "Dimensions",
// else the members' numbers.
Slices slicesAlong(IPropertySet* attributes, size_t members, std::string_view variableKey, std::string dimensions);
bool areNumbered(const Slices& slices);  // only by the members' own numbers: there is no dimension

// {"rasters": [...], "StdTime": [...], ...}: rasters are paths or objects.
struct MosaicArguments {
    Ref<IArray> rasters;  // null: none are named
    Ref<IPropertySet> attributes;
};
MosaicArguments argumentsIn(IJSONObject* object);

}  // namespace vexa

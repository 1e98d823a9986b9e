// Attributes of a mosaic's members: a set of named lists with a value for each member. Lists of numbers are dimensions
// along which the members lie; "Variable" names the variable that all of them show.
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
std::vector<MemberAttribute> attributesIn(IPropertySet* set);                  // without "Variable"
std::string variableIn(IPropertySet* set, std::string_view key = "Variable");  // "value" if the set has no such name

// A copy of the set in which times given as texts have become numbers. Members without any dimension get the dimension
// "ID", which counts from 1. Raises E_INVALIDARG for times that can't be read, and for lists of another length.
Ref<IPropertySet> memberAttributes(IPropertySet* given, size_t members);
// The attributes after a member was inserted at `place` (`by` is 1) or removed (-1). A new member gets not-a-number or
// an empty text.
Ref<IPropertySet> attributesMoved(IPropertySet* attributes, size_t members, size_t place, int by);
Slices slicesOf(IPropertySet* attributes, size_t members);
// Slices along the named dimensions only, which may also be numbers given as texts. If no dimension is named, those
// that the set lists under "Dimensions" apply, else the members' numbers.
Slices slicesAlong(IPropertySet* attributes, size_t members, std::string_view variableKey, std::string dimensions);
bool areNumbered(const Slices& slices);  // true if the only dimension is the members' own number

// Reads {"rasters": [...], "StdTime": [...], ...}; rasters are paths or objects.
struct MosaicArguments {
    Ref<IArray> rasters;  // null: the object has no "rasters"
    Ref<IPropertySet> attributes;
};
MosaicArguments argumentsIn(IJSONObject* object);

}  // namespace vexa

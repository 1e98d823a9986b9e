// The names and values of a property set:
//
//     for (const auto& [name, value] : propertiesIn(set)) ...
#pragma once

#include "platform/core/containers.h"

namespace vexa {

// Empty for null.
inline std::vector<std::pair<std::string, Variant>> propertiesIn(IPropertySet* set) {
    Variant names, values;
    if (set) check(set->GetAllProperties(names.out(), values.out()));
    std::vector<std::pair<std::string, Variant>> all;
    for (size_t i = 0; i < countOf(names); ++i) all.emplace_back(elementOf(names, i).text(), elementOf(values, i));
    return all;
}

}  // namespace vexa

// Helpers that make commands and property sets in plain C++.
#pragma once

#include <vexa/commands.h>

#include "platform/com/activation.h"
#include "platform/core/containers.h"
#include "platform/core/record.h"

#include <string>
#include <vector>

namespace vexa {

inline Ref<IRasterCommand> newCommand(const std::string& name, int32_t id, const Variant& argument,
                                      const Guid& classId = classes::RasterCommand) {
    const auto command = create<IRasterCommand>(classId);
    check(command->Init(Bstr(name), id, argument));
    return command;
}

// A new set with the values of another one, which may be null. Objects among the values are shared.
inline Ref<IPropertySet> copyOfValues(IPropertySet* from) {
    const auto copy = newPropertySet();
    Variant names, values;
    if (!from) return copy;
    check(from->GetAllProperties(names.out(), values.out()));
    if (countOf(names) > 0) check(copy->SetProperties(names, values));
    return copy;
}

inline std::vector<Variant> elementsOf(IVariantArray* array) {
    int32_t count = 0;
    if (array) check(array->get_Count(&count));
    std::vector<Variant> elements(static_cast<size_t>(count));
    for (int32_t i = 0; i < count; ++i) check(array->get_Element(i, elements[static_cast<size_t>(i)].out()));
    return elements;
}

}  // namespace vexa

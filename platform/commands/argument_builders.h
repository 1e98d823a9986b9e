// Callbacks of the host that generators call for each argument ("CustomArgumentBuilder"). Templates refer to them by
// numbers, which are valid while the callback's entry lives. Numbers are safer than addresses: no input can make them
// call anything else.
#pragma once

#include <vexa/command_generators.h>

#include "platform/com/variant.h"

namespace vexa {

// Finds the builder for a value in a template: the builder object itself, or its number. Null for an empty value;
// raises for an unknown number.
Ref<IArgumentBuilder> argumentBuilder(const Variant& value);

}  // namespace vexa

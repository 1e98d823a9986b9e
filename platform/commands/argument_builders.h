// Functions of the host that generators call for each argument ("CustomArgumentBuilder"), known by numbers while their entry
// lives: a number can't be turned into a call of anything else.
#pragma once

#include <vexa/command_generators.h>

#include "platform/com/variant.h"

namespace vexa {

// Of a template's value: the builder itself, or the number of one. Null for an empty value; raises for one that names nobody.
Ref<IArgumentBuilder> argumentBuilder(const Variant& value);

}  // namespace vexa

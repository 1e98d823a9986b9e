// Converts values of properties to texts for people, and back. Numbers don't depend on the locale; dates have a format
// of their own.
#pragma once

#include "platform/com/variant.h"

namespace vexa {

// A date becomes "2024-02-29", or "2024-02-29 12:30:00" when it has a time of day; one outside the years 100 to 9999
// becomes "<?>". `target` may be `source`.
HRESULT ChangeVariantType(VARIANT* target, const VARIANT* source, VARTYPE type);

}  // namespace vexa

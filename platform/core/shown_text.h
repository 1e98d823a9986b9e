// Values as texts for users: dates and times in the format of the user's locale. Numbers don't follow the locale, since
// such texts are stored and read back, too.
#pragma once

#include "platform/core/containers.h"

namespace vexa {

// Converts like VariantChangeType; `target` and `source` may be the same. Dates before the year 100 and after 9999
// become "<?>". `flags` has no effect.
HRESULT ChangeVariantTypeLocalized(VARIANT* target, const VARIANT* source, uint16_t flags, VARTYPE type);

std::string shownText(const Variant& value, std::string otherwise = {});  // `otherwise` is for values without a text
std::string GetPropertyString(IPropertySet* properties, std::string_view name, std::string otherwise = {});

}  // namespace vexa

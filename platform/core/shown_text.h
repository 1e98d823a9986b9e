// Values as the user of this machine expects to read them: dates and times are written in the user's own way. Numbers aren't, since
// such texts are stored and read back, too.
#pragma once

#include "platform/core/containers.h"

namespace vexa {

// As VariantChangeType; both may be the same. Dates before the year 100 and after 9999 become "<?>". There are no flags.
HRESULT ChangeVariantTypeLocalized(VARIANT* target, const VARIANT* source, uint16_t flags, VARTYPE type);

std::string shownText(const Variant& value, std::string otherwise = {});  // `otherwise` for what has no text
std::string GetPropertyString(IPropertySet* properties, std::string_view name, std::string otherwise = {});

}  // namespace vexa

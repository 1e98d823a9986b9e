// What the libraries need of texts beside <vexa/text.h>.
#pragma once

#include <vexa/text.h>

namespace vexa {

// For keys, extensions and property names: letters A to Z without regard to case, everything else exact.
bool equalNoCase(std::string_view a, std::string_view b);
std::string lowerCase(std::string_view text);

}  // namespace vexa

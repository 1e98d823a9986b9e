#pragma once

#include <string>

namespace vexa {

// Converts text from old files to UTF-8, which the library's documents require. Text that isn't valid UTF-8 is taken as
// Latin-1.
std::string readableText(const std::string& text);

}  // namespace vexa

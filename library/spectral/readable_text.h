#pragma once

#include <string>

namespace vexa {

// Names of old files are in Latin-1 where they can't be UTF-8; a library's document takes UTF-8 alone.
std::string readableText(const std::string& text);

}  // namespace vexa

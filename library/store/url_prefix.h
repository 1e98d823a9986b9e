// Whether a path or URL lies below another one: "https://host/a" contains "https://host/a/b" and "https://HOST/a?x",
// but not "https://host/ab".
#pragma once

#include "platform/com/text.h"

namespace vexa {

inline bool liesBelow(std::string_view path, std::string_view start) {
    if (start.empty() || !equalNoCase(path.substr(0, start.size()), start)) return false;
    return path.size() == start.size() || start.back() == '/' ||
           std::string_view("/?").find(path[start.size()]) != std::string_view::npos;
}

}  // namespace vexa

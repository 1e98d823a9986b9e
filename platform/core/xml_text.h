// XML documents as text that reads back as the same document.
#pragma once

#include <pugixml.hpp>

#include <sstream>
#include <string>

namespace vexa {

inline std::string textOf(const pugi::xml_document& document, const char* indent) {
    std::ostringstream plain;
    document.save(plain, indent);
    std::string text;
    for (const char c : plain.str()) {  // readers take a plain carriage return for the end of a line
        if (c == '\r') text += "&#13;";
        else text += c;
    }
    return text;
}

}  // namespace vexa

// Writes XML documents as text that can be read back without changes.
#pragma once

#include <pugixml.hpp>

#include <sstream>
#include <string>

namespace vexa {

inline std::string textOf(const pugi::xml_document& document, const char* indent) {
    std::ostringstream plain;
    document.save(plain, indent);
    std::string text;
    for (const char c : plain.str()) {  // XML parsers read a plain carriage return as a line feed
        if (c == '\r') text += "&#13;";
        else text += c;
    }
    return text;
}

}  // namespace vexa

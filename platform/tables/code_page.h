// In which code page the texts of a dBASE table stand.
#pragma once

#include <cstdint>
#include <string>

namespace vexa {

// By the file beside the table that names it, whatever way people write the name, else by the mark in the table's own head.
// What says nothing, or what nobody knows, is Latin-1.
std::string codePageOf(const std::string& path, uint8_t mark);
std::string cpgOf(const std::string& path);  // that file

}  // namespace vexa

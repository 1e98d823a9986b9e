// Finds the code page of a dBASE table.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace vexa {

// The code page is named by the .cpg file beside the table, in various spellings, or else by the mark in the table's
// header. Tables are often copied without the .cpg file; then it is UTF-8 if the first records are in it, else Latin-1.
std::string codePageOf(const std::string& path, uint8_t mark, std::string_view records);
std::string cpgOf(const std::string& path);  // path of the .cpg file

}  // namespace vexa

// Finds the code page of a dBASE table.
#pragma once

#include <cstdint>
#include <string>

namespace vexa {

// The code page is named by the .cpg file beside the table, in various spellings, or else by the mark in the table's
// header. Latin-1 when neither gives a known code page.
std::string codePageOf(const std::string& path, uint8_t mark);
std::string cpgOf(const std::string& path);  // path of the .cpg file

}  // namespace vexa

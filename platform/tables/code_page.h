// Finds the code page of a dBASE table.
#pragma once

#include <string>
#include <string_view>

namespace vexa {

struct CodePage {
    std::string name;  // empty if nothing tells it, and all texts are in ASCII
    bool isGuess = false;
};
// The code page is named by the .cpg file beside the table, in various spellings, or else by the mark in the table's
// header. Tables are often copied without the .cpg file; then the guess is UTF-8 if the names or the records are in it,
// else Latin-1. `table` is the file's content, or its beginning.
CodePage codePageOf(const std::string& path, std::string_view table);
std::string cpgOf(const std::string& path);  // path of the .cpg file

}  // namespace vexa

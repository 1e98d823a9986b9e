// Facts about the loaded library.
#pragma once

#include <string>

namespace vexa {

std::string libraryPath();    // of the library's own file
std::string libraryFolder();  // where the data files beside it lie

}  // namespace vexa

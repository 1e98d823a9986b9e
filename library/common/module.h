// The path of the loaded library.
#pragma once

#include <string>

namespace vexa {

std::string libraryPath();    // the library's own file
std::string libraryFolder();  // the folder with the library and its data files

}  // namespace vexa

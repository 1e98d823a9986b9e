// ".qfr" and ".qfrx" files hold a function raster as text. Rasters in or below the folder of the file are named by
// relative paths, so that the folder may be moved.
#pragma once

#include "platform/function_rasters/function_template.h"

#include <string>
#include <string_view>
#include <vector>

namespace vexa {

bool isFunctionFile(std::string_view path);  // by its extension
Ref<IFunctionTemplate> readFunctionFile(const std::string& path);
std::vector<std::string> inputsOf(const std::string& path);  // the rasters that it names, which needn't exist
// Raises E_FAIL, and writes nothing, when a raster of the chain has no name or the chain is too deep to be read again.
void writeFunctionFile(const std::string& path, IFunctionTemplate* chain);

}  // namespace vexa

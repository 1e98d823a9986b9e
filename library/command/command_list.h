// Names and types of the commands' arguments. They serve to check arguments typed by a person: a misspelt name would
// otherwise be ignored and change the result unnoticed.
#pragma once

#include "command/args.h"

namespace vexa {

std::vector<std::string> commandNames();
std::string argumentsOf(const std::string& command);  // "Raster [Levels:number SkipExisting:flag]"
// Raises E_INVALIDARG for an unknown, missing or wrongly typed argument. The text lists the known ones.
void checkArguments(const std::string& command, IPropertySet* arguments);

}  // namespace vexa

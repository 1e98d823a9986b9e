// What the commands take, for those who run them with arguments that a person wrote: a misspelt name would change the
// result, and nobody would notice.
#pragma once

#include "command/args.h"

namespace vexa {

std::vector<std::string> commandNames();
std::string argumentsOf(const std::string& command);  // "Raster [Levels:number SkipExisting:flag]"
// Raises with a text that tells the known ones: for an argument that the command doesn't know, lacks, or that is of another
// kind.
void checkArguments(const std::string& command, IPropertySet* arguments);

}  // namespace vexa

// Tells which commands may run on machines that can be lost. Another worker runs the command of a lost one again, perhaps
// while that one still goes on. So only those may that return something, or write files that come out the same.
#pragma once

#include <vexa/commands.h>

namespace vexa {

bool isRepeatable(IRasterCommand* command);

}  // namespace vexa

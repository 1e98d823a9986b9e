// Which commands may run on machines that can be lost. Another worker then runs them again, perhaps while the lost one
// still goes on. So they only return something, or write files that come out the same.
#pragma once

#include <vexa/commands.h>

namespace vexa {

bool isRepeatable(IRasterCommand* command);

}  // namespace vexa

// What a worker answers who is asked for the colours that an image has at places on the ground: of the image alone, or together
// with up to four neighbours, in which the same places are looked for. Everything comes and goes in property sets.
#pragma once

#include "command/args.h"

namespace vexa {

// Raises a failure when the request lacks something or an image can't be read, and when no neighbour could be.
Ref<IPropertySet> answerPoints(const Args& request);

}  // namespace vexa

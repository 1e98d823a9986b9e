// Answers a request for the colours that an image shows at places on the ground. The request has a single image, or
// also up to four neighbours in which the same places are searched. Request and answer are property sets.
#pragma once

#include "command/args.h"

namespace vexa {

// Throws if the request is incomplete, an image can't be read or there is no neighbour to search.
Ref<IPropertySet> answerPoints(const Args& request);

}  // namespace vexa

// The cloud stores in which the images of a dataset lie, for tools that read them by themselves.
#pragma once

#include "platform/core/containers.h"

namespace vexa {

// By the path of each image its store's description, an IJSONObject. It can hold keys: whoever writes it down for a tool
// takes it away again.
Ref<IPropertySet> cloudStoresBelow(IUnknown* dataset);

}  // namespace vexa

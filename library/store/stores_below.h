// Finds the cloud stores that hold a dataset's images, for external tools that read the images themselves.
#pragma once

#include "platform/core/containers.h"

namespace vexa {

// Maps the path of each image to the description of its store, an IJSONObject. Descriptions can hold keys: a caller who
// writes them to a file for a tool has to delete the file afterwards.
Ref<IPropertySet> cloudStoresBelow(IUnknown* dataset);

}  // namespace vexa

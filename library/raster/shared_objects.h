// Reads objects that hosts have put into SharedRasterProperties, without keeping the library loaded as a reference to
// that object would.
#pragma once

#include <vexa/ref.h>

namespace vexa {

Ref<IUnknown> sharedObject(const char16_t* key);  // null when there is none

}  // namespace vexa

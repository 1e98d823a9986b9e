// What hosts have put into SharedRasterProperties, for classes that ask only in passing: the library can be unloaded all the same.
#pragma once

#include <vexa/ref.h>

namespace vexa {

Ref<IUnknown> sharedObject(const char16_t* key);  // null when there is none

}  // namespace vexa

// Registers the library's classes in the settings, so that hosts can create them without loading the library first.
#pragma once

#include <vexa/types.h>

namespace vexa {

HRESULT registerClasses();    // SELFREG_E_CLASS if the settings can't be written
HRESULT unregisterClasses();  // succeeds also for classes that aren't registered

}  // namespace vexa

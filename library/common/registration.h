// Enters the library's classes into the settings, so that hosts can create them without having loaded the library.
#pragma once

#include <vexa/types.h>

namespace vexa {

HRESULT registerClasses();    // SELFREG_E_CLASS when the settings can't be written
HRESULT unregisterClasses();  // classes that aren't there count as removed

}  // namespace vexa

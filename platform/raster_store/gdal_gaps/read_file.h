// A local file that GDAL only reads. GDAL would take a stream of the C library, which keeps one list of all that are open:
// whoever closes one goes through that list, and all others who open or close something wait for it.
#pragma once

#include <cpl_vsi_virtual.h>

#include <memory>

namespace vexa {

std::unique_ptr<VSIVirtualHandle> openToRead(const char* path);  // null for what is no plain file, or can't be opened

}  // namespace vexa

// Access to local files that GDAL only reads. GDAL would use streams of the C library. These are kept in one list,
// which is locked and searched whenever a stream is closed, so threads that open or close files would wait for each
// other.
#pragma once

#include <cpl_vsi_virtual.h>

#include <memory>

namespace vexa {

std::unique_ptr<VSIVirtualHandle> openToRead(const char* path);  // null if it is no regular file, or can't be opened

}  // namespace vexa

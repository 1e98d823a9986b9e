// One writer at a time: who changes a raster's file in place claims it, and all others that use this library, in this
// process or another, wait for him before they open the file to read or to write it. A claim ends with its process,
// however that ends. Folders of blocks need none: their files are replaced one by one.
#pragma once

#include <string>

namespace vexa {

class WriteClaim {
public:
    explicit WriteClaim(const std::string& path);  // raises STG_E_ACCESSDENIED when nobody gives way for some seconds
    ~WriteClaim();
    WriteClaim(const WriteClaim&) = delete;
    WriteClaim& operator=(const WriteClaim&) = delete;

private:
    int handle_ = -1;
};

bool isBeingWritten(const std::string& path);
void awaitWriter(const std::string& path);  // raises like the claim; no time is lost while there is none

}  // namespace vexa

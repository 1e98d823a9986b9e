// One writer at a time: who changes a raster's file in place claims it, and all others that use this library, in this
// process or another, wait for him before they open the file to read or to write it. A claim ends with its process,
// however that ends. Folders of blocks need none: their files are replaced one by one.
//
// Who reads pixels, changes them and writes them back has a turn around all that, or what others write meanwhile would go. Both
// are locks on the raster itself, as its folder may be closed to those who may change it.
#pragma once

#include "platform/core/held_file.h"

#include <string>

namespace vexa {

class WriteClaim {
public:
    explicit WriteClaim(const std::string& path);  // raises STG_E_ACCESSDENIED when nobody gives way for some seconds
    WriteClaim(const WriteClaim&) = delete;
    WriteClaim& operator=(const WriteClaim&) = delete;

private:
    HeldFile file_;
};

class WriteTurn {
public:
    explicit WriteTurn(const std::string& path);  // waits as long as others have it
    WriteTurn(const WriteTurn&) = delete;
    WriteTurn& operator=(const WriteTurn&) = delete;

private:
    HeldFile file_;
};

bool isBeingWritten(const std::string& path);
void awaitWriter(const std::string& path);  // raises like the claim; no time is lost while there is none

}  // namespace vexa

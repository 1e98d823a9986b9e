// Locks for changes of a raster's file. Code that changes a file in place claims it. Other users of this library, in
// any process, wait for the claim to end before they open the file. A claim ends with its process, even if that is
// killed. Block stores need no claims, because their files are replaced one by one.
//
// Code that reads pixels, changes them and writes them back holds a WriteTurn for all of that, so that no changes by
// others are lost in between. Both are locks on the raster's file itself, since a user who may change the file may not
// be allowed to create files beside it.
#pragma once

#include "platform/core/held_file.h"

#include <string>

namespace vexa {

class WriteClaim {
public:
    explicit WriteClaim(const std::string& path);  // raises STG_E_ACCESSDENIED if it isn't free after some seconds
    WriteClaim(const WriteClaim&) = delete;
    WriteClaim& operator=(const WriteClaim&) = delete;

private:
    HeldFile file_;
};

class WriteTurn {
public:
    explicit WriteTurn(const std::string& path);  // waits as long as necessary
    WriteTurn(const WriteTurn&) = delete;
    WriteTurn& operator=(const WriteTurn&) = delete;

private:
    HeldFile file_;
};

bool isBeingWritten(const std::string& path);
void awaitWriter(const std::string& path);  // raises like WriteClaim; returns at once if there is no writer

}  // namespace vexa

// Objects that hold objects are read and written by recursion; what comes from outside may not decide how deep it goes.
// The limit of 256 lets chains of sixty function rasters through, for which a thread needs 400 kB of stack. Documents made to
// harm could take 2 MB; a thread that has less refuses what it has no room for.
#pragma once

namespace vexa {

class Deeper {
public:
    Deeper();  // raises E_FAIL
    ~Deeper();
    Deeper(const Deeper&) = delete;
    Deeper& operator=(const Deeper&) = delete;
};

}  // namespace vexa

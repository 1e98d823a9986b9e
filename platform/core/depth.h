// Objects that hold objects are read and written by recursion; what comes from outside may not decide how deep it goes.
#pragma once

#include "platform/com/error.h"

namespace vexa {

class Deeper {
public:
    Deeper() {
        if (depth() >= 256) fail(E_FAIL, "The objects stand in one another too deeply.");
        ++depth();
    }
    ~Deeper() { --depth(); }
    Deeper(const Deeper&) = delete;
    Deeper& operator=(const Deeper&) = delete;

private:
    static int& depth();
};

}  // namespace vexa

// PROJ for the calling thread: it isn't safe for several at once. No network: grids are those that are installed.
#pragma once

#include "platform/com/error.h"

#include <proj.h>
#include <proj_experimental.h>

#include <memory>
#include <string>

namespace vexa {

PJ_CONTEXT* projContext();
std::string projError();  // of the last call

struct DestroyPj {
    void operator()(PJ* object) const { proj_destroy(object); }
};
using PjPtr = std::unique_ptr<PJ, DestroyPj>;

}  // namespace vexa

// The option to use the phases of complex pixels instead of their amplitudes. Any value that isn't a yes means no.
#pragma once

#include "platform/core/containers.h"

namespace vexa {

inline bool wantsPhase(IPropertySet* options) {
    try {
        return option(options, "ComplexToPhase");
    } catch (const Failure&) {
        return false;
    }
}

}  // namespace vexa

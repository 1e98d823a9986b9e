// Whether complex pixels are measured by their phases instead of their amplitudes. What can't be read as yes or no is
// no.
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

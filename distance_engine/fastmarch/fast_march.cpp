/*
 * Refuses each call with a std::logic_error and leaves the run's state untouched.
 */
#include "distance_engine/fastmarch/fast_march.h"

#include <stdexcept>

namespace vexa::fmm {

void PropagateFastMarching(FmmRunState&) {
    throw std::logic_error("fast marching is not built yet");
}

}  // namespace vexa::fmm

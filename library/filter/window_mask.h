// Which windows over a plane hold anything valid, found for the whole plane at once: 64 windows a step.
#pragma once

#include "filter/basic_filter.h"

#include <memory>
#include <span>

namespace vexa {

class WindowMask {
public:
    WindowMask(const BitMask& valid, int32_t width, const FilterWindow& window);
    WindowMask(const WindowMask&) = delete;

    // Stands at the first pixel of a window, and says nothing where the window doesn't lie on the plane.
    const BitMask& mask() const { return mask_; }

private:
    const size_t count_;
    const std::unique_ptr<uint64_t[]> words_;
    BitMask mask_;
};

}  // namespace vexa

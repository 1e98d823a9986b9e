// Finds all windows of a plane that contain a valid pixel, 64 windows at a time.
#pragma once

#include "filter/basic_filter.h"

#include <memory>
#include <span>

namespace vexa {

class WindowMask {
public:
    WindowMask(const BitMask& valid, int32_t width, const FilterWindow& window);
    WindowMask(const WindowMask&) = delete;

    // Each window's bit is at its first pixel. Bits of windows that aren't completely inside the plane are meaningless.
    const BitMask& mask() const { return mask_; }

private:
    const size_t count_;
    const std::unique_ptr<uint64_t[]> words_;
    BitMask mask_;
};

}  // namespace vexa

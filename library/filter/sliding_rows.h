// The rows of a plane that lie under a window on its way down. They are copies: results may go into the plane at once,
// and the windows below still see what was there.
#pragma once

#include "filter/basic_filter.h"
#include "platform/raster_core/mask_bytes.h"

#include <vector>

namespace vexa {

template<class T> class SlidingRows {
public:
    SlidingRows(const PlaneView<T>& view, const FilterWindow& window)
        : view_(view),
          rows_(window.rows),
          width_(static_cast<size_t>(view.width)),
          values_(width_ * static_cast<size_t>(rows_)),
          valid_(values_.size()),
          holes_(static_cast<size_t>(rows_)) {}

    // Takes row `y` of the plane in place of the one that lies a window's height above it.
    void take(int32_t y) {
        const size_t slot = slotOf(y), first = view_.index(0, y), end = first + width_;
        std::copy_n(view_.row(y), width_, values_.data() + slot * width_);
        uint8_t* valid = valid_.data() + slot * width_;
        holes_[slot] = view_.valid.nextInvalid(first, end) < end;
        if (holes_[slot]) maskToBytes(view_.valid, first, width_, valid, 1);
        else std::fill_n(valid, width_, uint8_t{1});
    }
    const T* values(int32_t y) const { return values_.data() + slotOf(y) * width_; }
    const uint8_t* valid(int32_t y) const { return valid_.data() + slotOf(y) * width_; }  // 1 or 0 a pixel
    bool hasHoles(int32_t y) const { return holes_[slotOf(y)]; }

private:
    size_t slotOf(int32_t y) const { return static_cast<size_t>(y % rows_); }

    const PlaneView<T>& view_;
    const int32_t rows_;
    const size_t width_;
    std::vector<T> values_;
    std::vector<uint8_t> valid_, holes_;
};

}  // namespace vexa

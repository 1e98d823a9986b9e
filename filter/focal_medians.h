// Medians of a small window that moves down a plane.
#pragma once

#include "filter/focal_found.h"
#include "filter/window_fold.h"
#include "filter/window_median.h"
#include "platform/raster_core/mask_bytes.h"

#include <optional>

namespace vexa {

// Keeps the last window.rows rows of a plane as keys and finds the median for each window position
// along them. enter() turns a row into keys and, if the plane has NoData, into masks of its valid
// pixels; find() hands the kept rows to WindowMedian and turns the medians back into pixel values.
// Rows have to enter one after the other from row 0, and find() has a whole window only once
// window.rows of them are in.
template<class T>
class Medians {
    using Key = OrderKey<T>;

public:
    Medians(const PlaneView<T>& plane, const FilterWindow& window)
        : plane_(plane),
          window_(window),
          stride_(static_cast<size_t>(plane.width) + WindowMedian<Key>::count),
          keys_(stride_ * static_cast<size_t>(window.rows)),
          medians_(stride_),
          ones_(static_cast<size_t>(plane.width), 1),
          median_(static_cast<size_t>(window.rows) * static_cast<size_t>(window.columns)) {
        if (plane.valid.allValid()) return;
        valid_.resize(keys_.size());
        any_.emplace(plane.width, window);
    }

    void enter(int32_t y) {
        // A row takes the place of the one that has just left the window: with 3 rows, row 3
        // overwrites row 0.
        const size_t width = ones_.size(), row = static_cast<size_t>(y % window_.rows) * stride_;
        const T* values = plane_.row(y);
        Key* keys = keys_.data() + row;
        vectorized([=] {
            for (size_t x = 0; x < width; ++x) keys[x] = keyOf(values[x]);
        });
        if (!any_) return;
        uint8_t* there = any_->next();
        Key* valid = valid_.data() + row;
        maskToBytes(plane_.valid, plane_.index(0, y), width, there, 1);
        vectorized([=] {
            for (size_t x = 0; x < width; ++x) valid[x] = static_cast<Key>(there[x] ? -1 : 0);
        });
        // Null until window.rows rows are in; after that it points into memory of the fold, which
        // later rows reuse.
        found_ = any_->fold();
    }

    Found<T> find(T* results, size_t positions, int32_t) {
        const auto rows = static_cast<size_t>(window_.rows);
        std::vector<const Key*> keys(rows), valid(rows);
        // These rows aren't in the plane's order: with 3 rows, after row 3 they are 3, 1, 2. A
        // median doesn't depend on that.
        for (size_t r = 0; r < rows; ++r) keys[r] = keys_.data() + r * stride_, valid[r] = valid_.data() + r * stride_;
        Key* medians = medians_.data();
        median_.find(keys.data(), any_ ? valid.data() : nullptr, rows, static_cast<size_t>(window_.columns), medians,
                     positions);
        vectorized([=] {
            for (size_t x = 0; x < positions; ++x) results[x] = valueOf<T>(medians[x]);
        });
        return {results, any_ ? found_ : ones_.data()};
    }

private:
    const PlaneView<T>& plane_;
    const FilterWindow window_;
    const size_t stride_;  // a few more than there are, for the last positions of a row
    std::vector<Key> keys_, valid_, medians_;
    const std::vector<uint8_t> ones_;
    std::optional<WindowFold<uint8_t, Either>> any_;
    const uint8_t* found_ = nullptr;
    WindowMedian<Key> median_;
};

}  // namespace vexa

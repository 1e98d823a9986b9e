// Minimum or maximum of a window that moves down a plane. What is not a number counts for nothing as long as there is
// anything else.
#pragma once

#include "filter/focal_found.h"
#include "filter/order_key.h"
#include "filter/window_fold.h"
#include "platform/raster_core/mask_bytes.h"

#include <optional>

namespace vexa {

template<class T, bool least>
class Extremes {
    using Key = OrderKey<T>;
    struct Better {
        static Key of(Key a, Key b) { return (least ? b < a : a < b) ? b : a; }
    };
    // Any other is better. Of floats, both ends of the keys are no numbers.
    static constexpr Key worst = least ? std::numeric_limits<Key>::max() : std::numeric_limits<Key>::lowest();

public:
    Extremes(const PlaneView<T>& plane, const FilterWindow& window)
        : plane_(plane), ones_(static_cast<size_t>(plane.width), 1), best_(plane.width, window) {
        if (!plane.valid.allValid()) any_.emplace(plane.width, window);
    }

    void enter(int32_t y) {
        const size_t width = ones_.size();
        const T* values = plane_.row(y);
        Key* row = best_.next();
        if (any_) {
            uint8_t* valid = any_->next();
            maskToBytes(plane_.valid, plane_.index(0, y), width, valid, 1);
            vectorized([=] {
                for (size_t x = 0; x < width; ++x) row[x] = valid[x] & isNumber(values[x]) ? keyOf(values[x]) : worst;
            });
            found_ = any_->fold();
        } else {
            vectorized([=] {
                for (size_t x = 0; x < width; ++x) row[x] = isNumber(values[x]) ? keyOf(values[x]) : worst;
            });
        }
        result_ = best_.fold();
    }
    Found<T> find(T* results, size_t positions, int32_t) {
        const Key* keys = result_;
        vectorized([=] {
            for (size_t x = 0; x < positions; ++x) results[x] = valueOf<T>(keys[x]);
        });
        return {results, any_ ? found_ : ones_.data()};
    }

private:
    static bool isNumber(T value) { return value == value; }

    const PlaneView<T>& plane_;
    const std::vector<uint8_t> ones_;
    WindowFold<Key, Better> best_;
    std::optional<WindowFold<uint8_t, Either>> any_;
    const Key* result_ = nullptr;
    const uint8_t* found_ = nullptr;
};

}  // namespace vexa

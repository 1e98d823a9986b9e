// Minimum or maximum of a window that moves down a plane. Not-a-number is ignored unless the window has nothing else.
#pragma once

#include "filter/order_key.h"
#include "filter/window_fold.h"
#include "platform/raster_core/mask_bytes.h"

namespace vexa {

template<class T, bool least> class Extremes {
    using Key = OrderKey<T>;
    struct Better {
        static Key of(Key a, Key b) { return (least ? b < a : a < b) ? b : a; }
    };
    // The initial key, which any pixel replaces. For floats, both ends of the key range are not-a-number.
    static constexpr Key worst = least ? std::numeric_limits<Key>::max() : std::numeric_limits<Key>::lowest();

public:
    Extremes(const PlaneView<T>& plane, const FilterWindow& window, bool holes)
        : plane_(plane), holes_(holes), extremes_(plane.width, window) {}

    void enter(int32_t y) {
        vectorized([this, y] {  // captures only two words, which fit into registers; a row takes only about 50 ns
            const auto width = static_cast<size_t>(plane_.width);
            const T* values = plane_.row(y);
            Key* row = extremes_.nextRow();
            for (size_t x = 0; x < width; ++x) row[x] = values[x] == values[x] ? keyOf(values[x]) : worst;
            if (holes_)
                withValidity(plane_.mask, plane_.index(0, y), width, [=](size_t x, auto pixels, const uint8_t* valid) {
                    for (size_t i = 0; i < pixels; ++i) row[x + i] = valid[i] ? row[x + i] : worst;
                });
            result_ = extremes_.foldInline();
        });
    }
    const T* find(T* results, size_t positions, int32_t) {
        if constexpr (std::is_same_v<Key, T>) return result_;
        const Key* keys = result_;
        vectorized([=] {
            for (size_t x = 0; x < positions; ++x) results[x] = valueOf<T>(keys[x]);
        });
        return results;
    }

private:
    const PlaneView<T>& plane_;
    const bool holes_;
    WindowFold<Key, Better> extremes_;
    const Key* result_ = nullptr;
};

}  // namespace vexa

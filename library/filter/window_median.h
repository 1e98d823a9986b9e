// Medians of a window along a row by forgetful selection: extremes are dropped until the median is left. The sequence
// of comparisons is the same for all positions, so that many medians are computed at once in vectors. For small windows
// this is faster than a search in each window.
#pragma once

#include "filter/line_fold.h"
#include "filter/order_key.h"
#include "filter/square_median.h"

#include <cstdint>
#include <cstring>
#include <limits>

namespace vexa {

// The rows under a window, in any order. `validKeys` has all bits set for valid keys and none for others; null when all are
// valid.
template<class Key> struct KeyRows {
    const Key *keys, *validKeys;
    size_t stride;
};

// Replaces missing values alternately by the least and the greatest value, which doesn't move the median. An even
// number of values is made odd in the same way. `Keys` is a single key or a vector of them.
template<class Keys> void fill(Keys& key, const Keys& valid, Keys& filler) {
    key = static_cast<Keys>((key & valid) | (filler & ~valid));
    filler = static_cast<Keys>(filler ^ ~valid);
}

template<class T> class WindowMedian {
    using Key = OrderKey<T>;

public:
    static constexpr int64_t maxPixels = 150;  // greatest number of pixels in a window; above it, counting is faster

    WindowMedian(size_t rows, size_t columns)
        : rows_(rows), columns_(columns), keptPlaces_((rows * columns | 1) / 2 + 2), places_(keptPlaces_) {}

    // Computes `positions` medians, rounded up to whole vectors. Of an even number of values, the lower middle one is
    // returned.
    void find(const KeyRows<Key>& rows, T* medians, size_t positions) {
        if (rows_ == 3 && columns_ == 3) findInSquares<3>(rows, medians, positions);
        else if (rows_ == 5 && columns_ == 5) findInSquares<5>(rows, medians, positions);
        else findInAny(rows, medians, positions);
    }

private:
    template<size_t n, bool holes = false>
    static void findInSquares(const KeyRows<Key>& rows, T* medians, size_t positions) {
        if constexpr (!holes)
            if (rows.validKeys) return findInSquares<n, true>(rows, medians, positions);
        vectorized([=, count = wholeVectors(positions)] {
#pragma GCC ivdep
            for (size_t x = 0; x < count; ++x) {
                Key places[n * n], filler = std::numeric_limits<Key>::lowest();
                forEach<n * n>([&](size_t i) {
                    const size_t at = i / n * rows.stride + x + i % n;
                    places[i] = rows.keys[at];
                    if constexpr (holes) fill(places[i], rows.validKeys[at], filler);
                });
                medians[x] = valueOf<T>(squareMedian<n>(places));
            }
        });
    }

    // 32 bytes, because all but the oldest processors have such vectors. Larger ones would be split and go through
    // memory.
    typedef Key Keys __attribute__((vector_size(32)));
    struct Place {
        Keys keys;
    };

    void findInAny(const KeyRows<Key>& rows, T* medians, size_t positions) {
        Keys* places = &places_[0].keys;
        vectorized([=, kept = keptPlaces_, rowCount = rows_, columns = columns_] {
            const Keys least = Keys{} + std::numeric_limits<Key>::lowest();
            for (size_t x = 0; x < positions; x += sizeof(Keys) / sizeof(Key)) {
                const size_t pixels = rowCount * columns;
                Keys filler = pixels % 2 ? least : ~least;
                size_t filledPlaces = 0, left = kept;
                if (pixels % 2 == 0) places[filledPlaces++] = least;
                for (size_t r = 0; r < rowCount; ++r)
                    for (size_t c = 0; c < columns; ++c) {
                        const size_t at = r * rows.stride + x + c;
                        Keys keys, valid;
                        std::memcpy(&keys, rows.keys + at, sizeof keys);
                        if (rows.validKeys) {
                            std::memcpy(&valid, rows.validKeys + at, sizeof valid);
                            fill(keys, valid, filler);
                        }
                        // Of more than half of all values, neither the least nor the greatest can be the median. They
                        // are dropped to make room for the next value.
                        if (filledPlaces == kept) drop(places, left--);
                        places[filledPlaces < kept ? filledPlaces++ : 0] = keys;
                    }
                if (pixels > 1) drop(places, left);
                const Keys median = places[pixels > 1];
                for (size_t i = 0; i < sizeof(Keys) / sizeof(Key); ++i) medians[x + i] = valueOf<T>(median[i]);
            }
        });
    }
    static void order(Keys& low, Keys& high) {
        const Keys a = low, b = high;
        low = b < a ? b : a;
        high = b < a ? a : b;
    }
    // Moves the least of `count` values to the first place and the greatest to the last.
    static void drop(Keys* places, size_t count) {
        Keys lowest = places[0], highest = places[count - 1];
        order(lowest, highest);
        for (size_t i = 1; i < count / 2; ++i) {
            Keys low = places[i], high = places[count - 1 - i];
            order(low, high);
            order(lowest, low);
            order(high, highest);
            places[i] = low;
            places[count - 1 - i] = high;
        }
        if (count % 2) {
            order(lowest, places[count / 2]);
            order(places[count / 2], highest);
        }
        places[0] = lowest;
        places[count - 1] = highest;
    }

    const size_t rows_, columns_, keptPlaces_;
    AlignedVector<Place> places_;
};

}  // namespace vexa

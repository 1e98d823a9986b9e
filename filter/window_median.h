// The medians of a window along a row, for many positions at once: values are exchanged between places until the middle
// one is left, the same way at every position. That beats a search in each window as long as windows are small.
#pragma once

#include "filter/order_key.h"
#include "platform/raster_core/vectorized.h"

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <limits>
#include <vector>

namespace vexa {

template<class Key>
class WindowMedian {
public:
    static constexpr int count = 64 / sizeof(Key);  // positions at once
    static constexpr int64_t most = 225;            // pixels of a window
    explicit WindowMedian(size_t pixels) : kept_((pixels | 1) / 2 + 2), places_(kept_) {}

    // For each position. `rows` are the keys under the window, `valid` all bits or none for each; null when all are
    // valid. They and the medians have `count` elements to spare at their end. Of an even number of values it takes the
    // lower one in the middle.
    void find(const Key* const* rows, const Key* const* valid, size_t rowCount, size_t columns, Key* medians,
              size_t positions) {
        Keys* places = &places_[0].keys;
        const size_t kept = kept_;
        vectorized([=] {
            for (size_t x = 0; x < positions; x += count) {
                Taken taken(rows, valid, x, rowCount * columns % 2);
                Keys median;
                if (rowCount == 3 && columns == 3) {
                    Keys nine[9];
                    for (size_t i = 0; i < 9; ++i) taken.take(nine[i], i / 3, i % 3);
                    median = middleOf(nine);
                } else {
                    size_t filled = 0, left = kept;
                    if (rowCount * columns % 2 == 0) places[filled++] = taken.least;
                    for (size_t r = 0; r < rowCount; ++r)
                        for (size_t c = 0; c < columns; ++c) {
                            // Of more than half of all, neither the least nor the greatest is the median: a new value
                            // takes their place.
                            if (filled == kept) drop(places, left--);
                            taken.take(places[filled < kept ? filled++ : 0], r, c);
                        }
                    if (rowCount * columns > 1) drop(places, left);
                    median = places[rowCount * columns > 1];
                }
                std::memcpy(medians + x, &median, sizeof median);
            }
        });
    }

private:
    typedef Key Keys __attribute__((vector_size(64)));
    struct alignas(64) Place {
        Keys keys;
    };

    // Values of the windows from `x` on. What is missing counts as the least and the greatest value in turn, which
    // leaves the middle where it is. So does one value more, when there is an even number.
    struct Taken {
        Taken(const Key* const* r, const Key* const* v, size_t first, bool odd)
            : rows(r),
              valid(v),
              x(first),
              least(Keys{} + std::numeric_limits<Key>::lowest()),
              greatest(Keys{} + std::numeric_limits<Key>::max()),
              filler(odd ? least : greatest) {}
        void take(Keys& value, size_t row, size_t column) {
            std::memcpy(&value, rows[row] + x + column, sizeof value);
            if (!valid) return;
            Keys there;
            std::memcpy(&there, valid[row] + x + column, sizeof there);
            value = (value & there) | (filler & ~there);
            filler ^= ~there & (least ^ greatest);
        }
        const Key *const *rows, *const *valid;
        const size_t x;
        const Keys least, greatest;
        Keys filler;
    };
    static void order(Keys& low, Keys& high) {
        const Keys a = low, b = high;
        low = b < a ? b : a;
        high = b < a ? a : b;
    }
    // Sorts the columns, then finds the middle of the greatest least, the middle middle and the least greatest.
    static Keys& middleOf(Keys (&k)[9]) {
        for (int i = 0; i < 9; i += 3) order(k[i + 1], k[i + 2]), order(k[i], k[i + 1]), order(k[i + 1], k[i + 2]);
        order(k[0], k[3]), order(k[3], k[6]);
        order(k[5], k[8]), order(k[2], k[5]);
        order(k[1], k[4]), order(k[4], k[7]), order(k[1], k[4]);
        order(k[2], k[6]), order(k[2], k[4]), order(k[4], k[6]);
        return k[4];
    }
    // Brings the least of `count` values to the first place, the greatest to the last.
    static void drop(Keys* places, size_t count) {
        Keys least = places[0], greatest = places[count - 1];
        order(least, greatest);
        for (size_t i = 1; i < count / 2; ++i) {
            Keys low = places[i], high = places[count - 1 - i];
            order(low, high);
            order(least, low);
            order(high, greatest);
            places[i] = low, places[count - 1 - i] = high;
        }
        if (count % 2) {
            order(least, places[count / 2]);
            order(places[count / 2], greatest);
        }
        places[0] = least, places[count - 1] = greatest;
    }

    const size_t kept_;
    std::vector<Place> places_;
};

}  // namespace vexa

// Filters that look at one value at a time are a function of that value:
//
//     mapValues(view, Which::valid, [&](T value, bool& valid) { return ...; });   // `valid = false` makes the pixel NoData
//
// Where a plane has more pixels than its type has values, the function is asked once for each value and the pixels are looked up.
#pragma once

#include "platform/raster_core/plane_view.h"

#include <vector>

namespace vexa {

enum class Which { valid, all };  // the pixels that change

// As storage takes it when nobody looks at the range: cut towards zero, and of that the low bits. Not-a-number becomes 0.
template<class T>
T lowBits(double value) {
    if constexpr (std::is_floating_point_v<T>) return static_cast<T>(value);
    else
        return static_cast<T>(static_cast<int64_t>(value > -0x1p62    ? std::min(value, 0x1p62)
                                                   : value <= -0x1p62 ? -0x1p62
                                                                      : 0));
}

template<class T, class Map>
void mapEach(const PlaneView<T>& view, Which which, Map&& map) {
    for (size_t first = 0; first < view.size(); first += 64) {
        const uint64_t word = view.valid.word(first);
        if (which == Which::valid && word == 0) continue;
        T* pixels = view.pixels + first;
        uint64_t kept = 0;
        if (first + 64 <= view.size() && (which == Which::all || word == ~uint64_t{0})) {
            for (int i = 0; i < 64; ++i) {
                bool valid = true;
                pixels[i] = map(pixels[i], valid);
                kept = kept << 1 | valid;
            }
        } else {
            const size_t count = std::min<size_t>(64, view.size() - first);
            for (size_t i = 0; i < count; ++i) {
                bool valid = true;
                if (which == Which::all || (word << i) >> 63) pixels[i] = map(pixels[i], valid);
                kept |= uint64_t{valid} << (63 - i);
            }
        }
        if (word & ~kept) view.valid.putWord(first, word & kept);
    }
}

template<class T, class Map>
void mapValues(const PlaneView<T>& view, Which which, Map&& map) {
    if constexpr (sizeof(T) <= 2) {
        using Index = std::make_unsigned_t<T>;
        constexpr size_t count = size_t{1} << (8 * sizeof(T));
        if (view.size() > count) {
            std::vector<T> values(count);
            std::vector<uint8_t> stays(count, 1);
            bool allStay = true;
            for (size_t i = 0; i < count; ++i) {
                bool valid = true;
                values[i] = map(static_cast<T>(i), valid);
                stays[i] = valid;
                allStay &= valid;
            }
            const T* const to = values.data();
            const uint8_t* const stay = stays.data();
            if (allStay) mapEach(view, which, [=](T value, bool&) { return to[static_cast<Index>(value)]; });
            else mapEach(view, which, [=](T value, bool& valid) {
                valid = stay[static_cast<Index>(value)];
                return to[static_cast<Index>(value)];
            });
            return;
        }
    }
    mapEach(view, which, map);
}

}  // namespace vexa

// Applies a function to the value of each pixel:
//
//     mapValues(view, Which::valid, [&](T value) { return ...; });
//     mapValues(view, Which::valid, [&](T value, bool& valid) { return ...; });   // `valid = false` makes the pixel
//     NoData
//
// If a plane has more pixels than its type has values, the function is called once for each possible value, and the
// pixels are replaced by a lookup table.
#pragma once

#include "platform/raster_core/plane_view.h"

#include <vector>

namespace vexa {

enum class Which { valid, all };  // the pixels that are changed

// Conversion without a range check: truncates towards zero and keeps the low bits. Not-a-number becomes 0.
template<class T> T lowBits(double value) {
    if constexpr (std::is_floating_point_v<T>) return static_cast<T>(value);
    else
        return static_cast<T>(static_cast<int64_t>(value > -0x1p62    ? std::min(value, 0x1p62)
                                                   : value <= -0x1p62 ? -0x1p62
                                                                      : 0));
}

template<class T, class Map> void mapEach(const PlaneView<T>& view, Which appliesTo, Map&& map) {
    // A function without the second parameter can't invalidate pixels, so the loop doesn't need the mask.
    constexpr bool drops = std::is_invocable_v<Map, T, bool&>;
    if constexpr (!drops)
        if (appliesTo == Which::all || view.mask.allValid()) {
            T* pixels = view.pixels;
            T* const end = pixels + view.size();
            for (; pixels + 4 <= end;
                 pixels += 4) {  // reads four before it writes any: to the compiler, table and pixels might overlap
                const T a = map(pixels[0]), b = map(pixels[1]), c = map(pixels[2]), d = map(pixels[3]);
                pixels[0] = a;
                pixels[1] = b;
                pixels[2] = c;
                pixels[3] = d;
            }
            for (; pixels < end; ++pixels) *pixels = map(*pixels);
            return;
        }
    for (size_t first = 0; first < view.size(); first += 64) {
        const uint64_t word = view.mask.word(first);
        if (appliesTo == Which::valid && word == 0) continue;
        T* pixels = view.pixels + first;
        const auto mapped = [&](size_t i) {
            bool valid = true;
            if constexpr (drops) pixels[i] = map(pixels[i], valid);
            else pixels[i] = map(pixels[i]);
            return valid;
        };
        uint64_t keptBits = 0;
        if (first + 64 <= view.size() && (appliesTo == Which::all || word == ~uint64_t{0})) {
            for (size_t i = 0; i < 64; ++i) keptBits = keptBits << 1 | mapped(i);
        } else {
            const size_t count = std::min<size_t>(64, view.size() - first);
            for (size_t i = 0; i < count; ++i)
                if ((appliesTo == Which::valid && !((word << i) >> 63)) || mapped(i))
                    keptBits |= uint64_t{1} << (63 - i);
        }
        if constexpr (drops)
            if (word & ~keptBits) view.mask.putWord(first, word & keptBits);
    }
}

template<class T, class Map> void mapValues(const PlaneView<T>& view, Which appliesTo, Map&& map) {
    if constexpr (sizeof(T) <= 2) {
        using Index = std::make_unsigned_t<T>;
        constexpr size_t count = size_t{1} << (8 * sizeof(T));
        if (view.size() > count) {
            std::vector<T> values(count);
            std::vector<uint8_t> stays(count, 1);
            bool allStay = true;
            for (size_t i = 0; i < count; ++i) {
                bool valid = true;
                if constexpr (std::is_invocable_v<Map, T, bool&>) values[i] = map(static_cast<T>(i), valid);
                else values[i] = map(static_cast<T>(i));
                stays[i] = valid;
                allStay &= valid;
            }
            const T* const mappedValues = values.data();
            const uint8_t* const stay = stays.data();
            if (allStay) mapEach(view, appliesTo, [=](T value) { return mappedValues[static_cast<Index>(value)]; });
            else
                mapEach(view, appliesTo, [=](T value, bool& valid) {
                    valid = stay[static_cast<Index>(value)];
                    return mappedValues[static_cast<Index>(value)];
                });
            return;
        }
    }
    mapEach(view, appliesTo, map);
}

}  // namespace vexa

// Maps pixels to integers with the same order. Integers can be compared in vector code, which floats with not-a-number
// among them can't.
#pragma once

#include <bit>
#include <cstdint>
#include <limits>
#include <type_traits>

namespace vexa {

// The integer type that pixels of type T are mapped to. Not-a-number becomes the greatest integer, so that it is sorted
// behind all other values.
template<class T>
using OrderKey =
    std::conditional_t<!std::is_floating_point_v<T>, T, std::conditional_t<sizeof(T) == 4, int32_t, int64_t>>;

template<class T> OrderKey<T> keyOf(T value) {
    if constexpr (!std::is_floating_point_v<T>) {
        return value;
    } else {
        const auto bits = std::bit_cast<OrderKey<T>>(value);
        constexpr auto most = std::numeric_limits<OrderKey<T>>::max();
        const OrderKey<T> key = bits ^ (bits < 0 ? most : 0);
        return value != value ? most : key;
    }
}
template<class T> T valueOf(OrderKey<T> key) {
    if constexpr (!std::is_floating_point_v<T>) return key;
    else return std::bit_cast<T>(key < 0 ? key ^ std::numeric_limits<OrderKey<T>>::max() : key);
}

}  // namespace vexa

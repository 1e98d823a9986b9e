// The median of 3 x 3 or 5 x 5 values by a sorting network: a fixed sequence of exchanges. A loop over many windows
// then compiles to vector code with all values in registers, and the compiler removes exchanges that don't affect the
// median.
#pragma once

#include <cstddef>
#include <iterator>
#include <utility>

namespace vexa {

// Two positions whose values are swapped if the first value is the greater one.
struct Exchange {
    int low, high;
};
// The networks for a square of n x n values: `sort` sorts a column or a row. Once all of them are sorted, `middle`
// brings the median to the centre. By the zero-one principle, a network that is right for all patterns of zeros and
// ones is right for all values.
template<size_t n> struct Exchanges;
template<> struct Exchanges<3> {
    static constexpr Exchange sort[] = {{1, 2}, {0, 1}, {1, 2}}, middle[] = {{2, 6}, {2, 4}, {4, 6}};
};
template<> struct Exchanges<5> {
    static constexpr Exchange sort[] = {{0, 3}, {1, 4}, {0, 2}, {1, 3}, {0, 1}, {2, 4}, {1, 2}, {3, 4}, {2, 3}},
                              middle[] = {{8, 17}, {8, 11},  {11, 20}, {4, 12}, {3, 16}, {7, 16},  {9, 13}, {20, 21},
                                          {9, 16}, {11, 15}, {12, 20}, {9, 12}, {4, 15}, {12, 15}, {9, 12}};
};

// Calls work(i) for i = 0, 1 ... This is unrolled at compile time, because a loop would keep the values in memory.
template<size_t count, class Work> void forEach(Work work) {
    [&]<size_t... i>(std::index_sequence<i...>) { (work(i), ...); }
    (std::make_index_sequence<count>());
}

template<const auto& exchanges, class Key> void exchange(Key* places, size_t distance) {
    forEach<std::size(exchanges)>([=](size_t i) {
        Key &low = places[exchanges[i].low * distance], &high = places[exchanges[i].high * distance];
        const Key a = low, b = high;
        low = b < a ? b : a;
        high = b < a ? a : b;
    });
}

template<size_t n, class Key> Key squareMedian(Key* places) {
    forEach<n>([=](size_t i) { exchange<Exchanges<n>::sort>(places + i, n); });
    forEach<n>([=](size_t i) { exchange<Exchanges<n>::sort>(places + i * n, 1); });
    exchange<Exchanges<n>::middle>(places, 1);
    return places[n * n / 2];
}

}  // namespace vexa

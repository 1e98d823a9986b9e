// A radix heap (Ahuja et al. 1990): a priority queue whose added values are never below the last one taken, as in a
// priority flood. The cost of an operation doesn't depend on the size of the queue.
#pragma once

#include <bit>
#include <cstdint>
#include <type_traits>
#include <utility>
#include <vector>

namespace vexa {

// Maps a number to an unsigned integer with the same order. -0 comes before 0.
template<class Number> auto orderedBits(Number number) {
    using Bits = std::conditional_t<sizeof(Number) == 4, uint32_t, uint64_t>;
    if constexpr (std::is_unsigned_v<Number>) return Bits{number};
    constexpr Bits sign = Bits{1} << (sizeof(Bits) * 8 - 1);
    const Bits bits = std::bit_cast<Bits>(number);
    return bits & sign ? ~bits : bits | sign;
}

template<class Number, class Item> class MonotoneQueue {
    using Bits = decltype(orderedBits(Number{}));

public:
    bool empty() const { return count_ == 0; }
    void add(Number number, Item item) {
        const Bits bits = orderedBits(number);
        buckets_[bucketOf(bits)].push_back({bits, item});
        ++count_;
    }
    // Removes an item with the lowest number. Ties are in no particular order.
    Item pop() {
        if (buckets_[0].empty()) refill();
        const Item item = buckets_[0].back().second;
        buckets_[0].pop_back();
        --count_;
        return item;
    }

private:
    // The bucket is the highest bit in which the number differs from the last one taken.
    size_t bucketOf(Bits bits) const {
        return static_cast<size_t>(std::bit_width(static_cast<Bits>(bits ^ lastBits_)));
    }
    void refill() {
        size_t i = 1;
        while (buckets_[i].empty()) ++i;
        lastBits_ = buckets_[i][0].first;
        for (const auto& entry : buckets_[i])
            if (entry.first < lastBits_) lastBits_ = entry.first;
        for (const auto& entry : buckets_[i]) buckets_[bucketOf(entry.first)].push_back(entry);
        buckets_[i].clear();
    }

    std::vector<std::pair<Bits, Item>> buckets_[sizeof(Bits) * 8 + 1];
    Bits lastBits_ = 0;
    size_t count_ = 0;
};

}  // namespace vexa

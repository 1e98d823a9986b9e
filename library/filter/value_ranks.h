// Replaces the values of a plane by their ranks among its distinct values, for statistics that count values.
#pragma once

#include "filter/order_key.h"
#include "platform/raster_core/plane_view.h"

#include <algorithm>
#include <numeric>
#include <utility>
#include <vector>

namespace vexa {

inline constexpr uint32_t noRank = UINT32_MAX;

template<class T> class ValueRanks {
public:
    explicit ValueRanks(const PlaneView<T>& plane) : ranks_(plane.size(), noRank) {
        if constexpr (sizeof(T) <= 2) {  // for small types, every possible value has a rank
            constexpr int32_t least = std::numeric_limits<T>::min(), greatest = std::numeric_limits<T>::max();
            for (int32_t value = least; value <= greatest; ++value) values_.push_back(static_cast<T>(value));
            plane.mask.forEachRun(true, 0, plane.size(), [&](size_t first, size_t end) {
                for (size_t i = first; i < end; ++i) ranks_[i] = static_cast<uint32_t>(plane.pixels[i] - least);
            });
        } else {
            std::vector<std::pair<OrderKey<T>, uint32_t>> order;
            order.reserve(plane.size());
            plane.mask.forEachRun(true, 0, plane.size(), [&](size_t first, size_t end) {
                for (size_t i = first; i < end; ++i)  // adding 0 turns -0 into 0
                    order.emplace_back(keyOf(static_cast<T>(plane.pixels[i] + T{0})), static_cast<uint32_t>(i));
            });
            sortByKey(order);
            for (const auto& [key, pixel] : order) {
                const T value = valueOf<T>(key);
                if (values_.empty() || values_.back() != value) values_.push_back(value);  // NaN isn't equal to itself
                ranks_[pixel] = static_cast<uint32_t>(values_.size() - 1);
            }
        }
    }

    const std::vector<uint32_t>& ofPixels() const { return ranks_; }  // noRank for invalid pixels
    const std::vector<T>& values() const { return values_; }          // in ascending order, indexed by rank

private:
    // Radix sort by 16 bits at a time, the lowest first. Sorting by comparisons takes far longer.
    template<class Key> static void sortByKey(std::vector<std::pair<Key, uint32_t>>& order) {
        constexpr size_t digits = 1 << 16, last = sizeof(Key) * 8 - 16;
        std::vector<std::pair<Key, uint32_t>> newOrder(order.size());
        std::vector<uint32_t> places(digits);
        for (size_t shift = 0; shift <= last; shift += 16) {
            const size_t sign = shift == last && std::is_signed_v<Key> ? digits / 2 : 0;
            const auto digitOf = [=](Key key) {
                return (static_cast<std::make_unsigned_t<Key>>(key) >> shift & (digits - 1)) ^ sign;
            };
            std::fill(places.begin(), places.end(), 0);
            for (const auto& [key, pixel] : order) ++places[digitOf(key)];
            std::exclusive_scan(places.begin(), places.end(), places.begin(), uint32_t{0});
            for (const auto& one : order) newOrder[places[digitOf(one.first)]++] = one;
            order.swap(newOrder);
        }
    }

    std::vector<uint32_t> ranks_;
    std::vector<T> values_;
};

}  // namespace vexa

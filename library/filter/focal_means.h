// Mean and standard deviation of a window that moves down a plane.
#pragma once

#include "filter/order_key.h"
#include "filter/running_sums.h"
#include "filter/window_fold.h"
#include "platform/raster_core/mask_bytes.h"

#include <cmath>
#include <optional>

namespace vexa {

template<class T, class Sum, bool deviation> class Means {
    static constexpr bool isExact = std::is_integral_v<Sum>;
    // 16 bits suffice, because exact sums are used for small windows only.
    using Count = std::conditional_t<isExact, uint16_t, int32_t>;

public:
    Means(const PlaneView<T>& plane, const FilterWindow& window, bool holes)
        : plane_(plane),
          pixels_(window.columns * window.rows),
          validity_(static_cast<size_t>(plane.width), 1),
          sums_(plane.width, window) {
        if (holes) counts_.emplace(plane.width, window);
        if constexpr (!deviation) return;
        squares_.emplace(plane.width, window);
        if constexpr (sizeof(T) > 2) base_ = nearestToZero(plane);  // squares of smaller types are exact without it
    }

    void enter(int32_t y) {
        const size_t width = validity_.size();
        const T* values = plane_.row(y);
        uint8_t* validity = validity_.data();
        if (counts_) {
            maskToBytes(plane_.mask, plane_.index(0, y), width, validity, 1);
            counts_->add(validity, validity);
        }
        if constexpr (isExact) {
            sums_.add(values, validity);
        } else if constexpr (deviation) {
            Sum *sums = sums_.nextRow(), *squares = squares_->nextRow();
            vectorized([=, base = base_] {
                for (size_t x = 0; x < width; ++x) {
                    const Sum value = validity[x] ? static_cast<Sum>(values[x]) - base : Sum{0};
                    sums[x] = value;
                    squares[x] = value * value;
                }
            });
            sum_ = sums_.fold();
            square_ = squares_->fold();
        } else {
            Sum* sums = sums_.nextRow();
            vectorized([=] {
                for (size_t x = 0; x < width; ++x) sums[x] = validity[x] ? static_cast<Sum>(values[x]) : Sum{0};
            });
            sum_ = sums_.fold();
        }
    }

    const T* find(T* results, size_t positions, int32_t) {
        if constexpr (isExact) sum_ = sums_.sums();
        const Sum *sums = sum_, *squares = square_;
        if constexpr (deviation) {
            fill(results, positions, [=](size_t x, int32_t count) { return root(sums[x], squares[x], count); });
        } else if constexpr (!isExact) {
            fill(results, positions, [=](size_t x, int32_t count) { return static_cast<T>(sums[x] / count); });
        } else if (int64_t{pixels_} << 8 * sizeof(T) <= 1 << 24) {  // a float holds the sum without rounding
            fill(results, positions, [=](size_t x, int32_t count) { return static_cast<T>(quotient(sums[x], count)); });
        } else {
            fill(results, positions, [=](size_t x, int32_t count) {
                // The division in single precision may round up to the next whole number, which is corrected here.
                const int32_t sum = std::is_signed_v<T> ? std::abs(sums[x]) : sums[x], near = quotient(sum, count),
                              rest = sum - near * count, size = near + (rest >= count) - (rest < 0);
                return static_cast<T>(std::is_signed_v<T> && sums[x] < 0 ? -size : size);
            });
        }
        return results;
    }

private:
    // The base that is subtracted from all values before they are squared: the value of the plane that is nearest to
    // zero. Squares of large values with small differences would lose their digits. A base far from the values would do
    // the same harm in every window.
    static Sum nearestToZero(const PlaneView<T>& plane) {
        using Key = OrderKey<T>;
        constexpr Key lowestKey = std::numeric_limits<Key>::lowest();
        Key leastKey = std::numeric_limits<Key>::max(), greatest = lowestKey;
        plane.mask.forEachRun(true, 0, plane.size(), [&](size_t first, size_t end) {
            vectorized([=, values = plane.pixels, leastOut = &leastKey, greatestOut = &greatest] {
                Key lowKey = *leastOut, highKey = *greatestOut;
                for (size_t i = first; i < end; ++i) {
                    const Key key = keyOf(values[i]), number = values[i] == values[i] ? key : lowestKey;
                    lowKey = key < lowKey ? key : lowKey;
                    highKey = highKey < number ? number : highKey;
                }
                *leastOut = lowKey;
                *greatestOut = highKey;
            });
        });
        const auto from = static_cast<Sum>(valueOf<T>(leastKey)), to = static_cast<Sum>(valueOf<T>(greatest));
        return from > 0 ? from : to < 0 ? to : Sum{0};
    }

    static int32_t quotient(int32_t sum, int32_t count) {
        return static_cast<int32_t>(static_cast<float>(sum) / static_cast<float>(count));
    }
    static T root(Sum sum, Sum squares, Sum count) {
        const Sum square = (squares - sum * sum / count) / count, result = std::sqrt(square < 0 ? Sum{0} : square);
        // The result fits into the type. Converting through 32-bit integers is the fastest way.
        if constexpr (std::is_integral_v<T> && sizeof(T) <= 2) return static_cast<T>(static_cast<int32_t>(result));
        else return static_cast<T>(result);
    }

    // Stores result(x, count) for each position, where `count` is the number of valid pixels.
    template<class Result> void fill(T* results, size_t positions, Result result) {
        if (!counts_)
            vectorized([=, count = pixels_] {
                for (size_t x = 0; x < positions; ++x) results[x] = result(x, count);
            });
        else
            vectorized([=, counts = counts_->sums()] {
                for (size_t x = 0; x < positions; ++x) results[x] = result(x, counts[x] > 0 ? counts[x] : 1);
            });
    }

    const PlaneView<T>& plane_;
    const int32_t pixels_;  // number of pixels in a window
    std::vector<uint8_t> validity_;
    std::conditional_t<isExact, RunningSums<T, Sum>, WindowFold<Sum, Plus>> sums_;
    std::optional<WindowFold<Sum, Plus>> squares_;
    std::optional<RunningSums<uint8_t, Count>> counts_;  // only for planes with NoData
    const Sum *sum_ = nullptr, *square_ = nullptr;
    Sum base_ = 0;
};

}  // namespace vexa

// Mean and standard deviation of a window that moves down a plane.
#pragma once

#include "filter/focal_found.h"
#include "filter/order_key.h"
#include "filter/running_sums.h"
#include "filter/window_fold.h"
#include "platform/raster_core/mask_bytes.h"

#include <cmath>
#include <optional>

namespace vexa {

// Rows are taken in by `enter`, one after the other, and `find` divides what has been gathered.
// Whole-number sums are exact and come from RunningSums; floating ones are folded by addition
// alone. Squares are gathered only for a floating `Sum`, so `deviation` needs one.
template<class T, class Sum, bool deviation>
class Means {
    static constexpr bool exact = std::is_integral_v<Sum>;
    using Count = std::conditional_t<exact, uint16_t, int32_t>;  // the windows of exact sums aren't that great

public:
    // `holes` decides whether the plane's mask is read at all; without it every pixel counts. The
    // view is kept by reference and must outlive this object.
    Means(const PlaneView<T>& plane, const FilterWindow& window, bool holes)
        : plane_(plane),
          pixels_(window.columns * window.rows),
          valid_(static_cast<size_t>(plane.width), 1),
          sums_(plane.width, window) {
        if (holes) counts_.emplace(plane.width, window);
        if constexpr (!deviation) return;
        squares_.emplace(plane.width, window);
        // One base for the whole plane, since all rows that meet in a window must be shifted by
        // the same amount.
        base_ = nearestToZero(plane);
    }

    void enter(int32_t y) {
        const size_t width = valid_.size();
        const T* values = plane_.row(y);
        uint8_t* valid = valid_.data();
        if (counts_) {
            maskToBytes(plane_.valid, plane_.index(0, y), width, valid, 1);
            counts_->take(valid, nullptr);
        }
        if constexpr (exact) {
            sums_.take(values, counts_ ? valid : nullptr);
        } else if constexpr (deviation) {
            // An invalid pixel adds 0 to both sums and is missing from the count. The shift by the
            // base doesn't change the deviation: 1000, 1001, 1002 with base 1000 give the sum 3
            // and the squares 5, thus a variance of (5 - 9 / 3) / 3 = 2/3.
            Sum *sums = sums_.next(), *squares = squares_->next();
            vectorized([=, base = base_] {
                for (size_t x = 0; x < width; ++x) {
                    const Sum value = valid[x] ? static_cast<Sum>(values[x]) - base : Sum{0};
                    sums[x] = value;
                    squares[x] = value * value;
                }
            });
            sum_ = sums_.fold();
            square_ = squares_->fold();
        } else {
            Sum* sums = sums_.next();
            if (counts_)
                vectorized([=] {
                    for (size_t x = 0; x < width; ++x) sums[x] = valid[x] ? static_cast<Sum>(values[x]) : Sum{0};
                });
            else
                vectorized([=] {
                    for (size_t x = 0; x < width; ++x) sums[x] = static_cast<Sum>(values[x]);
                });
            sum_ = sums_.fold();
        }
    }

    Found<T> find(T* results, size_t positions, int32_t) {
        if constexpr (exact) sum_ = sums_.sums();
        // The quotient of two whole numbers is cut rightly as long as the float has all their digits.
        const double most =
            exact ? pixels_ * std::max<double>(std::numeric_limits<T>::max(), -double(std::numeric_limits<T>::lowest()))
                  : HUGE_VAL;
        // For 16-bit pixels without sign, a window of 16 x 16 reaches 256 * 65535 = 16776960 and
        // is still divided as float; one of 17 x 17 needs double. Floating sums take double in any
        // case.
        most < 16777216 ? divide<float>(results, positions) : divide<double>(results, positions);
        return {results, nullptr};
    }

private:
    // Squares of differences have digits to spare, unlike those of great values that hardly differ. Differences from a
    // far value would have none, in all windows.
    static Sum nearestToZero(const PlaneView<T>& plane) {
        using Key = OrderKey<T>;
        // Both start at the opposite end, so the first number replaces them. In a float plane
        // without valid numbers they remain not-a-number, both comparisons below fail, and the
        // base is 0.
        constexpr Key lowest = std::numeric_limits<Key>::lowest();
        Key least = std::numeric_limits<Key>::max(), greatest = lowest;
        plane.valid.forEachRun(true, 0, plane.size(), [&](size_t first, size_t end) {
            vectorized([=, values = plane.pixels, leastOut = &least, greatestOut = &greatest] {
                Key low = *leastOut, high = *greatestOut;
                for (size_t i = first; i < end; ++i) {
                    // The key of a not-a-number can lie above all numbers and would pass for the
                    // greatest value, so it counts as the lowest there.
                    const Key key = keyOf(values[i]), number = values[i] == values[i] ? key : lowest;
                    low = key < low ? key : low;
                    high = high < number ? number : high;
                }
                *leastOut = low, *greatestOut = high;
            });
        });
        const auto from = static_cast<Sum>(valueOf<T>(least)), to = static_cast<Sum>(valueOf<T>(greatest));
        // Values from 1000 to 1200 give 1000, from -50 to -20 give -20, and from -3 to 8 give 0.
        // No difference is thus farther from zero than its value was.
        return from > 0 ? from : to < 0 ? to : Sum{0};
    }

    template<class Real>
    void divide(T* results, size_t positions) {
        const Sum *sums = sum_, *squares = square_;
        // All results are values of the type, or between two of them.
        const auto store = [](Real value) {
            // Cuts towards zero: 7 / 4 becomes 1, and -7 / 4 becomes -1.
            if constexpr (std::is_integral_v<T> && sizeof(T) <= 2) return static_cast<T>(static_cast<int32_t>(value));
            else return static_cast<T>(value);
        };
        const auto result = [=](size_t x, Real count) {
            const auto sum = static_cast<Real>(sums[x]);
            if constexpr (!deviation) return store(sum / count);
            // Divides by the count, not by one less. Rounding can bring the variance of equal
            // values slightly below zero, where the root would be not-a-number; hence the bound in
            // the next line.
            const Real square = (static_cast<Real>(squares[x]) - sum * sum / count) / count;
            return store(std::sqrt(square < 0 ? Real{0} : square));
        };
        if (!counts_) {
            const auto count = static_cast<Real>(pixels_);
            vectorized([=] {
                for (size_t x = 0; x < positions; ++x) results[x] = result(x, count);
            });
            return;
        }
        // A window without valid pixels has the sum 0 and is divided by 1, which gives 0. Dividing
        // by 0 would give not-a-number, whose conversion to an integer is undefined.
        const Count* counts = counts_->sums();
        vectorized([=] {
            for (size_t x = 0; x < positions; ++x)
                results[x] = result(x, static_cast<Real>(static_cast<int32_t>(counts[x] > 0 ? counts[x] : 1)));
        });
    }

    const PlaneView<T>& plane_;
    const int32_t pixels_;  // of a window
    // Validity of the latest row. Without holes it stays all ones, and the deviation reads it even
    // then.
    std::vector<uint8_t> valid_;
    std::conditional_t<exact, RunningSums<T, Sum>, WindowFold<Sum, Plus>> sums_;
    std::optional<WindowFold<Sum, Plus>> squares_;
    std::optional<RunningSums<uint8_t, Count>> counts_;  // if there are holes
    const Sum *sum_ = nullptr, *square_ = nullptr;
    Sum base_ = 0;
};

}  // namespace vexa

#include "filter/focal_statistics.h"

#include "filter/order_key.h"
#include "filter/sliding_rows.h"
#include "filter/window_fold.h"
#include "filter/window_median.h"

#include <cmath>
#include <optional>

namespace vexa {
namespace {

// Each statistic takes the rows in one by one and then tells its results at the positions of windows that end in the
// last one: in the place that it is given, or where it has them already.
template<class T>
struct Found {
    const T* results;
    const uint8_t* defined;  // 1 for each that is
};

struct Either {
    static uint8_t of(uint8_t a, uint8_t b) { return a | b; }
};

// ---- mean and deviation

template<class T, class Sum, bool deviation>
class Means {
public:
    Means(const PlaneView<T>& plane, const FilterWindow& window)
        : plane_(plane),
          pixels_(window.columns * window.rows),
          ones_(static_cast<size_t>(plane.width), 1),
          valid_(ones_),
          holes_(!plane.valid.allValid()),
          sums_(plane.width, window) {
        if (holes_) counts_.emplace(plane.width, window);
        if constexpr (!deviation) return;
        squares_.emplace(plane.width, window);
        base_ = nearestToZero(plane);
    }

    void enter(int32_t y) {
        const size_t width = ones_.size();
        const T* values = plane_.row(y);
        uint8_t* valid = valid_.data();
        if (holes_) {
            maskToBytes(plane_.valid, plane_.index(0, y), width, valid, 1);
            int32_t* counts = counts_->next();
            vectorized([=] {
                for (size_t x = 0; x < width; ++x) counts[x] = valid[x];
            });
            count_ = counts_->fold();
        }
        Sum* sums = sums_.next();
        if constexpr (deviation) {
            Sum* squares = squares_->next();
            const Sum base = base_;
            vectorized([=] {
                for (size_t x = 0; x < width; ++x) {
                    const Sum value = valid[x] ? static_cast<Sum>(values[x]) - base : Sum{0};
                    sums[x] = value;
                    squares[x] = value * value;
                }
            });
            square_ = squares_->fold();
        } else if (holes_) {
            vectorized([=] {
                for (size_t x = 0; x < width; ++x) sums[x] = valid[x] ? static_cast<Sum>(values[x]) : Sum{0};
            });
        } else {
            vectorized([=] {
                for (size_t x = 0; x < width; ++x) sums[x] = static_cast<Sum>(values[x]);
            });
        }
        sum_ = sums_.fold();
    }

    Found<T> find(T* results, size_t positions, int32_t) {
        // The quotient of two whole numbers is cut rightly as long as the float has all their digits.
        const double most =
            std::is_same_v<Sum, double>
                ? HUGE_VAL
                : pixels_ * std::max<double>(std::numeric_limits<T>::max(), -double(std::numeric_limits<T>::lowest()));
        return most < 16777216 ? divide<float>(results, positions) : divide<double>(results, positions);
    }

private:
    // Squares of differences have digits to spare, unlike those of great values that hardly differ. Differences from a
    // far value would have none, in all windows.
    static Sum nearestToZero(const PlaneView<T>& plane) {
        using Key = OrderKey<T>;
        constexpr Key lowest = std::numeric_limits<Key>::lowest();
        Key least = std::numeric_limits<Key>::max(), greatest = lowest;
        plane.valid.forEachRun(true, 0, plane.size(), [&](size_t first, size_t end) {
            vectorized([=, values = plane.pixels, leastOut = &least, greatestOut = &greatest] {
                Key low = *leastOut, high = *greatestOut;
                for (size_t i = first; i < end; ++i) {
                    const Key key = keyOf(values[i]), number = values[i] == values[i] ? key : lowest;
                    low = key < low ? key : low;
                    high = high < number ? number : high;
                }
                *leastOut = low, *greatestOut = high;
            });
        });
        const auto from = static_cast<Sum>(valueOf<T>(least)), to = static_cast<Sum>(valueOf<T>(greatest));
        return from > 0 ? from : to < 0 ? to : Sum{0};
    }

    template<class Real>
    Found<T> divide(T* results, size_t positions) {
        const Sum *sums = sum_, *squares = square_;
        // All results are values of the type, or between two of them.
        const auto store = [](Real value) {
            if constexpr (std::is_integral_v<T> && sizeof(T) <= 2) return static_cast<T>(static_cast<int32_t>(value));
            else return static_cast<T>(value);
        };
        const auto result = [=](size_t x, Real count) {
            const auto sum = static_cast<Real>(sums[x]);
            if constexpr (!deviation) return store(sum / count);
            const Real square = (static_cast<Real>(squares[x]) - sum * sum / count) / count;
            return store(std::sqrt(square < 0 ? Real{0} : square));
        };
        if (!holes_) {
            const auto count = static_cast<Real>(pixels_);
            vectorized([=] {
                for (size_t x = 0; x < positions; ++x) results[x] = result(x, count);
            });
            return {results, ones_.data()};
        }
        const int32_t* counts = count_;
        uint8_t* defined = valid_.data();
        vectorized([=] {
            for (size_t x = 0; x < positions; ++x) {
                results[x] = result(x, static_cast<Real>(counts[x] > 0 ? counts[x] : 1));
                defined[x] = counts[x] > 0;
            }
        });
        return {results, defined};
    }

    const PlaneView<T>& plane_;
    const int32_t pixels_;  // of a window
    const std::vector<uint8_t> ones_;
    std::vector<uint8_t> valid_;
    const bool holes_;
    WindowFold<Sum, Plus> sums_;
    std::optional<WindowFold<Sum, Plus>> squares_;
    std::optional<WindowFold<int32_t, Plus>> counts_;
    const Sum *sum_ = nullptr, *square_ = nullptr;
    const int32_t* count_ = nullptr;
    Sum base_ = 0;
};

// ---- minimum and maximum

template<class T, bool least>
class Extremes {
    using Key = OrderKey<T>;
    struct Better {
        static Key of(Key a, Key b) { return (least ? b < a : a < b) ? b : a; }
    };
    // Any other is better. Of floats, both ends of the keys are no numbers.
    static constexpr Key worst = least ? std::numeric_limits<Key>::max() : std::numeric_limits<Key>::lowest();

public:
    Extremes(const PlaneView<T>& plane, const FilterWindow& window)
        : plane_(plane), ones_(static_cast<size_t>(plane.width), 1), best_(plane.width, window) {
        if (!plane.valid.allValid()) any_.emplace(plane.width, window);
    }

    void enter(int32_t y) {
        const size_t width = ones_.size();
        const T* values = plane_.row(y);
        Key* row = best_.next();
        if (any_) {
            uint8_t* valid = any_->next();
            maskToBytes(plane_.valid, plane_.index(0, y), width, valid, 1);
            vectorized([=] {
                for (size_t x = 0; x < width; ++x) row[x] = valid[x] & isNumber(values[x]) ? keyOf(values[x]) : worst;
            });
            found_ = any_->fold();
        } else {
            vectorized([=] {
                for (size_t x = 0; x < width; ++x) row[x] = isNumber(values[x]) ? keyOf(values[x]) : worst;
            });
        }
        result_ = best_.fold();
    }
    Found<T> find(T* results, size_t positions, int32_t) {
        const Key* keys = result_;
        vectorized([=] {
            for (size_t x = 0; x < positions; ++x) results[x] = valueOf<T>(keys[x]);
        });
        return {results, any_ ? found_ : ones_.data()};
    }

private:
    static bool isNumber(T value) { return value == value; }

    const PlaneView<T>& plane_;
    const std::vector<uint8_t> ones_;
    WindowFold<Key, Better> best_;
    std::optional<WindowFold<uint8_t, Either>> any_;
    const Key* result_ = nullptr;
    const uint8_t* found_ = nullptr;
};

// ---- the median

template<class T>
class Medians {
    using Key = OrderKey<T>;

public:
    Medians(const PlaneView<T>& plane, const FilterWindow& window)
        : plane_(plane),
          window_(window),
          stride_(static_cast<size_t>(plane.width) + WindowMedian<Key>::count),
          keys_(stride_ * static_cast<size_t>(window.rows)),
          medians_(stride_),
          ones_(static_cast<size_t>(plane.width), 1),
          median_(static_cast<size_t>(window.rows) * static_cast<size_t>(window.columns)) {
        if (plane.valid.allValid()) return;
        valid_.resize(keys_.size());
        any_.emplace(plane.width, window);
    }

    void enter(int32_t y) {
        const size_t width = ones_.size(), row = static_cast<size_t>(y % window_.rows) * stride_;
        const T* values = plane_.row(y);
        Key* keys = keys_.data() + row;
        vectorized([=] {
            for (size_t x = 0; x < width; ++x) keys[x] = keyOf(values[x]);
        });
        if (!any_) return;
        uint8_t* there = any_->next();
        Key* valid = valid_.data() + row;
        maskToBytes(plane_.valid, plane_.index(0, y), width, there, 1);
        vectorized([=] {
            for (size_t x = 0; x < width; ++x) valid[x] = static_cast<Key>(there[x] ? -1 : 0);
        });
        found_ = any_->fold();
    }

    Found<T> find(T* results, size_t positions, int32_t) {
        const auto rows = static_cast<size_t>(window_.rows);
        std::vector<const Key*> keys(rows), valid(rows);
        for (size_t r = 0; r < rows; ++r) keys[r] = keys_.data() + r * stride_, valid[r] = valid_.data() + r * stride_;
        Key* medians = medians_.data();
        median_.find(keys.data(), any_ ? valid.data() : nullptr, rows, static_cast<size_t>(window_.columns), medians,
                     positions);
        vectorized([=] {
            for (size_t x = 0; x < positions; ++x) results[x] = valueOf<T>(medians[x]);
        });
        return {results, any_ ? found_ : ones_.data()};
    }

private:
    const PlaneView<T>& plane_;
    const FilterWindow window_;
    const size_t stride_;  // a few more than there are, for the last positions of a row
    std::vector<Key> keys_, valid_, medians_;
    const std::vector<uint8_t> ones_;
    std::optional<WindowFold<uint8_t, Either>> any_;
    const uint8_t* found_ = nullptr;
    WindowMedian<Key> median_;
};

// ---- majority and minority, and medians of great windows: the values in order

template<class T>
struct NanLast {
    bool operator()(T a, T b) const { return a < b || (a == a && b != b); }
};

template<class T>
class Ordered {
public:
    Ordered(const PlaneView<T>& plane, const FilterWindow& window, FocalStatistic statistic)
        : window_(window), statistic_(statistic), rows_(plane, window), defined_(static_cast<size_t>(plane.width)) {}

    void enter(int32_t y) { rows_.take(y); }
    Found<T> find(T* results, size_t positions, int32_t y) {
        for (size_t x = 0; x < positions; ++x) defined_[x] = find(y, x, results[x]);
        return {results, defined_.data()};
    }

private:
    bool find(int32_t y, size_t x, T& result) {
        list_.clear();
        const auto columns = static_cast<size_t>(window_.columns);
        for (int32_t r = y; r < y + window_.rows; ++r) {
            const T* values = rows_.values(r) + x;
            const uint8_t* valid = rows_.valid(r) + x;
            if (!rows_.hasHoles(r)) list_.insert(list_.end(), values, values + columns);
            else for (size_t c = 0; c < columns; ++c) if (valid[c]) list_.push_back(values[c]);
        }
        if (list_.empty()) return false;
        if (statistic_ == FocalStatistic::median) {
            const auto middle = list_.begin() + static_cast<ptrdiff_t>((list_.size() - 1) / 2);  // the lower one of two
            std::nth_element(list_.begin(), middle, list_.end(), NanLast<T>());
            result = *middle;
            return true;
        }
        std::sort(list_.begin(), list_.end(), NanLast<T>());
        const bool most = statistic_ == FocalStatistic::majority;
        size_t best = most ? 0 : list_.size();
        bool unique = false;
        for (size_t i = 0, end; i < list_.size(); i = end) {
            for (end = i + 1; end < list_.size() && list_[end] == list_[i];) ++end;
            const size_t length = end - i;
            if (most ? length > best : length < best) best = length, result = list_[i], unique = true;
            else if (length == best) unique = false;
        }
        return unique;
    }

    const FilterWindow window_;
    const FocalStatistic statistic_;
    SlidingRows<T> rows_;
    std::vector<T> list_;
    std::vector<uint8_t> defined_;
};

template <class T, class Statistic>
void slide(const PlaneView<T>& plane, const FilterWindow& window, Statistic statistic,
           const std::function<void(const FocalRow<T>&)>& work) {
    const int32_t positions = plane.width - window.columns + 1;
    std::vector<T> results(static_cast<size_t>(positions));
    for (int32_t y = 0; y < plane.height; ++y) {
        statistic.enter(y);
        const int32_t first = y - window.rows + 1;
        if (first < 0) continue;
        const Found<T> found = statistic.find(results.data(), results.size(), first);
        work({first, found.results, found.defined, positions});
    }
}

}  // namespace

template <class T>
void focalStatistics(const PlaneView<T>& plane, const FilterWindow& window, FocalStatistic statistic,
                     const std::function<void(const FocalRow<T>&)>& work) {
    if (window.columns > plane.width || window.rows > plane.height) return;
    const int64_t pixels = int64_t{window.columns} * window.rows;
    switch (statistic) {
        case FocalStatistic::minimum: return slide<T>(plane, window, Extremes<T, true>(plane, window), work);
        case FocalStatistic::maximum: return slide<T>(plane, window, Extremes<T, false>(plane, window), work);
        case FocalStatistic::mean:
            if constexpr (std::is_same_v<T, uint8_t>)
                if (pixels <= 257) return slide<T>(plane, window, Means<T, uint16_t, false>(plane, window), work);
            if constexpr (sizeof(T) <= 2)
                if (pixels <= 32768) return slide<T>(plane, window, Means<T, int32_t, false>(plane, window), work);
            return slide<T>(plane, window, Means<T, double, false>(plane, window), work);
        case FocalStatistic::standardDeviation:
            return slide<T>(plane, window, Means<T, double, true>(plane, window), work);
        case FocalStatistic::median:
            if (pixels <= WindowMedian<OrderKey<T>>::most)
                return slide<T>(plane, window, Medians<T>(plane, window), work);
            [[fallthrough]];
        default: slide<T>(plane, window, Ordered<T>(plane, window, statistic), work);
    }
}

#define VEXA_FOCAL(T)                                                                          \
    template void focalStatistics<T>(const PlaneView<T>&, const FilterWindow&, FocalStatistic, \
                                     const std::function<void(const FocalRow<T>&)>&);
VEXA_FOCAL(uint8_t)
VEXA_FOCAL(int8_t)
VEXA_FOCAL(uint16_t)
VEXA_FOCAL(int16_t)
VEXA_FOCAL(uint32_t)
VEXA_FOCAL(int32_t)
VEXA_FOCAL(float)
VEXA_FOCAL(double)

}  // namespace vexa

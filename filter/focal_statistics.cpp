#include "filter/focal_statistics.h"

#include "platform/raster_core/convert.h"

#include <cmath>

namespace vexa {
namespace {

__extension__ using Wide = __int128;

template<class T>
bool isNumber(T value) {
    if constexpr (std::is_floating_point_v<T>) return value - value == 0;
    else return true;
}

// ---- mean and deviation: sums over the columns of the window, renewed row by row

template<class T>
class Sums {
    static constexpr bool whole = std::is_integral_v<T>;
    using Sum = std::conditional_t<!whole, double, std::conditional_t<sizeof(T) <= 2, int32_t, int64_t>>;
    using Square = std::conditional_t<!whole, double, std::conditional_t<sizeof(T) <= 2, int64_t, Wide>>;

public:
    Sums(const PlaneView<T>& plane, const FilterWindow& window, bool deviation)
        : window_(window),
          deviation_(deviation),
          width_(static_cast<size_t>(plane.width)),
          rows_(plane, window),
          sums_(width_),
          squares_(deviation ? width_ : 0),
          counts_(width_),
          odd_(width_),
          results_(width_),
          defined_(width_) {}

    void enter(int32_t y) {
        rows_.take(y);
        add<1>(y);
    }
    void leave(int32_t y) { add<-1>(y); }

    FocalRow<T> row(int32_t y) {
        const auto positions = width_ - static_cast<size_t>(window_.columns) + 1;
        const bool plain = !rows_.anyHoles() && !anyOdd_ && !deviation_ && window_.columns <= 9;
        if (plain && (sizeof(T) > 2 || window_.rows <= 3000)) meansOfWholeWindows(positions);
        else general(y, positions);
        return {y, results_.data(), defined_.data(), static_cast<int32_t>(positions)};
    }

private:
    template<int sign>
    void add(int32_t y) {
        const T* values = rows_.values(y);
        const uint8_t* valid = rows_.valid(y);
        if (whole && !rows_.hasHoles(y)) {
            for (size_t x = 0; x < width_; ++x) sums_[x] += sign * static_cast<Sum>(values[x]);
            for (size_t x = 0; x < width_; ++x) counts_[x] += sign;
        } else {
            int32_t odd = 0;
            for (size_t x = 0; x < width_; ++x) {
                const bool number = isNumber(values[x]), counted = valid[x] && number;
                sums_[x] += counted ? sign * static_cast<Sum>(values[x]) : Sum{0};
                counts_[x] += sign * valid[x];
                const int32_t strange = valid[x] && !number;
                odd_[x] += sign * strange;
                odd += strange;
            }
            anyOdd_ += sign * odd;
        }
        if (!deviation_) return;
        for (size_t x = 0; x < width_; ++x)
            if (valid[x] && isNumber(values[x]))
                squares_[x] += sign * static_cast<Square>(values[x]) * static_cast<Square>(values[x]);
    }

    // Every window has all of its pixels: plain arithmetic over whole rows.
    void meansOfWholeWindows(size_t positions) {
        const auto pixels = static_cast<double>(window_.columns) * window_.rows;
        const Sum* sums = sums_.data();
        T* results = results_.data();
        const int32_t columns = window_.columns;
        line_.resize(positions);
        Sum* line = line_.data();
        std::copy_n(sums, positions, line);
        for (int32_t c = 1; c < columns; ++c)
            for (size_t x = 0; x < positions; ++x) line[x] += sums[x + static_cast<size_t>(c)];
        if constexpr (whole && sizeof(T) <= 2) {
            // Exact as long as the sum has no more digits than a float.
            if (pixels * std::max<double>(std::numeric_limits<T>::max(),
                                          -static_cast<double>(std::numeric_limits<T>::min())) <
                16777216) {
                const auto divisor = static_cast<float>(pixels);
                for (size_t x = 0; x < positions; ++x)
                    results[x] = static_cast<T>(static_cast<int32_t>(static_cast<float>(line[x]) / divisor));
                std::fill_n(defined_.begin(), positions, uint8_t{1});
                return;
            }
        }
        for (size_t x = 0; x < positions; ++x)
            results[x] = stored<T, Rounding::cut>(static_cast<double>(line[x]) / pixels);
        std::fill_n(defined_.begin(), positions, uint8_t{1});
    }

    void general(int32_t y, size_t positions) {
        const auto columns = static_cast<size_t>(window_.columns);
        std::conditional_t<whole, int64_t, double> sum = 0;
        Square squares = 0;
        int64_t count = 0, odd = 0;
        for (size_t x = 0; x < columns - 1; ++x) {
            sum += sums_[x], count += counts_[x], odd += odd_[x];
            if (deviation_) squares += squares_[x];
        }
        for (size_t x = 0; x < positions; ++x) {
            const size_t last = x + columns - 1;
            sum += sums_[last], count += counts_[last], odd += odd_[last];
            if (deviation_) squares += squares_[last];
            defined_[x] = count > 0;
            if (count > 0) results_[x] = stored<T, Rounding::cut>(odd ? spoiled(y, x) : value(sum, squares, count));
            sum -= sums_[x], count -= counts_[x], odd -= odd_[x];
            if (deviation_) squares -= squares_[x];
        }
    }
    double value(auto sum, Square squares, int64_t count) const {
        const auto n = static_cast<double>(count), s = static_cast<double>(sum);
        if (!deviation_) return s / n;
        return std::sqrt(std::max(0.0, (static_cast<double>(squares) - s * s / n) / n));
    }
    // What infinite values and those that are no numbers make of the sum.
    double spoiled(int32_t y, size_t x) const {
        double sum = 0;
        for (int32_t r = y; r < y + window_.rows; ++r)
            for (size_t c = x; c < x + static_cast<size_t>(window_.columns); ++c)
                if (rows_.valid(r)[c]) sum += static_cast<double>(rows_.values(r)[c]);
        return deviation_ ? std::nan("") : sum;
    }

    const FilterWindow window_;
    const bool deviation_;
    const size_t width_;
    SlidingRows<T> rows_;
    std::vector<Sum> sums_, line_;
    std::vector<Square> squares_;
    std::vector<int32_t> counts_, odd_;
    int64_t anyOdd_ = 0;
    std::vector<T> results_;
    std::vector<uint8_t> defined_;
};

// ---- minimum and maximum: first down the columns, then along the row

template<class T, bool least>
class Extremes {
    static constexpr T worst =
        least ? (std::is_floating_point_v<T> ? std::numeric_limits<T>::infinity() : std::numeric_limits<T>::max())
              : (std::is_floating_point_v<T> ? -std::numeric_limits<T>::infinity() : std::numeric_limits<T>::lowest());
    static T better(T a, T b) { return least ? (b < a ? b : a) : (a < b ? b : a); }

public:
    Extremes(const PlaneView<T>& plane, const FilterWindow& window)
        : window_(window),
          width_(static_cast<size_t>(plane.width)),
          rows_(plane, window),
          columns_(width_),
          any_(width_),
          results_(width_),
          defined_(width_) {}

    void enter(int32_t y) { rows_.take(y); }
    void leave(int32_t) {}

    FocalRow<T> row(int32_t y) {
        std::fill(columns_.begin(), columns_.end(), worst);
        const bool holes = rows_.anyHoles();
        std::fill(any_.begin(), any_.end(), !holes);
        T* best = columns_.data();
        for (int32_t r = y; r < y + window_.rows; ++r) {
            const T* values = rows_.values(r);
            const uint8_t* valid = rows_.valid(r);
            if (!rows_.hasHoles(r)) for (size_t x = 0; x < width_; ++x) best[x] = better(best[x], values[x]);
            else for (size_t x = 0; x < width_; ++x) best[x] = better(best[x], valid[x] ? values[x] : worst);
            if (holes) for (size_t x = 0; x < width_; ++x) any_[x] |= valid[x];
        }
        const auto positions = width_ - static_cast<size_t>(window_.columns) + 1;
        T* results = results_.data();
        std::copy_n(best, positions, results);
        std::copy_n(any_.begin(), positions, defined_.begin());
        for (int32_t c = 1; c < window_.columns; ++c) {
            const T* shifted = best + c;
            for (size_t x = 0; x < positions; ++x) results[x] = better(results[x], shifted[x]);
            if (holes) for (size_t x = 0; x < positions; ++x) defined_[x] |= any_[x + static_cast<size_t>(c)];
        }
        if constexpr (std::is_floating_point_v<T>)
            for (size_t x = 0; x < positions; ++x)
                if (results[x] == worst && defined_[x]) results[x] = strange(y, x);
        return {y, results, defined_.data(), static_cast<int32_t>(positions)};
    }

private:
    // Nothing but infinite values and no numbers: an infinite one if there is one.
    T strange(int32_t y, size_t x) const {
        for (int32_t r = y; r < y + window_.rows; ++r)
            for (size_t c = x; c < x + static_cast<size_t>(window_.columns); ++c)
                if (rows_.valid(r)[c] && rows_.values(r)[c] == worst) return worst;
        return std::numeric_limits<T>::quiet_NaN();
    }

    const FilterWindow window_;
    const size_t width_;
    SlidingRows<T> rows_;
    std::vector<T> columns_;
    std::vector<uint8_t> any_;
    std::vector<T> results_;
    std::vector<uint8_t> defined_;
};

// ---- median, majority and minority: the values in order

template<class T>
struct NanLast {
    bool operator()(T a, T b) const {
        if constexpr (std::is_floating_point_v<T>) return a < b || (a == a && b != b);
        else return a < b;
    }
};

// The middle of nine, by exchanges alone: a loop over it becomes vector code.
template<class T>
T middleOfNine(T a, T b, T c, T d, T e, T f, T g, T h, T i) {
    const auto sort = [](T& low, T& high) {
        const T least = high < low ? high : low, most = high < low ? low : high;
        low = least, high = most;
    };
    sort(b, c), sort(e, f), sort(h, i), sort(a, b), sort(d, e), sort(g, h), sort(b, c), sort(e, f), sort(h, i);
    const T low = std::max(std::max(a, d), g), high = std::min(std::min(c, f), i);
    sort(b, e), sort(e, h), sort(b, e);
    T middle = e, lowest = low, highest = high;
    sort(lowest, highest);
    return std::max(lowest, std::min(highest, middle));
}

template<class T>
class Ordered {
public:
    Ordered(const PlaneView<T>& plane, const FilterWindow& window, FocalStatistic statistic)
        : window_(window),
          statistic_(statistic),
          width_(static_cast<size_t>(plane.width)),
          rows_(plane, window),
          results_(width_),
          defined_(width_) {}

    void enter(int32_t y) { rows_.take(y); }
    void leave(int32_t) {}

    FocalRow<T> row(int32_t y) {
        const auto positions = width_ - static_cast<size_t>(window_.columns) + 1;
        if (std::is_integral_v<T> && statistic_ == FocalStatistic::median && window_.columns == 3 &&
            window_.rows == 3 && !rows_.anyHoles()) {
            const T *a = rows_.values(y), *b = rows_.values(y + 1), *c = rows_.values(y + 2);
            T* results = results_.data();
            for (size_t x = 0; x < positions; ++x)
                results[x] =
                    middleOfNine<T>(a[x], a[x + 1], a[x + 2], b[x], b[x + 1], b[x + 2], c[x], c[x + 1], c[x + 2]);
            std::fill_n(defined_.begin(), positions, uint8_t{1});
        } else {
            for (size_t x = 0; x < positions; ++x) defined_[x] = find(y, x, results_[x]);
        }
        return {y, results_.data(), defined_.data(), static_cast<int32_t>(positions)};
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
    const size_t width_;
    SlidingRows<T> rows_;
    std::vector<T> list_;
    std::vector<T> results_;
    std::vector<uint8_t> defined_;
};

template <class T, class Statistic>
void slide(const PlaneView<T>& plane, const FilterWindow& window, Statistic statistic,
           const std::function<void(const FocalRow<T>&)>& work) {
    for (int32_t y = 0; y < window.rows - 1; ++y) statistic.enter(y);
    for (int32_t y = 0; y <= plane.height - window.rows; ++y) {
        statistic.enter(y + window.rows - 1);
        const FocalRow<T> row = statistic.row(y);
        statistic.leave(y);
        work(row);
    }
}

}  // namespace

template <class T>
void focalStatistics(const PlaneView<T>& plane, const FilterWindow& window, FocalStatistic statistic,
                     const std::function<void(const FocalRow<T>&)>& work) {
    if (window.columns > plane.width || window.rows > plane.height) return;
    switch (statistic) {
        case FocalStatistic::minimum: return slide<T>(plane, window, Extremes<T, true>(plane, window), work);
        case FocalStatistic::maximum: return slide<T>(plane, window, Extremes<T, false>(plane, window), work);
        case FocalStatistic::mean:
        case FocalStatistic::standardDeviation:
            return slide<T>(plane, window, Sums<T>(plane, window, statistic == FocalStatistic::standardDeviation),
                            work);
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

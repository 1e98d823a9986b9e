#pragma once
// Where a way crosses the front between two of its cells: the cheapest point of a segment, found with 16 looks at the
// price. The price may jump, be infinite in places and have several low points, so the search takes no slope for granted:
// eight even samples find the lowest stretch, four times two more points narrow it down. The answer is the best point seen.
//
//     SegmentSearch search(prices at SegmentSearch::sample(0) to sample(7));
//     for (int round = 0; round < SegmentSearch::rounds; ++round)
//         search.narrow(price at search.first(), price at search.second());

#include <array>
#include <limits>

namespace vexa::fmm {

/// A point of the segment, 0 to 1, and its price.
struct SegmentMinimum {
    double t, value;
};

class SegmentSearch {
public:
    static constexpr int samples = 8, rounds = 4;
    static constexpr double sample(int i) { return i * 0.14285714285714285; }

    SegmentSearch() = default;
    explicit SegmentSearch(const std::array<double, samples>& prices) {
        int least = 0;
        for (int i = 1; i < samples; ++i)
            if (prices[i] < prices[least])
                least = i;
        const auto point = [&](int i) { return SegmentMinimum{sample(i), prices[i]}; };
        best_ = point(least);
        if (least == 0)
            bracket(point(0), point(1));
        else if (least == samples - 1)
            bracket(point(samples - 2), point(samples - 1));
        else
            bracketAround(point(least - 1), point(least), point(least + 1));
    }

    /// The two points to look at next.
    double first() const { return first_; }
    double second() const { return second_; }

    void narrow(double atFirst, double atSecond) {
        const SegmentMinimum low = low_, a{first_, atFirst}, b{second_, atSecond}, high = high_;
        SegmentMinimum least = low;
        for (const SegmentMinimum& point : {a, b, high})
            if (point.value < least.value)
                least = point;
        if (least.value < best_.value)
            best_ = least;
        if (least.t == low.t)
            bracket(low, a);
        else if (least.t == a.t)
            bracketAround(low, a, b);
        else if (least.t == b.t)
            bracketAround(a, b, high);
        else
            bracket(b, high);
    }

    const SegmentMinimum& best() const { return best_; }

private:
    /// The lowest point lies towards the lower neighbour. Where a neighbour is infinite the price jumps somewhere between,
    /// and where they are equal it may dip on either side: then both stretches stay.
    void bracketAround(const SegmentMinimum& left, const SegmentMinimum& middle, const SegmentMinimum& right) {
        constexpr double infinite = std::numeric_limits<double>::infinity();
        if (left.value == right.value || left.value == infinite || right.value == infinite)
            bracket(left, right);
        else if (right.value > left.value)
            bracket(left, middle);
        else
            bracket(middle, right);
    }

    void bracket(const SegmentMinimum& low, const SegmentMinimum& high) {
        low_ = low;
        high_ = high;
        const double third = (high.t - low.t) * 0.3333333333333333;
        first_ = low.t + third;
        second_ = first_ + third;
    }

    SegmentMinimum low_, high_, best_;
    double first_ = 0, second_ = 0;
};

}  // namespace vexa::fmm

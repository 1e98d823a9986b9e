#include "distance_engine/fastmarch/segment_search.h"

namespace vexa::fmm {

namespace {

// Processes two segments in one vector. Decisions are selections between numbers, not branches, which couldn't be
// predicted.
using Lanes = double __attribute__((vector_size(16)));
using Choice = decltype(Lanes{} < Lanes{});

struct Points {
    Lanes t, value;
};
Points choose(Choice first, const Points& a, const Points& b) { return {first ? a.t : b.t, first ? a.value : b.value}; }

// The lowest of several adjacent samples (the first one of equals) with its neighbours.
struct Lowest {
    Points left, point, right;

    void meet(const Points& before, const Points& here, const Points& after) {
        const Choice lower = here.value < point.value;
        left = choose(lower, before, left);
        point = choose(lower, here, point);
        right = choose(lower, after, right);
    }

    // The interval to search next lies between the lowest sample and its lower neighbour. If a neighbour is infinite,
    // the price jumps somewhere between; if both are equal, there may be a minimum on either side. In these cases both
    // intervals are kept.
    Points intervalStart() const {
        return choose((keepsBothSides() | (right.value > left.value) | isLast()) & ~isFirst(), left, point);
    }
    Points intervalEnd() const {
        return choose((keepsBothSides() | (right.value <= left.value) | isFirst()) & ~isLast(), right, point);
    }

private:
    Choice isFirst() const { return left.t == point.t; }
    Choice isLast() const { return right.t == point.t; }
    Choice keepsBothSides() const {
        constexpr double infinite = std::numeric_limits<double>::infinity();
        return (left.value == right.value) | (left.value == infinite) | (right.value == infinite);
    }
};

}  // namespace

bool SegmentSearches::narrow(const Looks& price, Looks& t) {
    const auto load = [](const auto& t, const auto& value, int i) {
        return Points{Lanes{t[i], t[i + 1]}, Lanes{value[i], value[i + 1]}};
    };
    const auto store = [](const Points& points, Numbers& t, Numbers& value, int i) {
        for (const int lane : {0, 1}) {
            t[i + lane] = points.t[lane];
            value[i + lane] = points.value[lane];
        }
    };
    const auto look = [&](int l, int i) { return load(t, price, l * count_ + i); };
    for (int i = 0; i < count_; i += 2) {
        Lowest lowest;
        if (round_ == 0) {
            lowest = {look(0, i), look(0, i), look(1, i)};
            for (int l = 1; l < samples; ++l) lowest.meet(look(l - 1, i), look(l, i), look(l + (l < samples - 1), i));
        } else {
            const Points low = load(lowT_, lowValue_, i), high = load(highT_, highValue_, i);
            const Points a = look(0, i), b = look(1, i);
            lowest = {low, low, a};
            lowest.meet(low, a, b);
            lowest.meet(a, b, high);
            lowest.meet(b, high, high);
        }
        const Points best = load(bestT_, bestValue_, i);
        store(choose(lowest.point.value < best.value, lowest.point, best), bestT_, bestValue_, i);
        store(lowest.intervalStart(), lowT_, lowValue_, i);
        store(lowest.intervalEnd(), highT_, highValue_, i);
    }
    looks_ = 2;
    for (int i = 0; i < count_; ++i) {
        const double third = (highT_[i] - lowT_[i]) * 0.3333333333333333;
        t[i] = lowT_[i] + third;
        t[count_ + i] = t[i] + third;
    }
    return round_++ < rounds;
}

}  // namespace vexa::fmm

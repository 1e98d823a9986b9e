#pragma once
// Finds the cheapest point on each segment of the front between two cells, with 16 evaluations of the price. Prices may
// jump, be infinite in places and have several minima, so no gradient is used: eight even samples find the lowest
// interval, which is narrowed four times with two more samples. The result is the best sample.
//
//     SegmentSearches searches;
//     searches.start(count, t);                          // t: where to look
//     do price = prices at t; while (searches.narrow(price, t));
//     searches.minimumOf(i) is the answer for segment i
//
// All segments are searched in parallel, so that loops over them become vector instructions. Evaluation l of segment i
// is at index l * count + i.

#include <array>
#include <limits>
#include <utility>

namespace vexa::fmm {

// A point on a segment, from 0 to 1, with its price.
struct SegmentMinimum {
    double t, value;
};

class SegmentSearches {
public:
    static constexpr int samples = 8, rounds = 4, maxSegments = 64;
    using Looks = std::array<double, samples * maxSegments>;

    // `count` must be even.
    void start(int count, Looks& t) {
        count_ = count;
        looks_ = samples;
        round_ = 0;
        for (int s = 0; s < samples; ++s)
            for (int i = 0; i < count; ++i) t[s * count + i] = s * 0.14285714285714285;
        for (int i = 0; i < count; ++i) {
            bestT_[i] = 0;
            bestValue_[i] = std::numeric_limits<double>::infinity();
        }
    }

    // The number of points on each segment to evaluate next.
    int looks() const { return looks_; }

    // Takes the prices at `t`, and replaces `t` by the next points. Returns false when the search is complete.
    bool narrow(const Looks& price, Looks& t);

    SegmentMinimum minimumOf(int i) const { return {bestT_[i], bestValue_[i]}; }

private:
    using Numbers = std::array<double, maxSegments>;

    int count_ = 0, looks_ = 0, round_ = 0;
    Numbers lowT_, lowValue_, highT_, highValue_;  // ends of the remaining interval
    Numbers bestT_, bestValue_;
};

}  // namespace vexa::fmm

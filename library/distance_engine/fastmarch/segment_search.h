#pragma once
// Where ways cross the front between two of its cells: the cheapest point of each segment, found with 16 looks at the
// price. Prices may jump, be infinite in places and have several low points, so the search takes no slope for granted:
// eight even samples find the lowest stretch, four times two more points narrow it down. The answer is the best point
// seen.
//
//     searches.start(count, t);                          // t: where to look
//     do price = prices at t; while (searches.narrow(price, t));
//     searches.best(i) is the answer for segment i
//
// Many segments are searched in step, so that loops over them become vector instructions. Look l at segment i stands at
// l * count + i.

#include <array>
#include <limits>
#include <utility>

namespace vexa::fmm {

// A point of a segment, 0 to 1, and its price.
struct SegmentMinimum {
    double t, value;
};

class SegmentSearches {
public:
    static constexpr int samples = 8, rounds = 4, most = 64;
    using Looks = std::array<double, samples * most>;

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

    // How many points of each segment to look at next.
    int looks() const { return looks_; }

    // Takes the prices at `t` and says where to look next; false when the search is over.
    bool narrow(const Looks& price, Looks& t);

    SegmentMinimum best(int i) const { return {bestT_[i], bestValue_[i]}; }

private:
    using Numbers = std::array<double, most>;

    int count_ = 0, looks_ = 0, round_ = 0;
    Numbers lowT_, lowValue_, highT_, highValue_;  // the ends of the stretch that is left
    Numbers bestT_, bestValue_;
};

}  // namespace vexa::fmm

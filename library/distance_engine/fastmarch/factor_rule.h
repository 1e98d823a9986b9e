#pragma once
// The front over ground where a direction raster or slopes decide what a move costs. There is no closed form for that:
// every way that opens has to be searched for the point at which it best crosses the front.
//
// Nothing has to be searched at once. A way matters when the march comes to the value that it leads to at the least. By
// then others wait too: some of them have lost already, and the rest are searched together.

#include "distance_engine/fastmarch/least_price.h"
#include "distance_engine/fastmarch/way_search.h"

#include <vector>

namespace vexa::fmm {

class FactorRule {
public:
    static constexpr int reach = Surroundings::reach;

    explicit FactorRule(const Tiles& tiles) : tiles_(tiles), search_(tiles), leastPrice_(tiles) {}

    void offer(FmmRunState& run, const Taken& taken, bool& warned);

    // Searches the ways that wait if one of them may lead to a lower value than the cell to be taken next has.
    void settle(FmmRunState& run, bool& warned) {
        if (due_ <= run.nextValue()) searchAll(run, warned);
    }

private:
    void searchAll(FmmRunState& run, bool& warned);
    void make(FmmRunState& run, const Way& way, const Crossing& crossing, bool& warned);

    const Tiles& tiles_;
    WaySearch search_;
    LeastPrice leastPrice_;
    std::vector<Way> straight_;  // of the cell just taken
    std::vector<Way> waiting_;   // across the front
    double due_ = impossible;
    std::vector<Crossing> found_;
};

}  // namespace vexa::fmm

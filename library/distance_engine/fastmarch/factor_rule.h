#pragma once
// Fast marching where a direction raster or slopes influence the cost of a move. There is no closed form for that: for
// every way that opens, the best crossing of the front has to be searched.
//
// The searches are postponed. A way matters only when the march reaches the lower bound of its value. By then, other
// ways have made many of the waiting ones obsolete, and the rest are searched together, in vectors.

#include "distance_engine/fastmarch/least_price.h"
#include "distance_engine/fastmarch/way_search.h"

#include <vector>

namespace vexa::fmm {

class FactorRule {
public:
    explicit FactorRule(const Tiles& tiles) : tiles_(tiles), search_(tiles), leastPrice_(tiles) {}

    template<class PlaceOf> void offer(FmmRunState& run, const Taken& taken, PlaceOf placeOf, bool& valueWarning);

    // Searches the waiting ways if one of them may lead to a value below that of the next cell.
    void settle(FmmRunState& run, bool& valueWarning) {
        if (due_ <= run.nextValue()) searchAll(run, valueWarning);
    }

private:
    void searchAll(FmmRunState& run, bool& valueWarning);
    void make(FmmRunState& run, const Way& way, const Crossing& crossing, bool& valueWarning);

    const Tiles& tiles_;
    WaySearch search_;
    LeastPrice leastPrice_;
    std::vector<Way> straight_;    // straight ways from the cell taken last
    std::vector<Way> waysAcross_;  // ways across the front that wait for their search
    double due_ = impossible;
    std::vector<Crossing> crossings_;
};

}  // namespace vexa::fmm

#pragma once
// The front over ground where a direction raster or slopes decide what a move costs. There is no closed form for that, so
// every way that opens is searched for the point at which it best crosses the front.

#include "distance_engine/fastmarch/prices.h"
#include "distance_engine/fastmarch/segment_search.h"

namespace vexa::fmm {

class FactorRule {
public:
    static constexpr int reach = Surroundings::reach;

    explicit FactorRule(const Tiles& tiles) : ways_(tiles) {}

    void offer(FmmRunState& run, const Taken& taken, bool& warned) {
        const Surroundings around(run.tiles, taken);
        const SourceTable& sources = run.tiles.sources;
        for (const Direction d : {5, 6, 7, 4, 0, 3, 2, 1})
            if (const Spot target = around.next(around.here(), d); around.isOpen(target))
                ways_.add(taken.cell, target, around.here(), around.here(), taken.characteristics, warned);
        goStraight(run, warned);

        around.forEachSegment([&](const Spot& target, const Spot& a, const Spot& b) {
            ways_.add(taken.cell, target, a, b, *sources[run.tiles.cells[a.cell].source].characteristics, warned);
            if (ways_.full())
                crossSegments(run, taken, warned);
        });
        crossSegments(run, taken, warned);
    }

private:
    void goStraight(FmmRunState& run, bool& warned) {
        Ways::Numbers t{}, price;
        ways_.prices(t, price, warned);
        for (int way = 0; way < ways_.count(); ++way)
            make(run, way, {0, price[way]}, warned);
        ways_.clear();
    }

    /// Searches all segments in step.
    void crossSegments(FmmRunState& run, const Taken& taken, bool& warned) {
        const int count = ways_.count();
        std::array<std::array<double, SegmentSearch::samples>, Ways::capacity> samples;
        std::array<SegmentSearch, Ways::capacity> search;
        Ways::Numbers first, second, atFirst, atSecond;
        for (int s = 0; s < SegmentSearch::samples; ++s) {
            first.fill(SegmentSearch::sample(s));
            ways_.prices(first, atFirst, warned);
            for (int way = 0; way < count; ++way)
                samples[way][s] = atFirst[way];
        }
        for (int way = 0; way < count; ++way)
            search[way] = SegmentSearch(samples[way]);
        for (int round = 0; round < SegmentSearch::rounds; ++round) {
            for (int way = 0; way < count; ++way) {
                first[way] = search[way].first();
                second[way] = search[way].second();
            }
            ways_.prices(first, atFirst, warned);
            ways_.prices(second, atSecond, warned);
            for (int way = 0; way < count; ++way)
                search[way].narrow(atFirst[way], atSecond[way]);
        }
        for (int way = 0; way < count; ++way)
            // Far along a segment the front may lie before a barrier that the taken cell is part of. What the way across
            // it would save is not there to be saved.
            if (search[way].best().value > taken.value)
                make(run, way, search[way].best(), warned);
        ways_.clear();
    }

    void make(FmmRunState& run, int way, const SegmentMinimum& best, bool& warned) {
        const double value = raisedAbove(ways_.start(way, best.t), best.value, warned);
        if (value < run.tiles.cells[ways_.target(way)].value && value < ways_.source(way).capacity)
            run.improve(ways_.target(way), ways_.from(way), value,
                        {run.tiles.localDirection ? azimuthOf(ways_.back(way, best.t)) : 0});
    }

    Ways ways_;
};

}  // namespace vexa::fmm
